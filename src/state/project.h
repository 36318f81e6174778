// Git of the open folder.
#pragma once

#include "src/project/git_state.h"
#include "src/ui/text_input.h"

namespace tarv::app {

struct ProjectState {
  // Nothing is known yet of another folder.
  void forget(const std::string& next) {
    folder = next;
    changes.clear();
    branches.clear();
    suggestions.clear();
    branch = branch_error = commit_status = std::nullopt;
    page.clear();
  }

  std::string folder;            // whose state this is
  std::uint64_t generation = 0;  // results of an older one are dropped
  std::vector<ProjectChange> changes;
  std::vector<std::string> branches;
  std::vector<project::TaskSuggestion> suggestions;  // for an empty chat
  std::optional<std::string> branch;
  std::string page;  // of the site that lies in the folder, as an address; empty when there is none
  std::optional<std::string> branch_error, commit_status;  // below the two forms
  ui::Entity<ui::TextInput> branch_input, commit_input;
};

}  // namespace tarv::app
