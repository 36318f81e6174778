// Keeps a run's turns in its session.
#pragma once

#include <future>
#include <thread>

#include "engine/agent/turn/turn_recorder.h"
#include "engine/sessions/session.h"

namespace tarv {

// The prompt is written while the model is asked already; all that follows waits for it.
class RunRecorder : public TurnRecorder, private compaction::RecordStore {
 public:
  // Null: nothing is kept. `warn` hears of a session that can't be written at all: the run goes on unsaved.
  explicit RunRecorder(sessions::Session* session, std::function<void(std::string_view)> warn = {})
      : session_(session), warn_(std::move(warn)) {}

  Result<> saveStep(const RecoveryCheckpoint& turn) override;
  void awaitPrompt() override;
  Result<> commitTurn(const ConversationFrame& turn) override;
  void saveToolResult(const ToolResult& result) override;
  Result<> saveCallStatus(const StatusRecord& status) override;
  Result<> recordRecovery(const ModelRecovery& recovery) override;
  Result<> storeImages(UserInput& input) override;
  void addUsage(const TokenUsage& usage) override;

  compaction::RecordStore* records() override { return savesResults() ? this : nullptr; }

  bool savesResults() const override { return session_ && !lost_; }
  Result<std::string> saveResult(std::string_view text) override { return session_->saveResult(text); }
  Result<std::string> readResult(std::string_view name) override { return session_->readSaved(name); }

  sessions::Session* session() const { return savesResults() ? session_ : nullptr; }

 private:
  sessions::Session* afterPrompt();
  Result<> save(const std::string& name, std::string_view text) override {
    return session_->saveNamed(name, text);
  }
  Result<std::string> read(const std::string& name) override { return session_->readSaved(name); }
  std::vector<std::string> names() override { return session_->savedNames(); }

  sessions::Session* const session_;
  std::atomic<bool> lost_ = false;  // it can't be written
  const std::function<void(std::string_view)> warn_;
  std::shared_future<Error> prompt_;  // valid once it is being written
  std::jthread writer_;
};

}  // namespace tarv
