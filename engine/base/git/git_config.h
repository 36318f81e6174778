// Git's configuration, read without running git. Safe on hostile repositories: files, bytes and nesting are
// limited, and what can't be read is only noted.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/git/git.h"

namespace tarv {

enum class GitConfigLayer : std::uint8_t { system, global, repository, worktree };

struct GitConfigEntry {
  std::string section;  // lower case
  std::optional<std::string> subsection;
  std::string key;                   // lower case
  std::optional<std::string> value;  // nothing: a key without "="
  GitConfigLayer layer = GitConfigLayer::system;

  bool operator==(const GitConfigEntry&) const = default;
};

namespace gitConfig {

// One file's text, includes unread. InvalidConfig for any mistake in it.
Result<std::vector<GitConfigEntry>> parse(std::string_view text);

struct Loaded {
  std::vector<GitConfigEntry> entries;  // later ones override earlier ones
  std::vector<std::string> userFiles;   // the system's and the user's that were read
  bool complete = true;                 // nothing was unreadable or beyond the limits

  // The last entry of that name without a subsection.
  const GitConfigEntry* find(std::string_view section, std::string_view key) const;
};
// Everything that holds in the repository, included files in their places.
Loaded loadAll(const git::RepositoryLocation& repository);
// Only what the repository itself says, and all that it could say: every conditional include is followed.
Loaded loadOwn(const git::RepositoryLocation& repository);

// What decides which files git ignores.
struct WalkSettings {
  std::optional<std::string> excludesFile;
  bool excludesFromUser = false;  // else the repository names the file: links to it are not followed
  bool ignoreCase = false;
  bool sha256 = false;
  bool complete = true;  // false: a setting has a value that git would refuse
};
WalkSettings readWalkSettings(const Loaded& config, const git::RepositoryLocation& repository);

}  // namespace gitConfig

namespace git {
// "true", "yes", "on", "false", "no", "off" or a number; a key without a value is true, an empty one false.
std::optional<bool> parseConfigBool(const std::optional<std::string>& value);
}  // namespace git

}  // namespace tarv
