// Puts a turn's files back, or brings them again.
#pragma once

#include <expected>

#include "src/checkpoints/checkpoints.h"

namespace tarv::checkpoints {

struct Undone {
  TurnCheckpoint turn;              // as it is now
  std::size_t kept = 0;             // files that were left alone
  std::vector<std::string> failed;  // files that could not be changed
  std::string message() const;      // empty when all went well
};

// Undoes a turn, or redoes one that is undone. Otherwise nothing has changed, and the answer says why.
// `agreed`: what the user was asked about. UndoMode::all replaces no other files: it asks again.
std::expected<Undone, UndoState> undo_or_redo(const std::string& task, TurnCheckpoint turn, UndoMode mode,
                                              const Conflict& agreed = {});

// "a.txt, b.txt"; of many the first ones.
std::string join_file_names(const std::vector<std::string>& names);

}  // namespace tarv::checkpoints
