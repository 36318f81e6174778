// Reads where a skill is to come from, as people write it: a folder, a repository, a page of the skills site,
// "owner/repo@skill", or a whole "npx skills add" command.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::skills {

struct InstallSource {
  std::string place;                // a folder, an address or "owner/repo"
  std::vector<std::string> skills;  // the names of those that are wanted; empty: all
  bool onlyList = false;
};
// `skill`: a name given beside the text; may be empty. The error is a sentence for the model.
std::expected<InstallSource, std::string> readSource(std::string_view text, std::string_view skill = {});

// Whether a shell's command is an "npx skills add ..." alone, and one that readSource() understands.
bool isInstallCommand(std::string_view command);

// What git clones; empty for a path that says it is one: "./x", "~/x", "/x".
std::string cloneAddress(std::string_view place);

}  // namespace tarv::skills
