/*
 * Shows one saved session, or one agent of it, for `tarv session`. runShow() turns the selector
 * into an address: "current" comes from the environment, "last" from the newest session of this
 * workspace, and the rest is taken as typed. showTranscript() then loads the history, and falls
 * back to showPrevious() for a session in the previous format. Both fill the same Transcript, so
 * either format is printed by the same code.
 */
#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/session/address.h"
#include "engine/commands/session/request.h"
#include "engine/commands/session/sessions.h"
#include "engine/commands/session/transcript.h"
#include "engine/sessions/conversion/previous_folders.h"
#include "engine/sessions/open.h"
#include "engine/sessions/previous/previous_session.h"
#include "engine/sessions/session_folder.h"

namespace tarv::session_cli {
namespace {

std::string summaryText(const sessions::ListedSession& session) {
  return fmt::format("[session] {}\ncreated_at_ms: {}\nupdated_at_ms: {}\nlanguage: {}\nhistory_len: {}\n",
                     session.id, session.createdMs, session.updatedMs, text::sanitized(session.language),
                     session.turns);
}

// "kind" goes in before the shared members, and the object is closed here because writeMembers()
// leaves it open.
std::string summaryJson(const sessions::ListedSession& session) {
  std::string line;
  json::JsonWriter out(line);
  commands::writeMembers(out.beginObject().member("kind", "session_summary"), session);
  out.endObject();
  return line += '\n';
}

// "<id>" or "<id>/<agent>", as tarv tells the commands that its agent runs. Empty outside of one.
std::string currentAddress() {
  // With the session "s1" and the agent "helper" this gives "s1/helper"; without an agent, just
  // "s1". An agent without a session gives an empty address, which runShow() refuses.
  std::string address(env::get("TARV_SESSION_ID").value_or(""));
  const std::string_view agent = env::get("TARV_AGENT").value_or("");
  return address.empty() || agent.empty() ? address : fmt::format("{}/{}", address, agent);
}

// A session of the previous format is read as it is: only who goes on with it has it converted.
Result<int> showPrevious(const CommandCall& call, const Request& request, const sessions::SessionStore& store,
                         const std::string& id) {
  const auto previous = TRY(store.previousStore());
  if (!previous) return refuse(call, request.json, Error::SessionNotFound);
  std::string reason;
  auto session =
      sessions::openPreviousSession(*previous, id, reason, sessions::PreviousOpening::withoutPermissions);
  // If a reason was given, it is put into the message together with the recover command. Otherwise
  // the wording follows from the error alone.
  if (!session) {
    return refuse(
        call, request.json, errorName(commandError(session.error())),
        reason.empty()
            ? describeError(session.error(), id)
            : fmt::format("session {0} can't be read: {1}; run `tarv session recover {0}`", id, reason));
  }
  Transcript transcript{.id = id,
                        .address = {},
                        .createdMs = static_cast<std::uint64_t>(session->createdMs),
                        .updatedMs = static_cast<std::uint64_t>(session->updatedMs),
                        .language = session->language,
                        .frames = {},
                        .tail = request.tail};
  // The frames are moved out of the entries, so `session` has no usable conversation after this
  // loop.
  for (sessions::PreviousEntry& entry : session->entries) transcript.frames.push_back(std::move(entry.frame));
  TRY(call.out.write(request.json ? transcriptJson(transcript) : transcriptText(transcript)));
  return commands::succeeded;
}

// `address` is what was asked for, an id or "<id>/<agent>"; messages quote it, while the
// transcript carries the id that was found.
Result<int> showTranscript(const CommandCall& call, const Request& request, sessions::SessionStore& store,
                           const std::string& address) {
  const auto found = findSession(store, address);
  // The previous format is tried only when the current store doesn't know the address. Other
  // failures, such as a corrupt session, are reported as they are and not hidden by the fallback.
  if (!found && found.error().code == errorName(Error::SessionNotFound) &&
      sessions::isPreviousSession(store, address))
    return showPrevious(call, request, store, address);
  if (!found) return refuse(call, request.json, found.error().code, found.error().message);
  const sessions::LoadedLog& log = found->saved.log;
  const auto liveness = sessions::probeLive(*TRY(store.existingRoot()), found->id);
  // The flag is true only if the probe worked and found that no tarv has the session open. A probe
  // that failed is treated like a live session and does not stop the reading.
  auto history = sessions::readWholeHistory(found->saved.source, liveness && !liveness->live);
  if (!history)
    return refuse(call, request.json, errorName(commandError(history.error())),
                  describeError(history.error(), address));
  // The address is left empty when it merely repeats the id, and the text form then drops its
  // "address:" line. A log without a language gets "und", the standard tag for an undetermined
  // one.
  const Transcript transcript{.id = found->id,
                              .address = found->id == address ? "" : address,
                              .createdMs = log.createdMs,
                              .updatedMs = log.updatedMs,
                              .language = log.state.text(sessions::SetKey::language).value_or("und"),
                              .frames = std::move(history->frames),
                              .tail = request.tail};
  // Damage is not a failure: what was readable is still printed and the command succeeds. The
  // notice goes to the error stream, so that JSON on the normal output stays parseable.
  if (history->damaged) {
    TRY(call.err.write(
        fmt::format("tarv session: parts of {} are damaged; this is what can be read\n", address)));
  }
  TRY(call.out.write(request.json ? transcriptJson(transcript) : transcriptText(transcript)));
  return commands::succeeded;
}

}  // namespace

Result<int> runShow(const CommandCall& call) {
  const auto request = parseRequest(call, call.args);
  if (!request) return commands::reportUsageError(call, Error::InvalidSessionDetailArgs);
  const auto userHome = env::homeDir();
  if (!userHome) return refuse(call, request->json, Error::HomeNotSet);
  sessions::SessionStore store(*userHome);

  // asksFor() is false for a selector given with --id, so a session whose id happens to be
  // "current" or "last" can still be reached that way.
  if (request->asksFor("current")) {
    const std::string address = currentAddress();
    if (address.empty()) return refuse(call, request->json, Error::NotInTarvSession);
    return showTranscript(call, *request, store, address);
  }
  if (!request->asksFor("last")) return showTranscript(call, *request, store, request->selector);
  const auto latest = sessions::latestSession(store, TRY(fs::realPath(".")));
  if (!latest) return refuse(call, request->json, latest.error());
  // "last" alone prints just a summary, without loading the history. With --tail it becomes a
  // transcript of the session that was found.
  if (request->tail) return showTranscript(call, *request, store, latest->id);
  TRY(call.out.write(request->json ? summaryJson(*latest) : summaryText(*latest)));
  return commands::succeeded;
}

}  // namespace tarv::session_cli
