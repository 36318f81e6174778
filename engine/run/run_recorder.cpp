#include "engine/run/run_recorder.h"

namespace tarv {

Result<> RunRecorder::saveStep(const RecoveryCheckpoint& turn) {
  if (!session_) return {};
  if (prompt_.valid()) {
    awaitPrompt();
    return session_->saveStep(turn);
  }
  std::promise<void> written;
  prompt_ = written.get_future();
  writer_ = std::jthread([session = session_, turn, written = std::move(written)]() mutable {
    // After an error the session takes nothing more, which the turn's next record shows.
    (void)session->saveStep(turn);
    written.set_value();
    (void)session->keepFolder();
  });
  return {};
}

void RunRecorder::awaitPrompt() {
  if (prompt_.valid()) prompt_.wait();
}

Result<> RunRecorder::commitTurn(const ConversationFrame& turn) {
  awaitPrompt();
  return session_ ? session_->commitTurn(turn) : Result<>();
}

void RunRecorder::saveToolResult(const ToolResult& result) {
  awaitPrompt();
  if (session_) (void)session_->saveToolResult(result);  // after an error the next step's record fails, too
}

Result<> RunRecorder::saveCallStatus(const StatusRecord& status) {
  awaitPrompt();
  return session_ ? session_->saveCallStatus(status) : Result<>();
}

Result<> RunRecorder::recordRecovery(const ModelRecovery& recovery) {
  awaitPrompt();
  return session_ ? session_->recordRecovery(recovery) : Result<>();
}

Result<> RunRecorder::storeImages(UserInput& input) {
  return session_ ? session_->storeImages(input) : Result<>();
}

void RunRecorder::addUsage(const TokenUsage& usage) {
  awaitPrompt();
  if (session_) (void)session_->addUsage(usage);
}

}  // namespace tarv
