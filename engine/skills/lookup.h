// Which skills the model is told of, and how it names one of them.
#pragma once

#include "engine/skills/discovery.h"

namespace tarv::skills {

// Without copies, skills of the same name and description, and without folders that no text can name: these
// become diagnostics.
SkillCatalog forModel(SkillCatalog found);

// The folders that hold the skills, in the order of the first skill of each.
std::vector<std::string_view> rootsOf(std::span<const SkillEntry> entries);
// "skill:0123456789abcdef:1/my%20skill": a number that stands for the folder above the skill, that folder's
// place in the list of roots, and the skill's own folder. It stays the same while the skill stays there.
std::string locationOf(const SkillEntry& skill, std::span<const std::string_view> roots);
// What each skill has to be opened as whose name several have; empty for the others.
std::vector<std::string> openAsNames(std::span<const SkillEntry> entries);

// Those that a name, a location or the path of a folder means.
std::vector<const SkillEntry*> findSkills(std::span<const SkillEntry> entries, std::string_view target);

// What the model reads when a name means several: their places, as far as `budget` bytes go.
std::string ambiguousText(std::span<const SkillEntry* const> found, std::string_view name,
                          std::size_t budget);

}  // namespace tarv::skills
