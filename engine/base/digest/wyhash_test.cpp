#include "engine/base/digest/wyhash.h"

#include <gtest/gtest.h>

namespace tarv::digest {
namespace {

// "" as published; the others from an implementation that gives all published values, whose seeds differ.
TEST(Wyhash, IsTheSameForEver) {
  EXPECT_EQ(wyhash(""), 0x0409638ee2bde459u);
  EXPECT_EQ(wyhash("a"), 0x28d2053309d28531u);
  EXPECT_EQ(wyhash("message digest"), 0x41d032e1df79b67eu);
  EXPECT_EQ(wyhash("abcdefghijklmnopqrstuvwxyz"), 0x774fa8c21ed6acd2u);
  EXPECT_EQ(wyhash("12345678901234567890123456789012345678901234567890123456789012345678901234567890"),
            0x48662e17cabfab37u);
}

}  // namespace
}  // namespace tarv::digest
