/*
 * Maps the names that the model calls to MCP servers and tools, in memory and as one JSON object
 * in the session. remember() stores the whole new record before it changes the list in memory, and
 * load() rebuilds that list from such a record. The mutex is held during the write too, so records
 * are written in the order of the changes.
 */
#include "engine/acp/tool_identities.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/session.h"

namespace tarv {
namespace {

constexpr std::size_t mostNames = 1024;
constexpr std::size_t longestRecord = 262'144;

std::string recordOf(const std::vector<std::pair<std::string, ToolIdentity>>& entries) {
  std::string record;
  json::JsonWriter out(record);
  out.beginObject();
  for (const auto& [name, identity] : entries) {
    out.key(name).beginObject().member("server", identity.server).member("tool", identity.tool);
    out.memberOrNull("title", identity.title).endObject();
  }
  out.endObject();
  return record;
}

}  // namespace

std::optional<ToolIdentity> ToolIdentities::find(std::string_view name) const {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(entries_, name, &Entry::first);
  return found == entries_.end() ? std::nullopt : std::optional(found->second);
}

void ToolIdentities::remember(sessions::Session& session, std::string_view name, ToolIdentity identity) {
  const std::lock_guard lock(mutex_);
  // The change is made on a copy. If the record can't be kept, entries_ stays as it was, and the
  // same identity is tried again next time instead of passing for known.
  std::vector<Entry> entries = entries_;
  auto known = std::ranges::find(entries, name, &Entry::first);
  if (known != entries.end() && known->second == identity) return;
  // A known name can change its identity even when the list is full; a new name beyond 1024 is
  // dropped without a trace.
  if (known != entries.end())
    known->second = std::move(identity);
  else if (entries.size() < mostNames)
    entries.emplace_back(name, std::move(identity));
  else
    return;
  const std::string record = recordOf(entries);
  const auto kept =
      record.size() > longestRecord ? fail(Error::ToolIdentityRecordFull) : session.setToolIdentities(record);
  if (kept)
    entries_ = std::move(entries);
  else
    log::trace("acp", "event=tool_identity_not_kept tool={} error={}", name, errorName(kept.error()));
}

void ToolIdentities::load(std::string_view record) {
  const std::lock_guard lock(mutex_);
  // Cleared before parsing, so an unreadable record leaves an empty list, not the old one.
  entries_.clear();
  const auto names = json::parseObject(record);
  if (!names) return;
  for (const json::Member& member : *names->object()) {
    const std::string* server = json::stringMember(member.value, "server");
    const std::string* tool = json::stringMember(member.value, "tool");
    const std::string* title = json::stringMember(member.value, "title");
    // An entry without server or tool is skipped and the rest still load; a missing title is fine.
    if (!server || !tool || entries_.size() == mostNames) continue;
    entries_.emplace_back(member.key,
                          ToolIdentity{*server, *tool, title ? std::optional(*title) : std::nullopt});
  }
}

}  // namespace tarv
