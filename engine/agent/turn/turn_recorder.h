// Keeps what happens in a turn. A run that saves nothing takes the answers that stand here.
#pragma once

#include "engine/compaction/compaction.h"
#include "engine/conversation/frame.h"
#include "engine/conversation/recovery.h"
#include "engine/conversation/turn_events.h"
#include "engine/conversation/usage.h"

namespace tarv {

class TurnRecorder {
 public:
  virtual ~TurnRecorder() = default;

  // Before tools run and after each step. Its errors and those of commitTurn end the turn.
  virtual Result<> saveStep(const RecoveryCheckpoint&) { return {}; }
  // The user sees an answer only to what is kept: returns once the turn's first record is there.
  virtual void awaitPrompt() {}
  virtual Result<> commitTurn(const ConversationFrame&) { return {}; }
  // While other calls of its step still run.
  virtual void saveToolResult(const ToolResult&) {}
  virtual Result<> saveCallStatus(const StatusRecord&) { return {}; }  // retries go on after a restart
  virtual Result<> recordRecovery(const ModelRecovery&) { return {}; }
  virtual Result<> storeImages(UserInput&) { return {}; }  // fills in where each image went
  virtual void addUsage(const TokenUsage&) {}
  // The result takes the place of what it sums up, on the disk and in the host's history, which is answered.
  virtual Result<std::span<const ConversationFrame>> compact(const compaction::Compacted&) {
    return fail(Error::ContextCompactionUnavailable);
  }
  // Where a compaction keeps the texts that it takes out; null: nowhere.
  virtual compaction::RecordStore* records() { return nullptr; }

  // Whether outputs that are too long for the model can be kept. saveResult answers the name by which the
  // model can read one again.
  virtual bool savesResults() const { return false; }
  virtual Result<std::string> saveResult(std::string_view /*text*/) {
    return fail(Error::SessionPersistenceUnavailable);
  }
  virtual Result<std::string> readResult(std::string_view /*name*/) {
    return fail(Error::SessionPersistenceUnavailable);
  }
};

}  // namespace tarv
