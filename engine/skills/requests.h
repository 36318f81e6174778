// Which skills a prompt asks for by name: "/pdf ...", "Use the pdf skill ..." or "$pdf" anywhere in it.
#pragma once

#include "engine/skills/discovery.h"

namespace tarv::skills {

// Each name once, as the first skill of that name writes it.
std::vector<std::string_view> requestedNames(std::string_view prompt, std::span<const SkillEntry> skills);

}  // namespace tarv::skills
