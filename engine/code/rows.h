// The rows that this folder hands to the tool table.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"

namespace tarv::code_tools {

ParsedCall parseUpdatePlan(ToolContext& context, std::string_view arguments);

inline constexpr ToolDef updatePlanRow{
    .text = &toolTexts::updatePlan,
    .subjectLabel = "plan",
    .present = "Planning",
    .past = "Planned",
    .parse = parseUpdatePlan,
};

// All of them, in the order of the tool table.
inline constexpr ToolDef rows[] = {updatePlanRow};

}  // namespace tarv::code_tools
