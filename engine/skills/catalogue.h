// The list of skills for a model that has no toolbox: each with its place on the disk, where it can be read.
#pragma once

#include "engine/config/values/context_limits.h"
#include "engine/skills/discovery.h"

namespace tarv::skills {

struct CatalogPrompt {
  std::string text;   // for the model; empty without skills
  std::string notes;  // for the user: what did not fit, a line each
};
// Long descriptions are cut evenly, then skills are left out from the end, until skill_catalog_bytes hold: by
// default 2% of the model's context.
CatalogPrompt buildCatalogPrompt(std::span<const SkillEntry> skills, const ContextLimitTable& limits,
                                 std::optional<std::uint64_t> contextWindow, std::string_view workspace);

// The description within skill_description_bytes, if somebody has set that; tells whether it was cut.
std::string limitedDescription(const std::string& description, const ContextLimitTable& limits, bool& cut);
// What the user hears of it, for `count` of them.
std::string descriptionCutNote(std::size_t count, const ContextLimitTable& limits);

}  // namespace tarv::skills
