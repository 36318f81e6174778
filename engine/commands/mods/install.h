// What `tarv mod add` and `tarv mod update` have in common. Where a step fails, its error is a sentence for
// the user.
#pragma once

#include <expected>

#include "engine/commands/mods/context.h"
#include "engine/commands/mods/summary.h"
#include "engine/mods/change.h"
#include "engine/mods/source.h"

namespace tarv::mod_cli {

// Where the files of a mod are now.
struct Found {
  std::string folder;
  mods::SourceRecord record;
  std::optional<mods::StagedMod> fetched;  // holds the folder when it came from a repository
};
// `subject`: the mod or the source, as messages name it.
std::expected<Found, std::string> find(const Context& context, const mods::ModSource& source,
                                       std::string_view subject);

// A copy that nobody changes while the user looks at it, and all that he has to know of it.
struct Candidate {
  mods::StagedMod copy;
  Summary summary;
};
std::expected<Candidate, std::string> copy(const Context& context, const Found& found,
                                           std::optional<std::string_view> name);

// Asks the person at the terminal: "Install docs? [y/N] ".
bool canAsk();
Result<bool> confirm(const Context& context, std::string_view verb, std::string_view name);

}  // namespace tarv::mod_cli
