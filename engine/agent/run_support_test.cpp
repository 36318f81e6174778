/*
 * Checks how a turn's runner ends under different waiting times and cancellations, and that a
 * credential lookup started ahead agrees with a direct one.
 */
#include "engine/agent/run_support.h"

#include <gtest/gtest.h>

namespace tarv::run {
namespace {

// A turn that goes on until nobody waits for it.
void untilAbandoned(const CancelToken& abandoned) {
  // The limit keeps a test from hanging for good if the token is never cancelled.
  abandoned.waitFor(60'000);
}

TEST(TurnRunner, EndsInOrder) {
  TurnRunner quick("s", [](const CancelToken&) {});
  EXPECT_EQ(quick.finish(60'000), std::nullopt);
  EXPECT_TRUE(quick.finished());
  EXPECT_EQ(quick.finish(0), std::nullopt);  // again

  EXPECT_EQ(TurnRunner("s", untilAbandoned).finish(0), RunEnd::exitNoWait);
  EXPECT_EQ(TurnRunner("s", untilAbandoned).finish(20), RunEnd::graceExpired);
  CancelSource user;
  user.cancel();
  // A cancel by the user decides the reason, with no waiting time as with a long one.
  EXPECT_EQ(TurnRunner("s", untilAbandoned).finish(0, user.token()), RunEnd::turnCancelled);
  EXPECT_EQ(TurnRunner("s", untilAbandoned).finish(60'000, user.token()), RunEnd::turnCancelled);
}

TEST(CredentialLookup, AnswersLikeADirectOne) {
  const CredentialRequest request{.provider = {.kind = ProviderKind::grok}, .allowRefresh = false};
  const auto resolved = startCredentialLookup(request).get();
  ASSERT_TRUE(resolved);
  // Compares with a direct lookup and not with a fixed answer, so the test holds whether or not
  // the machine has such a credential.
  EXPECT_EQ(resolved->credential.has_value(), auth::resolveCredential(request)->credential.has_value());
}

}  // namespace
}  // namespace tarv::run
