/*
 * Opens the session of a run, new or resumed, and closes it at the end. resume and create both go
 * through use(), which publishes the session to noteCancel; a cancel that comes earlier marks
 * nothing.
 */
#include "engine/commands/ask_session.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"

namespace tarv {
namespace {

// A failed lookup counts as no folder, so resume then falls back to the current one.
bool isFolder(const std::string& path) {
  const auto info = fs::statTarget(fs::here, path);
  return info && info->kind == fs::FileKind::folder;
}

}  // namespace

AskSession::~AskSession() {
  if (run_.session) (void)run_.session->close();
}

void AskSession::use(sessions::RunSession run) {
  run_ = std::move(run);
  if (run_.session) id_ = run_.session->id();
  // Set last, when run_ owns the session: another thread may read the pointer through noteCancel
  // at once.
  open_ = run_.session.get();
}

Result<> AskSession::resume(const sessions::ResumeTarget& target) {
  const std::string here = TRY(fs::realPath("."));
  sessions::ConversionReport report{.progress = [&](std::string_view text) { output_.tell(text); },
                                    .notes = {}};
  auto opened = sessions::openRunSession(env::homeDir(), here, target, {}, &report);
  // Notes and a refusal are told before `opened` is checked, as its error alone would not explain
  // them.
  for (const std::string& note : report.notes) output_.tell(text::sanitized(note));
  if (!report.refusal.empty()) {
    output_.tell("the session can't be converted: " + text::sanitized(report.refusal));
    return fail(Error::SessionConversionRefused);
  }
  use(TRY(std::move(opened)));
  for (const std::string& prompt : run_.resumed->damagedTurns) {
    output_.tell(fmt::format("warning: this session is damaged; something is missing in the turn \"{}\"",
                             text::collapseToOneLine(prompt, 80)));
  }
  // A reference into run_: what is written here is the workspace that AskRun::loadSettings later
  // reads through resumed().
  std::string& folder = run_.resumed->workspace;
  if (target.kind != sessions::ResumeTarget::Kind::id) {
    folder = here;  // records can't hold the name of every folder
    return {};
  }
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
  if (!run_.warning.empty()) output_.tell("warning: " + run_.warning);
  return {};
}

void AskSession::noteCancel() {
  // The pointer is loaded once, so the check and the call see the same session.
  if (sessions::Session* session = open_) session->markCancelled();
}

}  // namespace tarv
