// The commands within a command line, for rules that forbid some of them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv::permissions {

struct CommandParts {
  std::vector<std::string> texts;
  bool complete = true;  // false: there are more than anybody writes by hand
};

// Each simple command, also in substitutions, quoted scripts ("sh -c") and behind programs that start others
// (sudo, xargs, "find -exec"): as it stands, and without quotes, assignments and the program's folder. Rather
// one too many than one too few; a name that only the shell can know is not found.
CommandParts commandParts(std::string_view command);

}  // namespace tarv::permissions
