// What the model and the user hear of skills that could not be read.
#pragma once

#include "engine/skills/discovery.h"

namespace tarv::skills {

// A line with the counts, for the model; empty without diagnostics.
std::string discoveryWarningTag(std::span<const SkillDiagnostic> diagnostics);
// A sentence on up to four of them, each with what helps, for the user; empty without any.
std::string discoveryWarning(std::span<const SkillDiagnostic> diagnostics);

}  // namespace tarv::skills
