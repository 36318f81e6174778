#include "engine/agent/run_support.h"

#include <fmt/format.h>

#include "engine/auth/status.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/providers/failure.h"

namespace tarv::run {
namespace {

constexpr std::chrono::milliseconds cancelCheck{10};

std::string_view runEndName(RunEnd reason) {
  static constexpr std::string_view names[] = {"ask_finished", "turn_cancelled", "exit_no_wait",
                                               "grace_expired"};
  return names[static_cast<std::size_t>(reason)];
}

}  // namespace

std::future<Result<CredentialResolution>> startCredentialLookup(CredentialRequest request) {
  // Without a free thread the lookup runs when its result is asked for.
  return std::async(std::launch::async | std::launch::deferred,
                    [request = std::move(request)] { return auth::resolveCredential(request); });
}

std::string refusalText(int status, std::string_view said, std::optional<CredentialKind> credential,
                        const ConfiguredProvider* connection) {
  const bool denied = status == 401 || status == 403;
  const std::string failure =
      providers::describeFailure(status, said, denied ? "API access denied" : "API request failed");
  if (status != 401 || !credential) return failure;
  return fmt::format("{}. {}", text::trim(failure, "."), auth::adviceAfterRefusal(*credential, connection));
}

void traceFinish(RunEnd reason, std::string_view sessionId) {
  log::trace("shutdown", "reason={} session_id={}", runEndName(reason), sessionId);
}

TurnRunner::TurnRunner(std::string sessionId, Turn turn)
    : sessionId_(std::move(sessionId)), thread_([this, turn = std::move(turn)] {
        turn(abandoned_.token());
        const std::scoped_lock lock(mutex_);
        finished_ = true;
        ended_.notify_all();
      }) {}

bool TurnRunner::finished() const {
  const std::scoped_lock lock(mutex_);
  return finished_;
}

std::optional<RunEnd> TurnRunner::finish(std::int64_t graceMs, const CancelToken& cancel) {
  if (!thread_.joinable()) return {};
  std::optional<RunEnd> reason;
  {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(graceMs);
    std::unique_lock lock(mutex_);
    while (!finished_ && !reason) {
      if (cancel.cancelled()) {
        reason = RunEnd::turnCancelled;
      } else if (std::chrono::steady_clock::now() >= deadline) {
        reason = graceMs > 0 ? RunEnd::graceExpired : RunEnd::exitNoWait;
      } else {
        ended_.wait_for(lock, cancelCheck);
      }
    }
  }
  if (reason) {
    traceFinish(*reason, sessionId_);
    abandoned_.cancel();
  }
  thread_.join();
  return reason;
}

}  // namespace tarv::run
