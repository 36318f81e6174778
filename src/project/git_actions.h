// What the user does with the open folder's repository: each runs git, beside the main thread.
#pragma once

#include "src/text/outcome.h"

namespace tarv::project {

// Each answers git's first line, or why it refused.
Outcome<std::string> switch_branch(const std::string& folder, std::string_view branch);
Outcome<std::string> checkout_new_branch(const std::string& folder, std::string_view name);
// Everything that has changed in the folder, and nothing beside it.
Outcome<std::string> commit_all(const std::string& folder, std::string_view message);

}  // namespace tarv::project
