// hooks.jsonl in the engine's log folder: a line for each event that hooks heard of.
#pragma once

#include "engine/hooks/input.h"
#include "engine/hooks/outcome.h"

namespace tarv::hooks {

std::string logPath(std::string_view userHome);

// A line that can't be written is left out.
void writeLog(std::string_view userHome, const EventInput& input, const Outcome& outcome);

}  // namespace tarv::hooks
