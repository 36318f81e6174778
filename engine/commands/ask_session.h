// The session that a one-shot run keeps its conversation in, or goes on with.
#pragma once

#include <atomic>
#include <future>

#include "engine/agent/run_settings.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/commands/ask_output.h"
#include "engine/sessions/open.h"

namespace tarv {

class AskSession {
 public:
  explicit AskSession(AskOutput& output) : output_(output) {}
  ~AskSession();

  // Goes on with a session, in its own folder wherever tarv was started.
  Result<> resume(const sessions::ResumeTarget& target);
  // Without a store the run goes on, and the user is told that nothing is kept.
  Result<> create(const LoadedSettings& settings, const SessionBinding& binding);

  bool saves() const { return run_.session != nullptr; }
  const std::string& id() const { return id_; }  // empty when nothing is saved
  Result<std::string> readSaved(std::string_view name) const { return run_.session->readSaved(name); }
  std::string toolFolder() const { return run_.session->toolFolder(); }
  // Null unless the run goes on with a session.
  const sessions::LoadedSession* resumed() const { return run_.resumed ? &*run_.resumed : nullptr; }
  // The conversation as this run has carried it on.
  Result<> reload();
  Result<> setBinding(const SessionBinding& binding) { return run_.session->setBinding(binding); }

  // Gives the host everything that is to be recorded. The prompt is written while the model is asked already:
  // whoever shows an answer calls awaitPrompt() before.
  void fill(TurnHost& host);
  void awaitPrompt();

  // The user wants the run to end; from any thread.
  void noteCancel();

 private:
  void use(sessions::RunSession run);

  AskOutput& output_;
  sessions::RunSession run_;
  std::string id_;
  std::atomic<sessions::Session*> open_ = nullptr;  // for noteCancel
  std::shared_future<void> prompt_;                 // valid once it is being written
  std::jthread writer_;
};

}  // namespace tarv
