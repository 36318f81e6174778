/*
 * Turns a model recovery into one line for people. A message that came with it wins over
 * everything else; otherwise the kind picks the sentence, and an error, if there is one, is set
 * into it. Kinds without a sentence give an empty string.
 */
#include "engine/conversation/recovery_notice.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"

namespace tarv::conversation {
namespace {

std::string_view titleOf(const std::optional<RecoveryCause>& cause) {
  // Indexed by the value of RecoveryCause: titles must keep the order of that enum, and a new
  // cause needs its title at the same place.
  constexpr std::string_view titles[] = {
      "Network interrupted",  "Connection lost", "Response ended early",   "Gateway stream timed out",
      "Provider unavailable", "Rate limited",    "Authentication expired", "Provider request limit reached",
      "Saved compaction"};
  return titles[static_cast<std::size_t>(cause.value_or(RecoveryCause::providerUnavailable))];
}

}  // namespace

std::string recoveryNotice(const ModelRecovery& recovery) {
  using Kind = ModelRecovery::Kind;
  if (!recovery.message.empty()) return recovery.message;
  // Carries its own separator, so that no error leaves no gap.
  const std::string error = recovery.error == Error::None ? "" : " · " + errorMessage(recovery.error);
  switch (recovery.kind) {
    case Kind::providerUnavailable:
      return fmt::format("⚠ {}{} · stopped after {} attempt{}", titleOf(recovery.reason), error,
                         recovery.attempts, recovery.attempts == 1 ? "" : "s");
    case Kind::responseInterrupted:
      return fmt::format("⚠ Response interrupted{} · partial output preserved", error);
    case Kind::toolStateReview:
      return fmt::format("⚠ Tool state needs review{} · context preserved", error);
    case Kind::contentBlocked:
      return fmt::format("⚠ blocked{} · content filter", error);
    default:
      return {};
  }
}

}  // namespace tarv::conversation
