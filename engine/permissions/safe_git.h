// How git runs unasked: a repository's configuration and hooks can name programs that git starts, also for
// commands that only read.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tarv::permissions {

// The shell command for a git that reads ("status", "--short"), with all such programs switched off. Nothing:
// that can't be done in this folder.
std::optional<std::string> safeGitCommand(std::span<const std::string> words, const std::string& folder);

// Whether `git fetch`, which can't do without them, would start none. The programs of the user's own
// configuration are trusted, unless it lies where the model may write. False for whatever can't be followed.
bool fetchStartsOnlyGit(std::string_view folder, std::span<const std::string> writable);

// A name, a path or an address of a remote that git reaches without a helper program.
bool isPlainRemote(std::string_view remote);

}  // namespace tarv::permissions
