/*
 * Tries the limits of parseOrder from both sides: eight slugs against nine, and 64 bytes against
 * 65.
 */
#include "engine/config/connections/provider_order.h"

#include <gtest/gtest.h>

namespace tarv::connections {
namespace {

TEST(ProviderOrder, ReadsSlugsAndRefusesTheRest) {
  using List = std::vector<std::string>;
  // Blanks around a slug and the empty item between two commas are dropped without an error.
  EXPECT_EQ(parseOrder(" a , b,,c-1"), (List{"a", "b", "c-1"}));
  EXPECT_EQ(parseOrder(" "), List{});
  EXPECT_EQ(parseOrder("1,2,3,4,5,6,7,8")->size(), 8u);
  EXPECT_TRUE(parseOrder(std::string(64, 'a')));
  for (const char* bad : {"1,2,3,4,5,6,7,8,9", "a,a", "-a", "a b", "é"}) EXPECT_FALSE(parseOrder(bad)) << bad;
  EXPECT_FALSE(parseOrder(std::string(65, 'a')));
}

}  // namespace
}  // namespace tarv::connections
