// What the model is told to draft a pull request or an issue, with the state of the repository.
#pragma once

#include <string>
#include <string_view>

#include "engine/commands/pr_repository.h"

namespace tarv::github {

enum class Kind : std::uint8_t { pullRequest, issue };

// Error: NotGitRepository, for a pull request.
Result<std::string> draftPrompt(Kind kind, const Repository& repository, std::string_view context);

}  // namespace tarv::github
