// What a task has done to files, from its tool calls.
#pragma once

#include "src/state/task.h"

namespace tarv::app {

struct FileChange {
  std::string path;
  std::vector<ToolCallDiff> edits;
  std::size_t added = 0, removed = 0;  // lines
  // Of the last call that touched it.
  bool running = false, failed = false, deleted = false;
};

// In the order in which the files were first touched.
std::vector<FileChange> collect_file_changes(const std::vector<ChatItem>& items);

}  // namespace tarv::app
