/*
 * Looks up the checkpoint of one turn; an unknown task and an unknown turn both give null.
 */
#include "src/state/turns.h"

namespace tarv::app {

const checkpoints::TurnCheckpoint* TurnTables::find(const std::string& task, std::uint64_t turn) const {
  const auto turns = checkpoints.find(task);
  if (turns == checkpoints.end()) return nullptr;
  const auto found = turns->second.find(turn);
  return found == turns->second.end() ? nullptr : &found->second;
}

}  // namespace tarv::app
