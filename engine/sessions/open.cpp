/*
 * Turns what a user asks to resume into an id and opens that session, or makes a new one for a run
 * that resumes nothing. resumeSession tries the store first, converts a session of the previous
 * format only when the store doesn't find the id, and then opens again. openRunSession takes the
 * same path for a resume and returns its failures, while a new run without a usable root goes on
 * with a warning. The last function works on a conversation alone and collects the shell sessions
 * named in its tool calls and results.
 */
#include "engine/sessions/open.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/durable.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/conversion/convert.h"
#include "engine/sessions/conversion/home_files.h"
#include "engine/sessions/conversion/previous_sessions.h"
#include "engine/sessions/line.h"

namespace tarv::sessions {
namespace {

// Applied only to the failure of the last Session::open. Errors from finding the id or from
// converting reach the caller as they are, and so does an error without a case here.
Error resumeFailure(Error error) {
  switch (error) {
    case Error::NotFound:
      return Error::SessionNotFound;
    case Error::Busy:
      return Error::SessionBusy;
    case Error::ChildSession:
      return Error::OneOffSessionNotResumable;
    case Error::Corrupt:
      return Error::InvalidSessionFormat;
    case Error::UnsupportedVersion:
      return Error::UnsupportedSessionFormat;
    default:
      return error;
  }
}

// The workspace's session with the newest message, or the one that this kind of host had open last. Times
// that are yet to come were written by a clock that was wrong: they come last.
const IndexedSession* newest(const SessionIndex& index, std::string_view workspace,
                             std::optional<SessionHost> host) {
  const IndexedSession* best = nullptr;
  const std::uint64_t now = lineTime();
  auto timeOf = [&](const IndexedSession& entry) {
    const std::uint64_t time = host ? entry.opened[static_cast<std::size_t>(*host)] : entry.updated;
    // A time up to 60'000 past now still counts. A later one becomes 1 and not 0, because 0 leaves
    // an entry out: with now at 1'000'000, 1'060'000 stays and 1'060'001 turns into 1, so that
    // session is chosen only when there is nothing better.
    return time > now + 60'000 ? 1 : time;
  };
  for (const IndexedSession& entry : index.entries()) {
    // With a host given, a session whose opening time for that host is 0 is passed over, however
    // new its messages are.
    if (entry.deleted || entry.child || entry.workspace != workspace || timeOf(entry) == 0) continue;
    // Equal times go to the smaller id, so the choice doesn't depend on the order of the entries.
    if (!best || timeOf(entry) > timeOf(*best) || (timeOf(entry) == timeOf(*best) && entry.id < best->id))
      best = &entry;
  }
  // Points into the index, so callers keep the index in a variable of their own for as long as
  // they use the entry.
  return best;
}

// Whether there are session folders whose logs can't be read.
bool hasUnreadable(SessionStore& store, const SessionIndex& index) {
  auto root = store.existingRoot();
  // Without a root, or with one that can't be listed, the answer is false, and latestSession then
  // says NoSavedSessions.
  auto folders = root && *root ? fs::list(**root) : fail(Error::NotFound);
  return folders && std::ranges::any_of(*folders, [&](const fs::Entry& entry) {
           return entry.kind == fs::FileKind::folder && isSessionId(entry.name) && !index.find(entry.name);
         });
}

Result<std::string> findId(SessionStore& store, const ResumeTarget& target, std::string_view workspace,
                           SessionHost host) {
  // A named id needs no index: whether it exists shows when it is opened.
  if (target.kind == ResumeTarget::Kind::id) return target.id;
  if (target.kind == ResumeTarget::Kind::latest) return TRY(latestSession(store, workspace)).id;
  // New sessions are created with their workspace converted like this, and newest() compares the
  // text exactly. A path with invalid bytes would match nothing without the same conversion.
  const std::string folder = text::toValidUtf8(workspace);
  const SessionIndex index = TRY(currentIndex(store, folder));
  const IndexedSession* found = newest(index, folder, host);
  if (!found) return fail(Error::NoRememberedSession);
  return found->id;
}

Result<> convertFirst(const std::shared_ptr<SessionStore>& store, const std::string& id,
                      std::int64_t lockWaitMs, ConversionReport& report) {
  std::string reason;
  const auto converted =
      convertSession(store, id, {.lockWaitMs = lockWaitMs, .tell = report.progress}, reason);
  // The refusal stays empty when the conversion gave no reason. For a damaged session it also
  // names the command to run, with the id filled in.
  if (!converted && !reason.empty())
    report.refusal =
        isPreviousDamaged(*store, id) ? fmt::format("{}; run `tarv session recover {}`", reason, id) : reason;
  if (!converted) return fail(converted.error());
  for (const LeftOutFile& file : converted->leftOut) report.notes.push_back(describeLeftOut(file, id));
  return {};
}

}  // namespace

Result<ListedSession> latestSession(SessionStore& store, std::string_view workspace) {
  const std::string folder = text::toValidUtf8(workspace);
  const SessionIndex index = TRY(currentIndex(store, folder));
  const IndexedSession* found = newest(index, folder, std::nullopt);
  if (!found) return fail(hasUnreadable(store, index) ? Error::NoReadableSessions : Error::NoSavedSessions);
  return listed(*found);
}

Result<std::unique_ptr<Session>> resumeSession(std::shared_ptr<SessionStore> store,
                                               const ResumeTarget& target, std::string_view workspace,
                                               const OpenOptions& options, ConversionReport* report) {
  durable::checkMutationHook();
  std::string id = TRY(findId(*store, target, workspace, options.host));
  auto session = Session::open(store, id, options);
  // Any other failure, such as Busy or Corrupt, is about a session that the store has, so nothing
  // is converted and the error goes to resumeFailure.
  if (!session && session.error() == Error::NotFound) {
    // convertFirst writes into a report in any case; this one takes the text when the caller wants
    // none.
    ConversionReport unheard;
    const auto converted = convertFirst(store, id, options.lockWaitMs, report ? *report : unheard);
    // Another tarv may have converted it just now.
    if (!converted && converted.error() != Error::SessionNotFound) return fail(converted.error());
    // If nobody has converted it, this fails with NotFound again, which becomes SessionNotFound
    // below.
    session = Session::open(store, id, options);
  } else if (session) {
    // Runs only when the first open worked, so not in the call that has just converted the
    // session.
    sweepEarlierFolders(*store, id);
  }
  if (!session) return fail(resumeFailure(session.error()));
  adoptHomeFiles(*store, **session);
  return session;
}

Result<RunSession> openRunSession(const std::optional<std::string>& userHome, std::string_view workspace,
                                  const std::optional<ResumeTarget>& resume, const SessionSettings& settings,
                                  ConversionReport* report) {
  RunSession run;
  // Without a home the store is null: a resume then fails with HomeNotSet, and a new run goes on
  // unsaved.
  auto store = userHome ? std::make_shared<SessionStore>(*userHome) : nullptr;
  if (resume) {
    if (!store) return fail(Error::HomeNotSet);
    run.session =
        TRY(resumeSession(std::move(store), *resume, workspace, {.host = SessionHost::ask}, report));
    run.resumed = TRY(run.session->load());
    return run;
  }
  // Moves `run` out, so it may be called only in a return statement.
  auto withoutSaving = [&](Error error) {
    const std::string_view why = error == Error::SessionPathUnsafe
                                     ? " (sessions in tarv's home is no folder, or a link to one that others "
                                       "can write; sessions/v2 may be no link)"
                                     : "";
    run.warning = fmt::format("session persistence unavailable; error={}{}; continuing without saving",
                              errorName(error), why);
    return std::move(run);
  };
  // Whether a new session can be kept shows now, not when the answer is there.
  auto root = store ? store->root() : fail(Error::HomeNotSet);
  // Past this line the store is not null, since a null one has given HomeNotSet.
  if (!root) return withoutSaving(root.error());
  durable::checkMutationHook();
  auto session = Session::create(
      std::move(store), {.workspace = text::toValidUtf8(workspace), .host = SessionHost::ask}, settings);
  // Once there is a root, a failed creation is returned as an error and no longer becomes a
  // warning.
  run.session = TRY(std::move(session));
  return run;
}

std::vector<std::string> shellSessionsOf(std::span<const ConversationFrame> history) {
  std::vector<std::string> ids;
  auto collect = [&](std::string_view text) {
    constexpr std::string_view prefix = "shell-";
    // The second form is the same member inside JSON that is itself quoted in a JSON string. The
    // text is searched and not parsed, so ids are also found in the midst of other output.
    for (std::string_view needle : {R"("session_id":")", R"(\"session_id\":\")"})
      for (std::size_t at = text.find(needle); at != text.npos; at = text.find(needle, at + 1)) {
        std::string_view rest = text.substr(at + needle.size());
        if (!rest.starts_with(prefix)) continue;
        // For `shell-ab12"` the length starts at 6, counts over "ab12" to 10 and stops at the
        // quote. A bare "shell-" stays at 6 and is dropped below.
        std::size_t length = prefix.size();
        while (length < rest.size() && text::isNameChar(rest[length])) ++length;
        std::string id(rest.substr(0, length));
        if (length > prefix.size() && std::ranges::find(ids, id) == ids.end()) ids.push_back(std::move(id));
      }
  };
  for (const ConversationFrame& frame : history) {
    const auto* answered = std::get_if<AnsweredTurn>(&frame);
    const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
    if (!answered && !interrupted) continue;
    for (const ModelStep& step : (answered ? answered->turn : interrupted->turn).steps) {
      for (const ToolCall& call : step.calls) collect(call.arguments);
      for (const ToolResult& result : step.results) collect(result.output);
    }
    // An interrupted turn can hold one more call beside its steps, which may name a session too.
    if (interrupted && interrupted->call) collect(interrupted->call->arguments);
  }
  return ids;
}

}  // namespace tarv::sessions
