/*
 * Turns a finished tool call into a FileChange: the tool's name gives the action, its JSON
 * arguments the path. Calls of other tools, unreadable arguments, and a read or change without a
 * path leave the list as it is.
 */
#include "engine/agent/turn/file_touches.h"

#include "engine/base/json/json.h"

namespace tarv::turn {
namespace {

std::optional<FileAction> actionOf(std::string_view tool) {
  if (tool == "read_file") return FileAction::read;
  if (tool == "write_file") return FileAction::write;
  if (tool == "edit_file") return FileAction::edit;
  if (tool == "grep_files" || tool == "glob_files") return FileAction::search;
  return std::nullopt;
}

std::string subjectOf(const json::Value& arguments, FileAction action) {
  for (const std::string_view name : {"path", "directory", "query"}) {
    const std::string* text = json::stringMember(arguments, name);
    if (text && !text->empty()) return *text;
    // Reads and changes look at path alone. A search goes on to directory and query, so
    // {"query":"foo"} gives foo, and {} gives the dot at the end.
    if (action != FileAction::search) return {};
  }
  return ".";
}

}  // namespace

void recordFileTouch(std::vector<FileChange>& files, const ToolCall& call, bool failed, bool wholeFileSeen) {
  const auto action = actionOf(call.name);
  const auto arguments = action ? json::parseObject(call.arguments) : std::nullopt;
  if (!arguments) return;
  std::string path = subjectOf(*arguments, *action);
  if (path.empty()) return;
  const bool changes = *action == FileAction::write || *action == FileAction::edit;
  if (changes && !failed) {
    // Runs before the new entry is added, so it meets earlier ones alone. Paths are compared as
    // text: a and ./a count as two files.
    for (FileChange& earlier : files)
      earlier.stale |= earlier.action == FileAction::read && earlier.path == path;
  }
  files.push_back({.path = std::move(path),
                   .callId = call.id,
                   .toolName = call.name,
                   .action = *action,
                   .failed = failed,
                   .wholeFileSeen = *action == FileAction::read && !failed && wholeFileSeen});
}

}  // namespace tarv::turn
