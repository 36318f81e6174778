#include "engine/net/look_up.h"

#include <gtest/gtest.h>

namespace tarv::net {
namespace {

using namespace std::chrono_literals;

// http_test.cpp stands in for the name servers: it knows no name, and does not answer for "slow.invalid".
TEST(LookUpTest, FindsAddressesOrSaysWhyNot) {
  const auto addresses = lookUpHost("127.0.0.1");
  ASSERT_TRUE(addresses);
  ASSERT_EQ(addresses->size(), 1);
  EXPECT_EQ(addresses->front().text(), "127.0.0.1");
  EXPECT_EQ(lookUpHost("name.invalid.").error(), Error::UnknownHostName);
  EXPECT_EQ(lookUpHost(std::string(254, 'a')).error(), Error::NameTooLong);
  for (const auto* bad : {"", ".", "a..b", "-a", "a-", "a_b", "a..", "[::1]"}) {
    EXPECT_EQ(lookUpHost(bad).error(), Error::InvalidHostName) << bad;
  }
  EXPECT_EQ(lookUpHost(std::string(64, 'a')).error(), Error::InvalidHostName);
}

TEST(LookUpTest, LeavesASlowNameServerBehind) {
  const auto now = std::chrono::steady_clock::now();
  EXPECT_EQ(lookUpHost("slow.invalid", {.deadline = now + 30ms}).error(), Error::TimedOut);
  CancelSource cancel;
  const std::jthread canceller([&] {
    std::this_thread::sleep_for(30ms);
    cancel.cancel();
  });
  EXPECT_EQ(lookUpHost("slow.invalid", {.deadline = {}, .cancel = cancel.token()}).error(), Error::Cancelled);
}

}  // namespace
}  // namespace tarv::net
