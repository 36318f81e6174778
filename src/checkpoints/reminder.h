// What the agent has to know of turns that the user has undone or redone.
#pragma once

#include "src/checkpoints/checkpoints.h"

namespace tarv::checkpoints {

// By turn id: the files that are undone now.
using ToldFiles = std::map<std::string, std::vector<std::string>>;

struct Reminder {
  std::string text;  // empty when the agent knows everything
  ToldFiles told;    // by the text
};
// `folder`: the task's, which paths are shown below.
Reminder undo_reminder(const Turns& turns, const std::string& folder);

// The agent has read it.
void note_told(Turns& turns, const ToldFiles& told);

}  // namespace tarv::checkpoints
