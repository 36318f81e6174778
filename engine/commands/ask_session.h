// The session that a one-shot run keeps its conversation in, or goes on with.
#pragma once

#include <atomic>

#include "engine/agent/run_settings.h"
#include "engine/commands/ask_output.h"
#include "engine/sessions/open.h"

namespace tarv {

class AskSession {
 public:
  explicit AskSession(AskOutput& output) : output_(output) {}
  ~AskSession();

  // Goes on with a session, in its own folder wherever tarv was started. SessionConversionRefused: the user
  // knows why.
  Result<> resume(const sessions::ResumeTarget& target);
  // Without a store the run goes on, and the user is told that nothing is kept.
  Result<> create(const LoadedSettings& settings, const SessionBinding& binding);

  sessions::Session* session() const { return run_.session.get(); }  // null when nothing is saved
  const std::string& id() const { return id_; }                      // likewise empty
  // Null unless the run goes on with a session.
  const sessions::LoadedSession* resumed() const { return run_.resumed ? &*run_.resumed : nullptr; }
  Result<> setBinding(const SessionBinding& binding) { return run_.session->setBinding(binding); }

  // The user wants the run to end; from any thread.
  void noteCancel();

 private:
  void use(sessions::RunSession run);

  AskOutput& output_;
  sessions::RunSession run_;
  std::string id_;
  std::atomic<sessions::Session*> open_ = nullptr;  // for noteCancel
};

}  // namespace tarv
