// install_skill: puts a skill among the user's own, from a folder or a git repository.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"

namespace tarv::skills {

ParsedCall parseInstall(ToolContext& context, std::string_view arguments);

inline constexpr ToolDef installRow{
    .text = &toolTexts::installSkill,
    .subjectLabel = "skill",
    .present = "Installing skill",
    .past = "Installed skill",
    .kind = ToolKind::skillInstall,
    .activity = ToolActivity::writeFile,
    .summaryField = SummaryField::source,
    .needsReview = true,
    .parse = parseInstall,
};

}  // namespace tarv::skills
