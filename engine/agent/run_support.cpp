/*
 * Words the refusal of a provider for the user and traces why a run ended. refusalText adds advice
 * on signing in only when the failure is classed as unauthorized and the kind of credential is
 * known.
 */
#include "engine/agent/run_support.h"

#include <fmt/format.h>

#include "engine/auth/status.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/providers/error_words.h"
#include "engine/providers/failure.h"

namespace tarv::run {
namespace {

std::string_view runEndName(RunEnd reason) {
  // Indexed by the value of RunEnd, so the order has to match the enum.
  static constexpr std::string_view names[] = {"ask_finished", "turn_cancelled", "grace_expired"};
  return names[static_cast<std::size_t>(reason)];
}

}  // namespace

std::string refusalText(int status, std::string_view said, std::optional<CredentialKind> credential,
                        const ConfiguredProvider* connection) {
  // A 403 that isn't classed as unauthorized is still called "API access denied", but gets no
  // advice.
  const bool wrongKey = providers::failureKind(status, said) == ProviderErrorKind::unauthorized;
  const std::string failure = providers::describeFailure(
      status, said, wrongKey || status == 403 ? "API access denied" : "API request failed");
  if (!wrongKey || !credential) return failure;
  // Dots are trimmed first, so that a failure ending in one doesn't give two.
  return fmt::format("{}. {}", text::trim(failure, "."), auth::adviceAfterRefusal(*credential, connection));
}

void traceFinish(RunEnd reason, std::string_view sessionId) {
  log::trace("shutdown", "reason={} session_id={}", runEndName(reason), sessionId);
}

}  // namespace tarv::run
