// What a run's model is told of its skills.
#pragma once

#include "engine/compaction/toolbox_menu.h"
#include "engine/run/run_base.h"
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

// A shell call that would have another program install skills, as a call of install_skill; any other as it
// is.
ToolCall installingSkills(const ToolCall& call);

// What the user sees of them: "$pdf  Reads the pages of PDF files" and so on.
std::string skillListing(const RunBase& run);

}  // namespace tarv
