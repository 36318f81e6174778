// Gets the files of a repository that the user named: its newest ones alone, and nothing of it runs.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/cancel.h"

namespace tarv::git {

struct CloneSource {
  std::string address;
  std::optional<std::string> ref = {};  // a branch, a tag or a commit
  std::int64_t limitMs = 60'000;
};

struct CloneFailure {
  enum class Kind : std::uint8_t {
    timedOut,
    cancelled,
    signalled,
    outputTooLarge,
    notStarted,
    failed,  // `message`: the first line of what git says
    invalidCommit,
  };
  Kind kind = Kind::failed;
  std::string message = {};
};

// Into an empty folder, without git's own files; the commit. The user's own sign-ins count, but nobody is
// asked for a password.
std::expected<std::string, CloneFailure> clone(const std::string& folder, const CloneSource& source,
                                               const CancelToken& cancel = {});

// "git timed out while fetching 'docs'."
std::string describe(const CloneFailure& failure, std::string_view subject);

}  // namespace tarv::git
