// How a one-shot run tells scripts of a tool call: what it was about, what it gave, why it failed. Secrets
// are masked and long texts cut.
#pragma once

#include <span>

#include "engine/commands/ask_result.h"
#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_output.h"

namespace tarv::ask {

// The file, command or search that a call is about, in at most 120 bytes; may be empty.
std::string callTarget(std::span<const ToolDef> tools, const ToolCall& call, std::string_view workspace);

// The arguments as compact JSON, each string cut after 4096 bytes; nothing when they are no object.
std::optional<std::string> argumentsPreview(const ToolCall& call);

// The call's entry in the result, but for its times.
AskToolCall recordCall(const ToolCall& call, const ToolOutput& output, ToolOutcome outcome);

// The lines of --stream-events.
std::string writeToolStart(const ToolCall& call, std::string_view target, std::int64_t startedAtMs);
std::string writeToolEnd(const ToolCall& call, ToolOutcome outcome, std::string_view reason,
                         std::int64_t startedAtMs, std::int64_t endedAtMs);

}  // namespace tarv::ask
