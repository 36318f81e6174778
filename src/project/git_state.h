// What has changed in the open folder, and its branches.
#pragma once

#include "src/project/suggestions.h"

namespace tarv {

struct ProjectChange {
  std::string path;    // below the open folder
  std::string status;  // git's letters: "M", "A", "D", "??" for a new file ...
  std::string patch;   // the first changed lines: "@@ ...", "-old", "+new"
  std::uint64_t added = 0, removed = 0;
};

namespace project {

struct ProjectGitState {
  std::vector<ProjectChange> files;  // at most 120
  std::vector<std::string> branches;
  std::vector<TaskSuggestion> suggestions;
  std::optional<std::string> current_branch;  // "HEAD" when it is on none
};

// Never fails: what can't be read is empty. Runs git a few times.
ProjectGitState project_git_state(const std::string& folder);

}  // namespace project
}  // namespace tarv
