/*
 * Rebuilds the list of sessions by replaying a journal of lines, and writes such lines. Text goes
 * through add, which cuts it into lines; apply checks the CRC of each, reads its "op" and hands
 * the change to put or remove, or raises an opened time itself. entries_ holds the sessions and
 * positions_ maps an id to its place there; entries are never erased, so those places stay right.
 * A deleted session stays as a marked entry, which is what stops a later line from reviving it.
 */
#include "engine/sessions/index.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/sessions/line.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {
namespace {

// Which rules `updated` and `turns` were counted by. A line that names others says nothing about the log's
// state.
constexpr std::string_view updatedKey = "message";
// Both keys are written into put lines and compared by readPut. When the way of counting changes,
// the word must change with it, or old counts pass as current.
constexpr std::string_view turnsKey = "ended";

// A text, or nothing when the member is missing or no text.
std::optional<std::string> textIfAny(const RawFields& fields, std::string_view key) {
  auto text = fields.optText(key);
  return text ? std::move(*text) : std::nullopt;
}

// Fails on the first required member that is absent or wrong, so that the whole line is skipped
// and nothing of it reaches the index. Optional texts of a wrong type count as absent.
Result<IndexedSession> readPut(const RawFields& fields, std::string id) {
  IndexedSession entry{.id = std::move(id)};
  entry.child = TRY(fields.requiredName<bool>("role", roleNames));
  entry.host = TRY(fields.requiredName<SessionHost>("host", hostNames));
  auto workspace = textIfAny(fields, "workspace");
  if (!workspace) return fail(Error::BadBody);
  entry.workspace = std::move(*workspace);
  entry.origin = textIfAny(fields, "origin");
  entry.title = fields.optRaw("title");
  entry.language = fields.optRaw("language");
  entry.parent = textIfAny(fields, "parent");
  entry.created = TRY(fields.requiredU64("created"));
  entry.updated = TRY(fields.requiredU64("updated"));
  entry.turns = TRY(fields.requiredU64("turns"));
  std::vector<std::uint64_t> opened = TRY(fields.u64Array("opened"));
  // One time for each kind of host, in the order of hostNames; a list of another length can't be
  // matched to them.
  if (opened.size() != entry.opened.size()) return fail(Error::BadBody);
  std::ranges::copy(opened, entry.opened.begin());

  std::optional<std::uint64_t> log = TRY(fields.optU64("log"));
  std::optional<std::uint64_t> logMtime = TRY(fields.optU64("log_mtime"));
  // Size and modification time are only of use together, so one without the other makes the line
  // bad.
  if (log.has_value() != logMtime.has_value()) return fail(Error::BadBody);
  // Otherwise log and logMtime stay 0, not known, though the rest of the entry is still taken.
  if (log && entry.origin && textIfAny(fields, "updated_key") == updatedKey &&
      textIfAny(fields, "turns_key") == turnsKey) {
    entry.log = *log;
    entry.logMtime = *logMtime;
  }
  return entry;
}

}  // namespace

bool isSessionId(std::string_view id) {
  // isName comes first, so that id[0] is only looked at in a name that has passed it.
  return text::isName(id, 255, "_-.") && id[0] != '.' && id != "index.jsonl" && id != "index.lock";
}

Result<> writeIndexLine(std::string& out, const IndexedSession& entry) {
  // The buffer may already hold other lines, as when the whole index is rewritten; the checksum
  // must begin at this one.
  std::size_t start = out.size();
  auto to = std::back_inserter(out);
  if (entry.deleted) {
    fmt::format_to(to, R"({{"op":"del","id":{},"ts":{})", lineString(entry.id), entry.updated);
  } else {
    fmt::format_to(to, R"({{"op":"put","id":{},"role":"{}","host":"{}","workspace":{})", lineString(entry.id),
                   roleNames[entry.child], hostNames[static_cast<std::size_t>(entry.host)],
                   lineString(entry.workspace));
    if (entry.origin) fmt::format_to(to, R"(,"origin":{})", lineString(*entry.origin));
    // Title and language are raw JSON already, so they go in as they are; quoting them again would
    // change their value.
    if (entry.title) fmt::format_to(to, R"(,"title":{})", *entry.title);
    if (entry.language) fmt::format_to(to, R"(,"language":{})", *entry.language);
    if (entry.parent) fmt::format_to(to, R"(,"parent":{})", lineString(*entry.parent));
    fmt::format_to(to, R"(,"created":{},"updated":{},"turns":{},"opened":[{}],"log":{},"log_mtime":{})",
                   entry.created, entry.updated, entry.turns, fmt::join(entry.opened, ","), entry.log,
                   entry.logMtime);
    fmt::format_to(to, R"(,"updated_key":"{}","turns_key":"{}")", updatedKey, turnsKey);
  }
  // No format above writes the closing brace: the object is still open when appendLineCrc gets it.
  if (!appendLineCrc(out, start)) return fail(Error::Io);
  return {};
}

SessionIndex SessionIndex::read(std::string_view text) {
  SessionIndex index;
  index.add(text);
  return index;
}

std::size_t SessionIndex::add(std::string_view text) {
  std::size_t length = 0;
  // length is where the next line begins, and the piece given to apply includes its line feed. For
  // "ab\ncd" the answer is 3, and the caller must pass "cd" again with what follows it.
  for (std::size_t feed; (feed = text.find('\n', length)) != std::string_view::npos; length = feed + 1) {
    const bool good = apply(text.substr(length, feed + 1 - length)).has_value();
    ++(good ? applied : skipped);
  }
  return length;
}

void SessionIndex::expect(std::size_t bytes) {
  // A guess that only saves reallocations: 1,048,576 bytes reserve room for 2621 sessions, and
  // more still fit.
  constexpr std::size_t usualLine = 400;
  entries_.reserve(bytes / usualLine);
  positions_.reserve(bytes / usualLine);
}

// The pointer goes into entries_ and is good only until the next push_back.
IndexedSession* SessionIndex::known(const std::string& id) {
  auto position = positions_.find(id);
  return position == positions_.end() ? nullptr : &entries_[position->second];
}

// Deleted sessions are found too, so a caller that wants live ones has to look at the flag.
const IndexedSession* SessionIndex::find(std::string_view id) const {
  auto position = positions_.find(std::string(id));
  return position == positions_.end() ? nullptr : &entries_[position->second];
}

void SessionIndex::put(IndexedSession entry) {
  IndexedSession* before = known(entry.id);
  if (!before) {
    // The place is taken before the push, while size() is still the new entry's index and its id
    // has not been moved away.
    positions_.emplace(entry.id, entries_.size());
    entries_.push_back(std::move(entry));
  } else if (!before->deleted) {
    // Opened times only go up: with 500 known and 300 in the new entry, 500 stays. The other
    // members are replaced. For a deleted session neither happens and the entry is dropped.
    for (std::size_t host = 0; host < entry.opened.size(); ++host)
      entry.opened[host] = std::max(entry.opened[host], before->opened[host]);
    *before = std::move(entry);
  }
}

void SessionIndex::remove(const std::string& id) {
  if (IndexedSession* entry = known(id)) entry->deleted = true;
}

void SessionIndex::forget(std::string_view id) {
  // The entry keeps its place but loses all except its id, the deleted mark included, so put takes
  // the branch that replaces it.
  if (IndexedSession* entry = known(std::string(id))) *entry = {.id = std::string(id)};
}

Result<> SessionIndex::apply(std::string_view line) {
  auto body = verifyLineCrc(line);
  if (!body || !body->starts_with('{')) return fail(Error::BadLine);
  RawFields fields;
  TRY(fields.splitMembers(body->substr(1)));
  auto op = textIfAny(fields, "op");
  auto id = textIfAny(fields, "id");
  if (!op || !id || !isSessionId(*id)) return fail(Error::BadBody);

  if (*op == "put") {
    put(TRY(readPut(fields, std::move(*id))));
    return {};
  }
  std::uint64_t time = 0;
  if (*op == "opened") {
    auto host = TRY(fields.requiredName<std::size_t>("host", hostNames));
    time = TRY(fields.requiredU64("ts"));
    // An unknown session is passed over, yet the line counts as applied, since it was well formed.
    if (IndexedSession* entry = known(*id)) entry->opened[host] = std::max(entry->opened[host], time);
    return {};
  }
  if (*op != "del") return fail(Error::BadBody);
  time = TRY(fields.requiredU64("ts"));
  // A deletion of a session not seen before still leaves an entry, so that a put line further on
  // can't create it. A known one keeps its own times.
  if (!known(*id)) put({.id = *id, .created = time, .updated = time});
  remove(*id);
  return {};
}

}  // namespace tarv::sessions
