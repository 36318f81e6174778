// Whether git can be run in a folder without starting a program that the repository names: its configuration
// and its hooks can name several, also for commands that only read.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace tarv::permissions {

enum class GitUse : std::uint8_t {
  read,         // status, diff, log, in the environment of shell::keepGitToItself
  readAsSetUp,  // the same, just as the user has set git up
  fetch,        // also talks to the repository's remotes
};

// The programs of the user's own configuration are trusted, unless it lies where the model may write. Answers
// false for whatever can't be read or followed.
bool gitStartsOnlyItself(std::string_view folder, GitUse use, std::span<const std::string> writable);

// A name, a path or an address of a remote that git reaches without a helper program.
bool isPlainRemote(std::string_view remote);

}  // namespace tarv::permissions
