/*
 * Tests the notice for a silent retry, a given message, and stops with and without an error.
 */
#include "engine/conversation/recovery_notice.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(RecoveryNotice, SaysWhatHappened) {
  using Kind = ModelRecovery::Kind;
  // Fields left out keep their defaults: without an error its part disappears, and without a
  // reason the title is "Provider unavailable". One attempt and two check the plural, and the
  // second case that a message is shown even for a retry.
  const std::pair<ModelRecovery, std::string_view> cases[] = {
      {{.kind = Kind::retrying}, ""},
      {{.kind = Kind::retrying, .message = "Usage limit reached"}, "Usage limit reached"},
      {{.kind = Kind::providerUnavailable, .attempts = 1},
       "⚠ Provider unavailable · stopped after 1 attempt"},
      {{.kind = Kind::providerUnavailable,
        .attempts = 2,
        .error = Error::ConnectionResetByPeer,
        .reason = RecoveryCause::connectivityLost},
       "⚠ Connection lost · connection reset · stopped after 2 attempts"},
      {{.kind = Kind::responseInterrupted, .error = Error::StreamStalled},
       "⚠ Response interrupted · stream stalled · partial output preserved"},
      {{.kind = Kind::contentBlocked}, "⚠ blocked · content filter"},
  };
  for (const auto& [recovery, text] : cases) EXPECT_EQ(conversation::recoveryNotice(recovery), text);
}

}  // namespace
}  // namespace tarv
