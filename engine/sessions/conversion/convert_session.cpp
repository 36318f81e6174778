/*
 * Copies one session of the previous format into a new session that stays unpublished. It reads
 * the earlier folder whole, creates the session with its settings, then writes the workspace, the
 * history, the terminal's files, the side files and at last the source record with the subagents'
 * records. The source record has to wait for the others, because it lists all that they left out.
 * Before the copy counts, its log is read back and compared in length with what was read. On a
 * failure the staged copy is discarded, and the error tells the caller whether the session's data
 * or something else was the cause.
 */
#include "engine/sessions/conversion/convert_session.h"

#include <fmt/format.h>

#include <set>

#include "engine/base/files/copy_folder.h"
#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/conversion/side_files.h"
#include "engine/sessions/line.h"
#include "engine/sessions/saved_session.h"
#include "engine/sessions/session_folder.h"

namespace tarv::sessions {
namespace {

// The records that are converted, and what serves only a running tarv. All else is carried over as files, and
// so are the first two where they say more than the conversation.
constexpr std::string_view ownRecords[] = {
    "session.json", "events.jsonl",      "permissions.json", "authority.json", "display.json", "session.lock",
    "owner.live",   "history-cache.bin", "recovery.asked",   "commit.lock",    "subagent",     "terminal"};

// A time before 1970 becomes 0; the cast alone would turn -1 into the largest unsigned number.
std::uint64_t timeOf(std::int64_t timeMs) {
  return static_cast<std::uint64_t>(std::max<std::int64_t>(timeMs, 0));
}

// Texts that the session's client has given. Others are carried over as files, like all that is unknown.
std::optional<std::string> readClientPrompt(const fs::Folder& folder) {
  // Links are not followed, so that the prompt can't come from a file outside the session's
  // folder. A file that is absent, over the limit or not UTF-8 gives no prompt and doesn't stop
  // the conversion.
  auto text = fs::readFile(folder, "client/system-prompt.txt", {.limit = 65'536, .followLinks = false});
  return text && utf8::isValid(*text) ? std::optional(std::move(*text)) : std::nullopt;
}

std::optional<std::string> readToolIdentities(const fs::Folder& folder) {
  auto text =
      fs::readFile(folder, "client/mcp-tool-identities.json", {.limit = 262'144, .followLinks = false});
  // Parsed only to check that it is a JSON object; the text is kept as it was written.
  return text && json::parseObject(*text) ? std::optional(std::move(*text)) : std::nullopt;
}

class Staging {
 public:
  // Takes the plan's left-out files as the start of its own list, so they stay in front of those
  // found here. TreeConversion::convertRoot counts on that order.
  Staging(const HeldPrevious& held, StagingPlan plan)
      : held_(held), plan_(std::move(plan)), leftOut_(std::move(plan_.leftOut)) {}

  Result<StagedSession> write(Session& session, PreviousSession previous);

 private:
  Result<> writeHistory(Session& session, PreviousSession& previous);
  Result<> copyTerminal(const Session& session);
  void leaveOut(std::string file, LeftOutCause cause);

  const HeldPrevious& held_;
  // Stands before leftOut_, whose initializer moves from it: members are initialized in the order
  // of their declaration.
  StagingPlan plan_;
  std::vector<LeftOutFile> leftOut_;
};

void Staging::leaveOut(std::string file, LeftOutCause cause) {
  log::trace("convert", "event=left_out session={} file={} cause={}", held_.id, file,
             leftOutCauseNames[static_cast<std::size_t>(cause)]);
  leftOut_.push_back({held_.id, std::move(file), cause});
}

Result<> Staging::writeHistory(Session& session, PreviousSession& previous) {
  for (PreviousEntry& entry : previous.entries) {
    if (plan_.onProgress) plan_.onProgress();
    // Set anew for each entry, so that what is written for it carries the time of the earlier
    // session and not that of the conversion.
    session.setImportTime(timeOf(entry.timeMs));
    if (const auto* summary = std::get_if<CompactedSummary>(&entry.frame)) {
      TRY(session.compact(*summary, entry.keptFrom));
      continue;
    }
    // The images are stored before the turn is committed, so that no committed turn waits for an
    // image that a failure then keeps out.
    TRY(session.storeImages(*inputOf(entry.frame)));
    TRY(session.commitTurn(entry.frame, previous.language));
  }
  // What follows, such as the records of subagents, gets the time of the last change. Otherwise a
  // converted session would look as if it had just been used.
  session.setImportTime(timeOf(previous.updatedMs));
  return {};
}

// What commands have written has its place beside the store.
Result<> Staging::copyTerminal(const Session& session) {
  // Three cases: an error leaves the folder out, no folder means there is nothing to copy, and
  // only an open folder goes on.
  const auto source =
      fs::ifExists(fs::open(held_.folder, "terminal", {.folder = true, .followLinks = false}));
  if (!source) {
    leaveOut("terminal", LeftOutCause::unreadable);
    return {};
  }
  if (!*source) return {};
  const std::string path = session.toolFolder() + "/terminal";
  // An attempt that failed may have left files here, which would mix with the new copy.
  TRY(fs::deleteTree(fs::here, path));
  TRY(fs::makePathRecursive(path));
  const fs::Folder target = TRY(fs::openDir(fs::here, path));
  TRY(fs::makePrivate(target));
  // Decides which errors cost only one file: unreadable, too deep or not a regular file. Any other
  // error, such as a full disk, returns false and ends the copy, because the next attempt may
  // succeed.
  const auto skip = [&](const std::string& file, Error error) {
    const bool isUnreadable = error == Error::AccessDenied || error == Error::InputOutput;
    if (!isUnreadable && error != Error::TooDeep && !fs::isNoFile(file, error)) return false;
    leaveOut("terminal/" + file, isUnreadable              ? LeftOutCause::unreadable
                                 : error == Error::TooDeep ? LeftOutCause::tooDeep
                                                           : LeftOutCause::notRegular);
    return true;
  };
  TRY(fs::copyFolder(**source, target, {.isPrivate = true, .skips = skip}));
  // A new folder survives a power cut only once the folder above it is synced. From the target
  // "terminal" these are the tool folder and the two above it.
  for (const std::string_view above : {"..", "../..", "../../.."})  // they may be as new
    TRY(fs::sync(TRY(fs::openDir(target, above))));
  return {};
}

Result<StagedSession> Staging::write(Session& session, PreviousSession previous) {
  TRY(session.setWorkspace(previous.workspace));  // the first record: there is one, whatever else is missing
  TRY(writeHistory(session, previous));
  for (const UnavailableFile& file : previous.unavailable)
    leaveOut(file.file, file.missing ? LeftOutCause::unavailable : LeftOutCause::unreadable);
  TRY(copyTerminal(session));
  // For an older form the first two names, session.json and events.jsonl, are taken off the list
  // of files to pass over, so they are carried along as files.
  const auto passOver = std::span(ownRecords).subspan(previous.olderForm ? 2 : 0);
  const std::size_t files = TRY(carrySideFiles(session, held_.folder, passOver, leftOut_)).size();
  std::set<std::string> named;
  // Keeps the first entry of each name: a file can be reported by the history and again by the
  // side files, and the user is told the number of files.
  std::erase_if(leftOut_, [&](const LeftOutFile& file) { return !named.insert(file.file).second; });
  if (auto identities = readToolIdentities(held_.folder))
    TRY(session.setToolIdentities(std::move(*identities)));

  // Written when leftOut_ is final. removeEarlier later compares this fingerprint and log size
  // with the folder before it deletes it.
  plan_.children.push_back(SetValue{
      SetKey::v1Source, writeSourceRecord(previous.fingerprint, leftOut_, logBytes(held_.folder)), {}});
  TRY(session.recordChildren(std::move(plan_.children)));

  // The earlier folder will be deleted: what is in the log must be all there.
  const std::size_t entries = std::exchange(previous.entries, {}).size();
  const WholeHistory kept = TRY(readWholeHistory(TRY(session.source()), true));
  if (kept.damaged || kept.frames.size() != entries) return fail(Error::Corrupt);
  // Summaries are frames without an input and don't count as turns: three turns and one summary
  // are four frames, but three turns.
  const auto turns =
      std::ranges::count_if(kept.frames, [](const auto& frame) { return inputOf(frame) != nullptr; });
  return StagedSession{.id = session.id(),
                       .workspace = std::move(previous.workspace),
                       .turns = static_cast<std::uint64_t>(turns),
                       .files = files,
                       .leftOut = std::move(leftOut_),
                       .permissionsDropped = previous.permissionsDropped};
}

}  // namespace

Result<StagedSession> stageSession(const std::shared_ptr<SessionStore>& store, const fs::Folder& previous,
                                   const HeldPrevious& held, StagingPlan plan, std::string& reason) {
  PreviousSession old = TRY(openPreviousSession(previous, held.id, reason, plan.opening));
  // The oldest name no folder. Theirs will be gone, so that whoever goes on with one chooses another.
  const std::string gone = resolveHomeFolder(store->userHome(), {"sessions", held.id});
  // For s1 this is the path of its earlier folder under the user's home.
  for (std::string* folder : {&old.workspace, &old.originWorkspace})
    if (folder->empty()) *folder = gone;
  const SessionSettings settings{.binding = old.binding,
                                 .instructions = std::move(plan.instructions),
                                 .permissions = old.permissions,
                                 .title = old.title,
                                 .clientPrompt = readClientPrompt(held.folder),
                                 .toolIdentities = {}};
  // The order matters: host looks at plan.parent before parent moves it away. Initializers in
  // braces are evaluated from left to right.
  NewSession created{.workspace = old.originWorkspace,
                     .host = plan.parent ? SessionHost::child : SessionHost::app,
                     .id = plan.id,
                     .parent = std::move(plan.parent),
                     .importedMs = timeOf(old.createdMs)};
  const auto session = TRY(Session::create(store, std::move(created), settings));
  auto staged = Staging(held, std::move(plan)).write(*session, std::move(old));
  // Closed even when the writing failed, and before the copy is discarded. A copy that can't be
  // closed is no success either; the error of the writing goes first.
  const Result<> closed = session->close();
  if (staged && closed) return staged;
  const Error error = staged ? closed.error() : staged.error();
  (void)discardStaged(*TRY(store->root()), session->id());
  // These two mean that the copy can't be read, so they are reported as a matter of the session's
  // format. For a subagent TreeConversion::convertChild then leaves it out, while any other error
  // ends the whole conversion.
  if (error != Error::Corrupt && error != Error::InvalidConversationFrame) return fail(error);
  reason = fmt::format("the new store can't read its copy ({})", errorName(error));
  return fail(Error::InvalidSessionFormat);
}

}  // namespace tarv::sessions
