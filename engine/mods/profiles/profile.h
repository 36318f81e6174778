// An agent profile: what a user, a mod or a project has chosen for one kind of agent. A folder of that name
// holds it: `profile.json`, and `prompt.md` with what the agent is told.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/provider_ref.h"
#include "engine/config/values/permission_types.h"

namespace tarv {

enum class ProfileSource : std::uint8_t { home, mod, project, builtin };

struct Profile {
  std::string name;
  std::string description;
  ProfileSource source = ProfileSource::builtin;
  std::string mod;  // its name, for ProfileSource::mod

  std::optional<std::string> model;
  std::optional<ReasoningEffort> effort;
  std::optional<PermissionMode> permissionMode;  // only the user's own profiles may choose one
  // Patterns; without a list all are allowed, with an empty one none. See limits.h.
  std::optional<std::vector<std::string>> tools;
  std::optional<std::vector<std::string>> mcpServers;

  std::string prompt;                    // without blanks at its ends; may be empty
  bool replacesPrompt = false;           // else it follows the built-in one
  std::vector<std::string> ignoredKeys;  // of profile.json, which tarv doesn't know or may not heed
};

namespace profiles {

// Why a profile can't be used, in words for the user or the model, without a full stop.
struct Problem {
  Error code = Error::InvalidProfile;
  std::string text;
};
template <class T>
using Loaded = std::expected<T, Problem>;

Loaded<Profile> parse(std::string_view name, ProfileSource source, std::string_view json,
                      std::string_view prompt);

// The profile of that name in a folder of profiles; nothing when there is none. With a `root` its files must
// lie in there: the links of a mod or a project must not lead to the user's own.
Loaded<std::optional<Profile>> loadFolder(const std::string& folder, std::string_view name,
                                          ProfileSource source, const std::optional<std::string>& root);

// The standing instructions of an agent with this profile, made of those that it would have without.
std::string promptFor(const Profile& profile, std::string_view base);

}  // namespace profiles
}  // namespace tarv
