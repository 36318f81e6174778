// What one turn of a task changed in the project's files, and how far the user has undone it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace tarv::checkpoints {

struct FileState {
  std::string mode;    // as git writes it: "100644", "100755" for a program, "120000" for a link
  std::string object;  // of the store: the content, or where the link leads
  bool operator==(const FileState&) const = default;
  bool is_link() const { return mode == "120000"; }
  bool is_program() const { return mode.starts_with("1007"); }
  // Only its owner may read it: "100600" or "100700", which git doesn't tell.
  bool is_private() const { return !is_link() && mode.ends_with("00"); }
  void set_private() {
    if (!is_link()) mode.replace(mode.size() - 2, 2, "00");
  }
};

struct CheckpointFile {
  std::string path;                        // below the turn's root
  std::optional<FileState> before, after;  // absent: there was no such file
};

// Why a turn can't be undone.
enum class SkipReason : std::uint8_t { no_git, home, too_large, slow, failed };

struct TurnCheckpoint {
  std::string id;         // names the turn in its store
  std::uint64_t ord = 0;  // when it began, in milliseconds since 1970: never used again
  std::string prompt;     // how it begins, without white space
  std::string root, store;
  std::vector<CheckpointFile> changes;
  std::vector<std::string> shared;  // changed files that the agent's own edits don't explain
  std::uint64_t skipped = 0;        // changed files that are too large to keep
  bool left_out = false;            // the agent also edited what is ignored or another repository's
  std::optional<SkipReason> why;
  // What Undo has put back: `after` is what stood there, with everything that the user had added.
  std::optional<std::vector<CheckpointFile>> undone;
  std::vector<std::string> told;  // the undone files that the agent knows of

  bool has_news() const { return !changes.empty() || skipped > 0 || left_out || why; }
};

using Turns = std::map<std::uint64_t, TurnCheckpoint>;  // of one task, by `ord`

// What to do with files that changed since, or that others than the agent may have changed.
enum class UndoMode : std::uint8_t { check, other_files, all };  // ask, leave them alone, replace them too

struct Conflict {
  std::vector<std::string> changed_since, shared;
};
struct Working {};
using UndoState = std::variant<Working, Conflict, std::string>;  // the last one is a message

}  // namespace tarv::checkpoints
