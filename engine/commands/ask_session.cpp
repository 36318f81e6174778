#include "engine/commands/ask_session.h"

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"

namespace tarv {
namespace {

bool isFolder(const std::string& path) {
  const auto info = fs::statTarget(fs::here, path);
  return info && info->kind == fs::FileKind::folder;
}

}  // namespace

AskSession::~AskSession() {
  if (writer_.joinable()) writer_.join();
  if (run_.session) (void)run_.session->close();
}

void AskSession::use(sessions::RunSession run) {
  run_ = std::move(run);
  if (run_.session) id_ = run_.session->id();
  open_ = run_.session.get();
}

Result<> AskSession::resume(const sessions::ResumeTarget& target) {
  const std::string here = TRY(fs::realPath("."));
  use(TRY(sessions::openRunSession(env::homeDir(), here, target, {})));
  if (target.kind != sessions::ResumeTarget::Kind::id) return {};
  std::string& folder = run_.resumed->workspace;
  const std::string name = text::sanitized(folder);
  if (isFolder(folder)) {
    output_.progress("working in " + name + ", this session's folder");
  } else {
    output_.progress(name + " no longer exists · this session now works in " + text::sanitized(here));
    folder = here;
    (void)run_.session->setWorkspace(here);  // where it can't be kept, the next run finds out again
  }
  return {};
}

Result<> AskSession::create(const LoadedSettings& settings, const SessionBinding& binding) {
  use(TRY(sessions::openRunSession(settings.userHome, settings.workspace, {}, {.binding = binding})));
  if (!run_.warning.empty()) output_.line("tarv ask: warning: " + run_.warning);
  return {};
}

Result<> AskSession::reload() {
  if (!saves()) return fail(Error::SessionClosed);
  run_.resumed = TRY(run_.session->load());
  return {};
}

void AskSession::noteCancel() {
  if (sessions::Session* session = open_) session->markCancelled();
}

void AskSession::awaitPrompt() {
  if (prompt_.valid()) prompt_.wait();
}

void AskSession::fill(TurnHost& host) {
  sessions::Session* session = run_.session.get();
  if (!session) return;
  host.saveStep = [this, session](const RecoveryCheckpoint& turn) -> Result<> {
    if (prompt_.valid()) {
      awaitPrompt();
      return session->saveStep(turn);
    }
    std::promise<void> written;
    prompt_ = written.get_future();
    writer_ = std::jthread([session, turn, written = std::move(written)]() mutable {
      // After an error the session takes nothing more, which the turn's next record shows.
      (void)session->saveStep(turn);
      written.set_value();
      (void)session->keepFolder();
    });
    return {};
  };
  const auto recorded = [this](auto record) {
    return [this, record](auto&... arguments) {
      awaitPrompt();
      return record(arguments...);
    };
  };
  host.commitTurn = recorded([session](const ConversationFrame& turn) { return session->commitTurn(turn); });
  host.saveToolResult = recorded([session](const ToolResult& result) {
    (void)session->saveToolResult(result);  // after an error the next step's record fails, too
  });
  host.saveCallStatus =
      recorded([session](const StatusRecord& status) { return session->saveCallStatus(status); });
  host.recordRecovery =
      recorded([session](const ModelRecovery& recovery) { return session->recordRecovery(recovery); });
  host.saveResult = [session](std::string_view text) { return session->saveResult(text); };
  host.readResult = [session](std::string_view name) { return session->readSaved(name); };
  host.storeImages = [session](UserInput& input) { return session->storeImages(input); };
  host.addUsage = recorded([session](const TokenUsage& usage) { (void)session->addUsage(usage); });
}

}  // namespace tarv
