// One git command, run to its end or to the reason why it has none.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/system/env.h"

namespace tarv::git {

struct RunOptions {
  std::optional<std::int64_t> deadlineMs;  // on clock::monotonicMs()
  std::size_t maxOutput = 64u << 20;
  CancelToken cancel;
};

struct RunOutcome {
  std::string output;
  std::string errorOutput;
};

struct RunFailure {
  enum class Kind : std::uint8_t {
    startFailed,
    timedOut,
    cancelled,
    outputTooLarge,  // also of what it writes to standard error, beyond 1 MiB
    exitStatus,
    abnormalExit,
  };
  Kind kind = Kind::startFailed;
  std::string errorOutput;  // of the last two
};

// `arguments` and `environment` as safe_git.h makes them: they are not looked at here.
std::expected<RunOutcome, RunFailure> runChecked(std::vector<std::string> arguments, std::string folder,
                                                 env::Map environment, const RunOptions& options = {},
                                                 std::string input = {});

// A path within a repository that may stand in git's input: no way out of it and none into ".git".
bool isSafePath(std::string_view path);
bool isObjectId(std::string_view text);

}  // namespace tarv::git
