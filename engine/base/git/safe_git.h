// Git with every program switched off that a repository's configuration could have it start: filters, hooks,
// monitors, signature checks, fetches. Every git that the engine runs unasked is run so.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/git/checked_run.h"
#include "engine/base/system/env.h"

namespace tarv {

enum class GitProblem : std::uint8_t {
  gitMissing,
  gitVersionUnknown,
  gitTooOld,
  repoConfigUnavailable,
  unsupportedFilterName,  // names with "=" can't be switched off
  repositoryMismatch,     // git finds another repository than we do, or none
  hookConfigUnavailable,
  unsupportedHookName,
  timedOut,
  cancelled,
};

// What it takes to run git safely in one folder.
struct GitProbe {
  std::string program;
  std::vector<std::string> filters;  // of every configuration file that git reads there
  std::vector<std::string> hooks;
  std::optional<std::string> gitFolder;  // nothing outside a repository
};

namespace git {

std::string_view problemName(GitProblem problem);  // "repo_config_unavailable"

// At fixed places only: PATH may lead into a workspace.
std::optional<std::string> locate();

// Nothing: `git --version` said at least 2.minor. Asked once for the life of the process.
std::optional<GitProblem> checkVersion(const std::string& program, unsigned minor,
                                       const RunOptions& options = {});

// All that a git child gets to see of the engine's environment.
env::Map childEnvironment();

// Git and the options that stand before its command.
std::vector<std::string> safeArguments(const GitProbe& probe);
// A whole command line that reads: "status", "diff", "log" ... with its arguments.
std::vector<std::string> readingArguments(const GitProbe& probe, std::span<const std::string> command);

// The options' output limit does not count here.
std::expected<GitProbe, GitProblem> probeRepository(const std::string& folder,
                                                    const RunOptions& options = {});

}  // namespace git
}  // namespace tarv
