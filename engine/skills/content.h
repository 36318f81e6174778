// The text of a skill as the model reads it: its SKILL.md or another file of its folder.
#pragma once

#include <optional>

#include "engine/base/cancel.h"
#include "engine/config/values/context_limits.h"
#include "engine/skills/discovery.h"

namespace tarv::skills {

struct ContentRequest {
  const SkillEntry& skill;
  std::span<const std::string> linkFolders;  // as in SkillPlaces
  const ContextLimitTable& limits;
  std::string_view resource = {};               // a file in the skill's folder; empty: SKILL.md
  std::optional<std::uint64_t> offset = {};     // goes on from there
  std::optional<std::size_t> resultBytes = {};  // that an answer may have; a longer text comes in pieces
  CancelToken cancel = {};
};
struct SkillContent {
  std::string text;
  bool complete = false;  // all of the file
  bool refused = false;   // the text says why there is none
  std::string userNote;   // what a limit has cut off; may be empty
};
// Errors: StaleSkillLocation when the skill is gone or another one has taken its place; of the file
// InvalidSkillResourcePath, InvalidSkillResource, BinarySkillResource, SkillResourceChanged, FileNotFound
// ...; Cancelled.
Result<SkillContent> loadContent(const ContentRequest& request);

}  // namespace tarv::skills
