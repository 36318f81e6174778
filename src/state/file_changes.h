// What a task has done to files, from its tool calls.
#pragma once

#include "src/state/task.h"
#include "src/text/edit_diff.h"

namespace tarv::app {

// The lines that a call took away and put in. Worked out once: views ask with every frame.
std::shared_ptr<const std::vector<diff::DiffLine>> changed_lines(const ToolCallEntry& call);

struct FileChange {
  std::string path;
  std::vector<diff::DiffLine> lines;
  std::size_t added = 0, removed = 0;
  // Of the last call that touched it.
  bool running = false, failed = false, deleted = false;
};

// In the order in which the files were first touched.
// Paths within `folder` are told from there: calls name them one way or the other.
std::vector<FileChange> collect_file_changes(const std::vector<ChatItem>& items, const std::string& folder);
// Another one whenever collect_file_changes would answer something else.
std::size_t file_changes_key(const std::vector<ChatItem>& items);

}  // namespace tarv::app
