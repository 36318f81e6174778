// Opens what belongs to a skill. Links lead only where they may.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "engine/base/files/files.h"
#include "engine/skills/front_matter.h"

namespace tarv::skills {

// Whether a real path lies in the folder, in one of the settings' or in one of those that
// TARV_SKILL_SYMLINK_AUTHORITIES names.
bool withinReadAuthority(std::string_view authority, std::span<const std::string> linkFolders,
                         std::string_view realPath);

// A folder behind links. Errors: PathOutsideReadAuthority, those of the disk.
Result<fs::Folder> openWithinAuthority(std::string_view path, std::string_view authority,
                                       std::span<const std::string> linkFolders);

struct SkillMd {
  fs::File file;
  fs::FileInfo info;
};
// The SKILL.md of an open skill folder, or of a folder in an open one. It is a file and no link (else
// InvalidSkillResource).
Result<SkillMd> openSkillMd(const fs::Folder& folder, std::string_view below = {});
// Reads as far as the front matter goes.
Result<SkillFrontmatter> readFrontmatter(const SkillMd& skill);

}  // namespace tarv::skills
