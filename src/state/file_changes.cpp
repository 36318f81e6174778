/*
 * Folds a conversation's tool calls into one record per file, with line counts, the changed lines
 * and the state of the latest call. `collect_file_changes` picks the calls that touch files,
 * brings their paths to one form and merges the lines that `changed_lines` works out and caches.
 * `file_changes_key` goes through the same calls cheaply, so a caller can tell when to collect
 * again.
 */
#include "src/state/file_changes.h"

#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/state/updates.h"

namespace tarv::app {
namespace {

constexpr std::size_t factor = 31;

bool touches_files(const ToolCallEntry& call) {
  return !call.diffs.empty() || text::isOneOf(call.kind, {"edit", "move", "delete"});
}

// A result that isn't null holds a string, so callers dereference `string()` unchecked.
const json::Value* content_of(const ToolCallEntry& call) {
  const json::Value* content = call.raw_input.find("content");
  return content && content->string() ? content : nullptr;
}

}  // namespace

// The key is made from the old and new texts alone, so calls with the same edits share one result,
// whatever their paths. An absent old text counts as an empty one.
std::shared_ptr<const std::vector<diff::DiffLine>> changed_lines(const ToolCallEntry& call) {
  using Lines = std::vector<diff::DiffLine>;
  static std::unordered_map<std::size_t, std::shared_ptr<const Lines>> cache;  // views run on one thread
  constexpr std::size_t most = 1000;
  std::size_t key = 0;
  for (const ToolCallDiff& each : call.diffs) {
    const std::hash<std::string> hash;
    key = (key * factor + hash(each.old_text.value_or(""))) * factor + hash(each.new_text);
  }
  if (const auto found = cache.find(key); found != cache.end()) return found->second;
  Lines out;
  for (const ToolCallDiff& each : call.diffs)
    std::ranges::move(diff::edit_diff_lines(each.old_text.value_or(""), each.new_text),
                      std::back_inserter(out));
  // The whole cache goes at once when it is full. Results still held elsewhere survive through
  // their shared pointers.
  if (cache.size() >= most) cache.clear();
  return cache[key] = std::make_shared<const Lines>(std::move(out));
}

namespace {

// With the folder "/work/a", both "a.c" and "/work/a/a.c" give "a.c". The slash in the prefix
// keeps "/work/ab/x" from passing as inside; such a path stays whole.
std::string below(const std::string& folder, const std::string& path) {
  std::string whole = paths::resolve({folder, path});
  return !folder.empty() && whole.starts_with(folder + "/") ? whole.substr(folder.size() + 1) : whole;
}

}  // namespace

std::vector<FileChange> collect_file_changes(const std::vector<ChatItem>& items, const std::string& folder) {
  std::vector<FileChange> changes;
  for (const ChatItem& item : items) {
    const auto* call = std::get_if<ToolCallEntry>(&item);
    if (!call || !touches_files(*call)) continue;
    // The first diff's path stands for the whole call; without one, the call's subject does.
    const bool named = !call->diffs.empty() && !call->diffs[0].path.empty();
    std::string path = named ? call->diffs[0].path : tool_call_subject(*call);
    if (path.empty()) continue;
    path = below(folder, path);
    auto change = std::ranges::find(changes, path, &FileChange::path);
    // `insert` returns an iterator to the new element, which stays right even when the vector has
    // moved its storage.
    if (change == changes.end()) change = changes.insert(changes.end(), FileChange{.path = path});
    const auto lines = changed_lines(*call);
    const auto added = static_cast<std::size_t>(std::ranges::count(*lines, '+', &diff::DiffLine::sign));
    change->added += added;
    change->removed += lines->size() - added;
    // A file that is being written has no diff yet.
    if (const json::Value* content = content_of(*call); content && call->diffs.empty())
      change->added += diff::edit_diff_lines("", *content->string()).size();
    change->lines.insert(change->lines.end(), lines->begin(), lines->end());
    // Assigned, not accumulated: a later call that succeeds clears an earlier failure.
    change->running = call->status == "in_progress" || call->status == "pending";
    change->failed = call->status == "failed";
    change->deleted = call->kind == "delete";
  }
  return changes;
}

std::size_t file_changes_key(const std::vector<ChatItem>& items) {
  std::size_t key = items.empty() ? 0 : 1;
  for (const ChatItem& item : items) {
    const auto* call = std::get_if<ToolCallEntry>(&item);
    if (!call || !touches_files(*call)) continue;
    const json::Value* content = content_of(*call);
    // The content's size changes the key as a file is being written, without hashing its text each
    // time.
    for (const std::size_t part : {std::hash<std::string>()(call->status), call->diffs.size(),
                                   content ? content->string()->size() : 0})
      key = key * factor + part;
  }
  return key;
}

}  // namespace tarv::app
