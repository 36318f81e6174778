/*
 * Sorts the folders of the previous store into sessions, subagents and others, and lists,
 * summarizes and holds sessions on that basis. classifyPrevious goes from session.json to the
 * files in "subagent" and, if these leave it open, to the first record of events.jsonl; it can
 * fail when one of them can't be read. The callers decide what a failure means: isPreviousSession
 * and addPreviousSessions still count such a folder as a session, so that it doesn't vanish from
 * view.
 */
#include "engine/sessions/conversion/previous_folders.h"

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/line.h"
#include "engine/sessions/previous/previous_session.h"
#include "engine/sessions/title.h"

namespace tarv::sessions {
namespace {

constexpr fs::OpenOptions asFolder{.folder = true, .followLinks = false};
constexpr std::size_t mostMetadata = 65'537;

// A subagent's folder says so in a file of its own. `control.json` is one only when it names the parent.
Result<bool> hasSubagentMark(const fs::Folder& session) {
  const auto marks = TRY(fs::ifExists(fs::open(session, "subagent", asFolder)));
  if (!marks) return false;
  if (fs::exists(*marks, "owner.json")) return true;
  const auto control = TRY(fs::ifExists(fs::readFile(*marks, "control.json", {.limit = 524'288})));
  if (!control) return false;
  const auto value = json::parseObject(*control);
  // Text that doesn't parse leaves the question open. A plain "no" here could let a subagent pass
  // as a session.
  if (!value) return fail(Error::InvalidState);
  return json::stringMember(*value, "parent_id") != nullptr;
}

Result<std::string> readFirstLine(const fs::Folder& folder, std::string_view log) {
  // The newline must be within these bytes: a line of 16,383 characters still fits, while a longer
  // one gives TruncatedEventFrame, just like one that was cut off.
  constexpr std::size_t longest = 16'384;
  const fs::File file = TRY(fs::openRegularFile(folder, log));
  std::string line(longest, '\0');
  line.resize(TRY(fs::readAllAt(file, line, 0)));
  if (line.empty()) return fail(Error::InvalidSessionFormat);
  const std::size_t end = line.find('\n');
  if (end == line.npos) return fail(Error::TruncatedEventFrame);
  line.resize(end);
  return line;
}

// Older logs begin with a record that tells.
Result<bool> beginsAsSubagent(const fs::Folder& session) {
  const auto line = TRY(fs::ifExists(readFirstLine(session, "events.jsonl")));
  // Without a log nothing speaks for a subagent, so the folder counts as a session.
  if (!line) return false;
  const auto record = json::parseObject(*line);
  if (!record) return fail(Error::InvalidSessionFormat);
  const json::Value* started = record->find("payload");
  if (json::textMember(*record, "kind") != "session_started" || !started)
    return fail(Error::InvalidSessionFormat);
  return started->find("subagent_child") != nullptr;
}

// As the session will be called once it is converted: after its first prompt.
std::optional<std::string> titleFromLog(const fs::Folder& previous, const std::string& id) {
  // A failure at any step only means that there is no title; the listing goes on without it.
  const auto line = readFirstLine(previous, id + "/events.jsonl");
  const auto record = line ? json::parseObject(*line) : std::nullopt;
  const json::Value* event = record ? record->find("event") : nullptr;
  const json::Value* user = event ? event->find("user") : nullptr;
  const auto title =
      user ? displayTitle({.text = std::string(json::textMember(*user, "text"))}) : std::nullopt;
  return title ? std::optional(lineString(title->title)) : std::nullopt;
}

// What a listing can tell without opening the session. Its folder is the only witness of its last use.
IndexedSession summaryOf(const fs::Folder& previous, const std::string& id) {
  IndexedSession entry{.id = id};
  // Nanoseconds become milliseconds, so 1,500,000,000 gives 1,500. A time before 1970 becomes 0,
  // as a negative one would turn into a huge unsigned number. The times in session.json replace
  // these where they can be read.
  if (const auto info = fs::statPath(previous, id))
    entry.created = entry.updated =
        static_cast<std::uint64_t>(std::max<std::int64_t>(info->modifiedNs / 1'000'000, 0));
  const auto read = [&](std::string_view name) {
    const auto text = fs::readFile(previous, id + std::string(name), {.limit = mostMetadata});
    return text ? json::parseObject(*text).value_or(json::Value()) : json::Value();
  };
  const json::Value metadata = read("/session.json");
  const auto timeOf = [&](std::string_view key, std::uint64_t otherwise) {
    const json::Value* time = metadata.find(key);
    return time ? time->unsignedInteger().value_or(otherwise) : otherwise;
  };
  entry.created = timeOf("created_at_ms", entry.created);
  entry.updated = timeOf("updated_at_ms", entry.updated);
  entry.workspace = json::textMember(metadata, "workspace_root");
  entry.origin = json::textMember(metadata, "origin_workspace_root");
  // A title in session.json wins over one in display.json, and the log is read only when neither
  // has one.
  for (const json::Value& named : {metadata, read("/display.json")})
    if (const std::string* title = json::stringMember(named, "title"); title && !entry.title)
      entry.title = lineString(*title);
  if (!entry.title) entry.title = titleFromLog(previous, id);
  return entry;
}

}  // namespace

Result<PreviousKind> classifyPrevious(const fs::Folder& previous, const std::string& id) {
  if (!isPreviousId(id)) return PreviousKind::none;
  const auto folder = fs::open(previous, id, asFolder);
  if (!folder && (folder.error() == Error::FileNotFound || folder.error() == Error::NotDir))
    return PreviousKind::none;
  if (!folder) return fail(folder.error());
  const auto text = fs::readFile(*folder, "session.json", {.limit = mostMetadata});
  if (!text && text.error() == Error::FileNotFound) return PreviousKind::none;
  // A session.json that is too long still shows that this is a previous folder. It is taken as one
  // without members, and the signs below decide.
  if (!text && text.error() != Error::StreamTooLong) return fail(text.error());

  const json::Value metadata = text ? json::parseObject(*text).value_or(json::Value()) : json::Value();
  const json::Value* told = metadata.find("subagent_child");
  if (told && told->boolean().value_or(false)) return PreviousKind::subagent;
  // Asked before a flag of false or version 4 is believed, so a mark in the folder outweighs both.
  if (TRY(hasSubagentMark(*folder))) return PreviousKind::subagent;
  // The last version leaves it out of all others.
  const json::Value* version = metadata.find("schema_version");
  if ((told && told->kind() == json::Kind::boolean) || (version && version->integer() == 4))
    return PreviousKind::session;
  return TRY(beginsAsSubagent(*folder)) ? PreviousKind::subagent : PreviousKind::session;
}

bool isPreviousSession(const SessionStore& store, const std::string& id) {
  const auto previous = store.previousStore();
  if (!previous || !*previous) return false;
  const auto found = classifyPrevious(**previous, id);
  return !found || *found == PreviousKind::session;
}

Result<PreviousTree> holdWithSubagents(const fs::Folder& previous, const std::string& id, std::int64_t waitMs,
                                       bool& subagentsLost) {
  std::string reason;
  auto tree = holdPreviousTree(previous, id, waitMs, reason);
  // Only this error leads to holding the root alone; others go back to the caller as they are.
  subagentsLost = !tree && tree.error() == Error::InvalidSessionFormat;
  if (tree) {
    // A damaged list may name sessions of the user's own.
    const auto isOwn = [&](const std::string& session) {
      // The root is a session as well and has to be spared, or the tree would lose the very one it
      // is held for.
      return session != id && classifyPrevious(previous, session) == PreviousKind::session;
    };
    std::erase_if(tree->records.nodes, [&](const SessionTreeNode& node) { return isOwn(node.id); });
    std::erase_if(tree->sessions, [&](const HeldPrevious& session) { return isOwn(session.id); });
  }
  if (!subagentsLost) return tree;
  log::trace("convert", "event=subagents_unreadable session={} reason={}", id, reason);
  // Held with an empty list of nodes, so the session can still be used while subagentsLost tells
  // the caller what is missing.
  auto root = TRY(holdPrevious(previous, id, waitMs));
  if (!root) return fail(Error::SessionNotFound);
  PreviousTree alone{.records = {.parentId = id, .nodes = {}}};
  alone.sessions.push_back(std::move(*root));
  return alone;
}

void addPreviousSessions(const SessionStore& store, SessionIndex& index,
                         const std::vector<std::string>& lost) {
  const auto previous = store.previousStore();
  const auto entries = previous && *previous ? fs::list(**previous) : fail(Error::NotFound);
  for (const fs::Entry& entry : entries.value_or(std::vector<fs::Entry>())) {
    const bool isLost = std::ranges::find(lost, entry.name) != lost.end();
    if (entry.kind != fs::FileKind::folder || !isPreviousId(entry.name)) continue;
    // An id the index already has is left alone, unless the caller names it as lost; its entry is
    // then made anew from the folder.
    if (index.find(entry.name) && !isLost) continue;
    const auto found = classifyPrevious(**previous, entry.name);
    if (!found)
      log::trace("convert", "event=folder_unclear session={} error={}", entry.name, errorName(found.error()));
    else if (*found != PreviousKind::session)
      continue;
    // Comes after the classification, so a lost id whose folder turns out to be no session keeps
    // the entry it has.
    if (isLost) index.forget(entry.name);
    index.put(summaryOf(**previous, entry.name));
  }
}

}  // namespace tarv::sessions
