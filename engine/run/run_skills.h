// What a run's model is told of its skills.
#pragma once

#include "engine/compaction/toolbox_menu.h"
#include "engine/skills/session_skills.h"

namespace tarv {

// Their part of the toolbox menu.
void listSkills(compaction::MenuContents& menu, const skills::SkillCatalog& skills,
                const ContextLimitTable& limits);

// The list in its place, for a run whose model may not use the toolbox.
compaction::PreparedMenu skillsWithoutToolbox(const skills::SkillCatalog& skills,
                                              const ContextLimitTable& limits,
                                              std::optional<std::uint64_t> contextWindow,
                                              std::string_view workspace);

}  // namespace tarv
