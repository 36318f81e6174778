/*
 * Gives a subagent of an earlier run its profile back. Source, mod, mode, tools and servers are
 * copied from the stored record, while the prompt and its replacing flag come from a fresh look at
 * the one place the record names. Without a record the ordinary lookup over all sources decides,
 * and its failure goes to the caller.
 */
#include "engine/run/subagent_profile.h"

#include "engine/base/system/trace.h"
#include "engine/mods/profiles/find.h"

namespace tarv::subagentRun {
namespace {

using sessions::StartedFrom;

// The numbers agree.
StartedFrom startedFrom(ProfileSource source) {
  return static_cast<StartedFrom>(source);
}

// As the place from which it came has it now.
std::optional<Profile> readAgain(const std::string& name, const sessions::StartedWith& started,
                                 const std::optional<std::string>& userHome, const std::string& workspace) {
  // Stays a successful load of nothing when the recorded source has no branch below, or when the
  // mods folder or the mod's name is missing.
  profiles::Loaded<std::optional<Profile>> found = std::nullopt;
  const profiles::Sources sources = profiles::sourcesOf(userHome, workspace);
  if (started.from == StartedFrom::mod) {
    if (sources.modsFolder && started.mod)
      found = profiles::loadFromMod(*sources.modsFolder, *started.mod, name);
  } else if (started.from == StartedFrom::home) {
    // With the other places left blank, a profile of the same name there can't take the place of
    // the recorded one.
    found = profiles::load({.homeFolder = sources.homeFolder, .modsFolder = {}, .project = {}}, name);
  } else if (started.from == StartedFrom::project) {
    found = profiles::load({.homeFolder = {}, .modsFolder = {}, .project = sources.project}, name);
  }
  // A failed load and a profile from another source both count as not found, so the subagent goes
  // on without that prompt.
  if (!found || !*found || startedFrom((*found)->source) != started.from) return {};
  return std::move(*found);
}

}  // namespace

profiles::Loaded<Profile> restoreProfile(const std::string& name,
                                         const std::optional<sessions::StartedWith>& startedWith,
                                         const std::optional<std::string>& userHome,
                                         const std::string& workspace) {
  if (!startedWith) return profiles::load(profiles::sourcesOf(userHome, workspace), name);
  Profile profile{.name = name,
                  .source = static_cast<ProfileSource>(startedWith->from),
                  .mod = startedWith->mod.value_or(""),
                  .permissionMode = startedWith->permissionMode,
                  .tools = startedWith->tools,
                  .mcpServers = startedWith->mcpServers};
  const auto now = readAgain(name, *startedWith, userHome, workspace);
  log::trace("profile", "event=profile_restored profile={} prompt={}", name, now ? "read" : "none");
  if (now) {
    profile.prompt = now->prompt;
    profile.replacesPrompt = now->replacesPrompt;
  }
  return profile;
}

}  // namespace tarv::subagentRun
