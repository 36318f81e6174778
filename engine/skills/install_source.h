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

// The "npx skills add ..." that a shell's command is, without what only says where its output goes; empty for
// any other command, and for one that does more than that.
std::string_view installCommand(std::string_view command);

// What git clones; empty for a path that says it is one: "./x", "~/x", "/x".
std::string cloneAddress(std::string_view place);

}  // namespace tarv::skills
