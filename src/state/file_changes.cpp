#include "src/state/file_changes.h"

#include "engine/base/text/diff.h"
#include "engine/base/text/text.h"
#include "src/state/updates.h"

namespace tarv::app {
namespace {

void count_lines(FileChange& change, const ToolCallEntry& call) {
  for (const ToolCallDiff& diff : call.diffs) {
    const auto lines = text::countLineChanges(diff.old_text.value_or(""), diff.new_text);
    change.added += lines.added;
    change.removed += lines.removed;
  }
  // A file that is being written has no diff yet.
  if (call.diffs.empty())
    change.added += text::countLineChanges("", json::textMember(call.raw_input, "content")).added;
}

}  // namespace

std::vector<FileChange> collect_file_changes(const std::vector<ChatItem>& items) {
  std::vector<FileChange> changes;
  for (const ChatItem& item : items) {
    const auto* call = std::get_if<ToolCallEntry>(&item);
    if (!call || (call->diffs.empty() && !text::isOneOf(call->kind, {"edit", "move", "delete"}))) continue;
    const bool named = !call->diffs.empty() && !call->diffs[0].path.empty();
    const std::string path = named ? call->diffs[0].path : tool_call_subject(*call);
    if (path.empty()) continue;
    auto change = std::ranges::find(changes, path, &FileChange::path);
    if (change == changes.end()) change = changes.insert(changes.end(), FileChange{.path = path});
    count_lines(*change, *call);
    change->edits.insert(change->edits.end(), call->diffs.begin(), call->diffs.end());
    change->running = call->status == "in_progress" || call->status == "pending";
    change->failed = call->status == "failed";
    change->deleted = call->kind == "delete";
  }
  return changes;
}

}  // namespace tarv::app
