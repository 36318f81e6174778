/*
 * Writes the first step on a separate writer and leaves its outcome in a shared future. The other
 * calls here, except the storing of images, pass through afterPrompt, which waits for that
 * outcome, so no later record gets ahead of the prompt. When the first write has failed, they do
 * nothing and still report success, and so they do without a session.
 */
#include "engine/run/run_recorder.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "native/threads.h"

namespace tarv {

Result<> RunRecorder::saveStep(const RecoveryCheckpoint& turn) {
  if (prompt_.valid()) {
    sessions::Session* session = afterPrompt();
    return session ? session->saveStep(turn) : Result<>();
  }
  if (!session_) return {};
  std::promise<Error> written;
  prompt_ = written.get_future();
  writer_ = native::threadOrHere([session = session_, turn, written = std::move(written)]() mutable {
    const auto saved = session->saveStep(turn);
    // Set before the folder is seen to, so those who wait are held up by the prompt alone, and a
    // failure of keepFolder doesn't count as a lost session.
    written.set_value(saved ? Error::None : saved.error());
    (void)session->keepFolder();
  });
  return {};
}

void RunRecorder::awaitPrompt() {
  (void)afterPrompt();
}

// The session, once the prompt is in it; null when it can't be written: the work is worth more than its
// record.
sessions::Session* RunRecorder::afterPrompt() {
  const Error error = prompt_.valid() ? prompt_.get() : Error::None;
  // The exchange lets one caller warn, however many find the same error in the shared future.
  if (error != Error::None && !lost_.exchange(true) && warn_)
    warn_(fmt::format("this turn is not saved: {}", errorMessage(error)));
  return lost_ ? nullptr : session_;
}

Result<> RunRecorder::commitTurn(const ConversationFrame& turn) {
  sessions::Session* session = afterPrompt();
  return session ? session->commitTurn(turn) : Result<>();
}

void RunRecorder::saveToolResult(const ToolResult& result) {
  sessions::Session* session = afterPrompt();
  if (session) (void)session->saveToolResult(result);  // after an error the next step's record fails, too
}

Result<> RunRecorder::saveCallStatus(const StatusRecord& status) {
  sessions::Session* session = afterPrompt();
  return session ? session->saveCallStatus(status) : Result<>();
}

Result<> RunRecorder::recordRecovery(const ModelRecovery& recovery) {
  sessions::Session* session = afterPrompt();
  return session ? session->recordRecovery(recovery) : Result<>();
}

Result<> RunRecorder::storeImages(UserInput& input) {
  return session_ ? session_->storeImages(input) : Result<>();
}

void RunRecorder::addUsage(const TokenUsage& usage) {
  sessions::Session* session = afterPrompt();
  if (session) (void)session->addUsage(usage);
}

}  // namespace tarv
