// What one-shot runs and the protocol server share: slow set-up work that starts early, and turns that end in
// order.
#pragma once

#include <condition_variable>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "engine/auth/credentials.h"
#include "engine/base/cancel.h"

namespace tarv::run {

// Looks for the credential beside the rest of the set-up. What the request points to must outlive the future,
// which waits for the lookup when it is let go.
std::future<Result<CredentialResolution>> startCredentialLookup(CredentialRequest request);

// What the user is told when a provider refuses a request: why, and how to sign in again.
std::string refusalText(int status, std::string_view said, std::optional<CredentialKind> credential,
                        const ConfiguredProvider* connection);

// Why a run ended, or left its turn alone.
enum class RunEnd : std::uint8_t { askFinished, turnCancelled, exitNoWait, graceExpired };
void traceFinish(RunEnd reason, std::string_view sessionId);

// One turn on a thread of its own, while the owner serves the terminal or the client.
class TurnRunner {
 public:
  // The token tells the turn that nobody waits for it any more.
  using Turn = std::function<void(const CancelToken& abandoned)>;

  TurnRunner(std::string sessionId, Turn turn);
  ~TurnRunner() { finish(0); }
  TurnRunner(const TurnRunner&) = delete;
  TurnRunner& operator=(const TurnRunner&) = delete;

  bool finished() const;

  // Gives the turn that much time to end, less when the user cancels, then abandons it and waits until it has
  // stopped. Answers why it was abandoned; nothing when it ended by itself.
  std::optional<RunEnd> finish(std::int64_t graceMs, const CancelToken& cancel = {});

 private:
  const std::string sessionId_;
  CancelSource abandoned_;
  mutable std::mutex mutex_;
  std::condition_variable ended_;
  bool finished_ = false;
  std::jthread thread_;  // last, so that it starts when all else is ready
};

}  // namespace tarv::run
