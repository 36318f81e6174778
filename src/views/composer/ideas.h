// What a new task begins with: a greeting, and ideas for a first prompt.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

std::string greeting(const app::TarvApp& app);

// From the changed files, the latest tasks and what the user does; then what suits every project. Never
// empty.
std::vector<project::TaskSuggestion> task_ideas(const app::TarvApp& app);

}  // namespace tarv::views
