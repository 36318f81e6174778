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

// The SKILL.md of an open skill folder, which is a file and no link (else InvalidSkillResource).
Result<fs::File> openSkillMd(const fs::Folder& folder);
// Reads as far as the front matter goes.
Result<SkillFrontmatter> readFrontmatter(const fs::File& skillMd);

}  // namespace tarv::skills
