#include "native/net.h"

#include <gtest/gtest.h>

namespace tarv::native {
namespace {

TEST(Net, KnowsItsOwnAddresses) {
  for (const char* own : {"127.0.0.1", "fe80::1%nowhere", "no address"}) EXPECT_TRUE(isOwnAddress(own)) << own;
  for (const char* other : {"192.0.2.1", "2001:db8::1"}) EXPECT_FALSE(isOwnAddress(other)) << other;
}

}  // namespace
}  // namespace tarv::native
