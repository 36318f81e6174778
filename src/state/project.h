// Git of the open folder.
#pragma once

#include "src/project/git_state.h"
#include "src/ui/text_input.h"

namespace tarv::app {

struct ProjectState {
  std::string folder;            // whose state this is
  std::uint64_t generation = 0;  // results of an older one are dropped
  std::vector<ProjectChange> changes;
  std::vector<std::string> branches;
  std::optional<std::string> branch;
  std::optional<std::string> branch_error, commit_status;  // below the two forms
  ui::Entity<ui::TextInput> branch_input, commit_input;
};

}  // namespace tarv::app
