/*
 * Reads a stored session folder into one PreviousSession, or refuses it with a sentence in
 * `reason`. After the fingerprint, session.json decides the way: metadata that is recognised leads
 * on to permissions.json, events.jsonl and recovery.json, anything else to readOlderForm. Both
 * ways fill the same session, whose entries are put in order before its kept files are restored.
 * PreviousOpening is passed down and settles which faults refuse the session and which only leave
 * a mark in it.
 */
#include "engine/sessions/previous/previous_session.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/digest.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/previous/event_log.h"
#include "engine/sessions/previous/kept_files.h"
#include "engine/sessions/previous/metadata.h"
#include "engine/sessions/previous/older_forms.h"
#include "engine/sessions/previous/session_document.h"
#include "engine/sessions/previous/turn_records.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

// A session.json beyond this limit is not refused for its size: openPreviousSession leaves it
// unparsed and goes on with an empty field.
constexpr std::size_t mostMetadata = 65'537;

// The answer that was being written stands in no event, but with the request that was to be sent again.
void addHalfAnswer(const fs::Folder& folder, std::vector<PreviousEntry>& entries) {
  constexpr std::size_t largest = 67'108'993;
  auto* open = entries.empty() ? nullptr : std::get_if<InterruptedTurn>(&entries.back().frame);
  // Only a stopped turn at the very end can take the answer, and only while it has neither text
  // nor a running call, so nothing that came from the log is overwritten.
  if (!open || !open->stopped || open->assistant || open->call) return;
  const auto text = fs::readFile(folder, "recovery.json", {.limit = largest, .followLinks = false});
  RawFields record;
  if (!text || !record.splitObject(*text)) return;
  auto request = readCheckpoint(record.rawValue("checkpoint").value_or(*text));
  // A file left over from another request must not lend its text to this turn, so the prompt and
  // the number of steps have to match.
  if (request && request->user.text == open->user.text &&
      request->turn.steps.size() == open->turn.steps.size())
    open->assistant = std::move(request->assistant);
}

// What lies beside session.json.
Result<> readConversation(const fs::Folder& folder, PreviousSession& session, PreviousOpening opening,
                          std::string& reason) {
  // The caller gets InvalidSessionFormat whatever went wrong; the underlying error survives only
  // by its name in `reason`.
  auto refuse = [&](std::string_view what, Error error) {
    reason = fmt::format("{} ({})", what, errorName(error));
    return fail(Error::InvalidSessionFormat);
  };
  const auto text = fs::ifExists(fs::readFile(folder, "permissions.json", {.followLinks = false}));
  if (!text && opening == PreviousOpening::whole)
    return refuse("permissions.json can't be read", text.error());
  // A missing file skips this block. A failed read gets here only if the opening is not `whole`,
  // and is handed on as failed permissions.
  if (!text || *text) {
    auto permissions = text ? parsePermissions(**text) : fail(text.error());
    if (!permissions && opening == PreviousOpening::whole)
      return refuse("permissions.json can't be migrated", permissions.error());
    takePermissions(std::move(permissions), session);
  }

  const auto log = fs::openRegularFile(folder, "events.jsonl");
  if (!log) return refuse("events.jsonl can't be opened", log.error());
  auto entries = readEventLog(*log, opening == PreviousOpening::recover, session.damage);
  // With InvalidSessionFormat, the sentence that names the line is already in `damage` and becomes
  // the reason below. Other errors get their sentence here.
  if (!entries && entries.error() != Error::InvalidSessionFormat)
    return refuse("events.jsonl can't be read", entries.error());
  if (!entries) {
    reason = std::move(session.damage);
    return fail(entries.error());
  }
  session.entries = std::move(*entries);
  // Has to follow the assignment, as it completes the last of these entries.
  addHalfAnswer(folder, session.entries);
  return {};
}

// A session of today can't begin with a summary. Behind the first turn it says the same: that turn stays.
void putTurnFirst(std::vector<PreviousEntry>& entries) {
  const auto isTurn = [](const PreviousEntry& entry) { return inputOf(entry.frame) != nullptr; };
  const auto turn = std::ranges::find_if(entries, isTurn);
  if (turn != entries.end()) {
    // Moves that one turn to the front and keeps the order of the rest: summary A, summary B, turn
    // 1, turn 2 become turn 1, A, B, turn 2.
    std::rotate(entries.begin(), turn, turn + 1);
  } else if (!entries.empty()) {
    // Without a turn, the last summary becomes the answer of a made-up one, and the entries before
    // it are dropped.
    std::string summary = std::get<CompactedSummary>(entries.back().frame).summary;
    AnsweredTurn told{.user = {.text = "(Of this conversation only a summary was kept.)"},
                      .assistant = std::move(summary)};
    // The new list is built before the old entries go, so back() can still be read here.
    entries = {{.frame = std::move(told), .timeMs = entries.back().timeMs}};
  }
}

}  // namespace

bool isPreviousId(std::string_view id) {
  return text::isName(id, 255, "_-.") && id != "." && id != ".." && id != "latest" &&
         !text::equalsIgnoreCase(id, "v2");
}

Result<PreviousSession> openPreviousSession(const fs::Folder& previous, const std::string& id,
                                            std::string& reason, PreviousOpening opening) {
  auto refuse = [&](std::string why) {
    reason = std::move(why);
    return fail(Error::InvalidSessionFormat);
  };
  PreviousSession session{.id = id};
  // The id is checked before it serves as a path, so ".." never reaches fs::open. A bad id is then
  // reported like a folder that can't be read.
  const auto folder = isPreviousId(id) ? fs::open(previous, id, {.folder = true, .followLinks = false})
                                       : fail(Error::InvalidSessionId);
  // Taken before the contents are read: if a file changes in between, the session carries the
  // older fingerprint, and a later comparison can show the change.
  auto fingerprint = folder ? fingerprintPrevious(*folder) : fail(folder.error());
  if (!fingerprint)
    return refuse(fmt::format("its folder can't be read ({})", errorName(fingerprint.error())));
  session.fingerprint = std::move(*fingerprint);

  auto text = fs::readFile(*folder, "session.json", {.limit = mostMetadata, .followLinks = false});
  const bool large = !text && text.error() == Error::StreamTooLong;
  if (!text && text.error() == Error::FileNotFound) return refuse("session.json is missing");
  if (!text && !large) return refuse(fmt::format("session.json can't be read ({})", errorName(text.error())));
  if (text && !utf8::isValid(*text)) text = utf8::repaired(*text);
  json::Document document;
  const auto metadata = text ? document.parse(*text) : json::Field();
  if (!metadata) return refuse("session.json is not valid JSON");
  if (isPreviousMetadata(*metadata)) {
    if (std::string why; !readPreviousMetadata(*metadata, session, why)) return refuse("session.json " + why);
    TRY(readConversation(*folder, session, opening, reason));
  } else if (auto read = readOlderForm(*folder, session, opening == PreviousOpening::recover); !read) {
    const Error error = read.error() == Error::BadBody ? Error::InvalidSessionFormat : read.error();
    return refuse(
        fmt::format("session.json can't be read in any format this tarv knows ({})", errorName(error)));
  }
  // Stands behind both branches, so that `whole` holds for older forms as well.
  if (session.permissionsDropped && opening == PreviousOpening::whole)
    return refuse("permissions can't be migrated (InvalidPermissionState)");
  putTurnFirst(session.entries);
  restoreKeptFiles(*folder, session);
  return session;
}

Result<std::string> fingerprintPrevious(const fs::Folder& session) {
  constexpr std::string_view passing[] = {"session.lock", "owner.live", "recovery.asked", "commit.lock",
                                          "history-cache.bin"};
  std::vector<std::string> names;
  // Subfolders are not entered; the files below them that count are named one by one after this
  // loop.
  for (fs::Entry& entry : TRY(fs::list(session)))
    if (entry.kind == fs::FileKind::regular && std::ranges::find(passing, entry.name) == std::end(passing))
      names.push_back(std::move(entry.name));
  for (std::string_view name :
       {"subagent/children.json", "client/system-prompt.txt", "client/mcp-tool-identities.json"})
    names.emplace_back(name);

  digest::Sha256 sum;
  std::string block(65'536, '\0');
  for (const std::string& name : names) {
    const auto file = fs::openRegularFile(session, name);
    const bool isBelow =
        name.contains('/');  // what can't be read there is left behind, with the whole folder
    // A file may also vanish between the listing and this point, which is no error. Other trouble
    // with a file directly in the folder fails the whole fingerprint.
    if (!file && (isBelow || file.error() == Error::FileNotFound)) continue;
    if (!file) return fail(file.error());
    // The zero byte ends the name, so that "ab" with "c" and "a" with "bc" differ. Its length is
    // given because a plain "\0" would make an empty view.
    sum.update(name).update(std::string_view("\0", 1));
    std::uint64_t size = 0;
    // `size` is both the offset of the next block and, once a read returns nothing, the length of
    // the file.
    while (const std::size_t read = TRY(fs::readAllAt(*file, block, size))) {
      sum.update(std::string_view(block).substr(0, read));
      size += read;
    }
    std::string length;
    // Eight bytes, lowest first: a size of 258 gives 2, 1 and six zeros. The length marks where
    // one file's bytes end and the next name begins.
    for (int shift = 0; shift < 64; shift += 8) length += static_cast<char>(size >> shift);
    sum.update(length);
  }
  return fmt::format("{:02x}", fmt::join(sum.finish(), ""));
}

}  // namespace tarv::sessions
