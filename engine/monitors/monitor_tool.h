// The monitor tool's row in the tool table.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"

namespace tarv {

namespace monitors {

// Reads the whole request up front, so the returned call no longer needs the argument text.
ParsedCall parseCall(ToolContext& context, std::string_view arguments);
std::optional<ActivityLabels> describeCall(const json::Value& arguments);

// Being inline constexpr, the row is one object in the whole program; its two functions are
// declared first because it takes their addresses.
inline constexpr ToolDef toolRow{
    .text = &toolTexts::monitor,
    .subjectLabel = "monitor request",
    .present = "Monitoring",
    .past = "Monitored",
    .kind = ToolKind::command,
    .activity = ToolActivity::command,
    .summaryField = SummaryField::action,
    .needsReview = true,
    .commandAction = "start",
    .parse = parseCall,
    .describe = describeCall,
};

}  // namespace monitors
}  // namespace tarv
