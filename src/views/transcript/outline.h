// What of a conversation shows, and how it stands together: runs of tool calls are one row, and the work of a
// finished turn folds away behind one line.
#pragma once

#include "src/state/task.h"

namespace tarv::views {

struct Row {
  enum class Kind : std::uint8_t {
    item,      // one item
    explore,   // reads and searches
    activity,  // other tool calls
    work,      // what a finished turn did before its reply
    undo       // what it changed in files
  };
  Kind kind = Kind::item;
  std::vector<std::size_t> items;  // of the task; of `work` and `undo`: the prompt's
  std::vector<Row> work;
  std::uint64_t seconds = 0;  // how long the work took; 0: not known
  bool is_last = false;       // nothing follows in its turn, and the turn is over
};

struct Outline {
  std::size_t hidden = 0;  // earlier prompts that don't show
  std::vector<Row> rows;
};

// With the task's latest `turns` prompts.
Outline outline_of(const app::TaskState& task, std::size_t turns);

// How a row stands among others: "user", "agent", "tool" or "plan".
std::string_view role_of(const app::TaskState& task, const Row& row);
float space_between(std::string_view above, std::string_view below);

}  // namespace tarv::views
