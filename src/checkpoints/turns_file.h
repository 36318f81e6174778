// The list of a task's turns on the disk, for the next time that the task opens.
#pragma once

#include <functional>

#include "engine/base/error.h"
#include "src/checkpoints/checkpoints.h"

namespace tarv::checkpoints {

// Empty without a list. A list that can't be read is an error: nobody may take it for an empty one.
Result<Turns> load_turns(const std::string& task);

// Changes the list; one that can't be read stays as it is.
Result<> change_turns(const std::string& task, const std::function<void(Turns& turns)>& change);
Result<> add_turn(const std::string& task, const TurnCheckpoint& turn);

// The list, and what its turns keep.
void forget_task(const std::string& task);

}  // namespace tarv::checkpoints
