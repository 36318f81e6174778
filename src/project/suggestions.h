// Tasks that suit the kind of project in a folder, for an empty chat.
#pragma once

#include "native/std.h"

namespace tarv::project {

class Git;

struct TaskSuggestion {
  std::string title;
  std::string prompt;
  bool operator==(const TaskSuggestion&) const = default;
};

// Six at most. `git` is null outside a repository.
std::vector<TaskSuggestion> project_suggestions(const std::string& folder, const Git* git);

}  // namespace tarv::project
