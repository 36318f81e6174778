/*
 * Finds out whether git can be used on a folder, and builds the arguments and environment that
 * switch off the filters and hooks it knows of. probeRepository() looks for an earlier answer
 * under the same configuration; else a Prober reads the repository's own config without git,
 * checks git's version, and lets git confirm the folder and list further names. The resulting
 * GitProbe carries the names that safeArguments() and readingArguments() turn into settings. So a
 * probe has to come before other commands, and belongs to the folder it was made for.
 */
#include "engine/base/git/safe_git.h"

#include <mutex>

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/git_config.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "native/threads.h"

namespace tarv::git {
namespace {

// Indexed by GitProblem's values, so the order must follow the enum.
constexpr std::string_view problemNames[] = {"git_missing",
                                             "git_version_unknown",
                                             "git_too_old",
                                             "repo_config_unavailable",
                                             "unsupported_filter_name",
                                             "repository_mismatch",
                                             "hook_config_unavailable",
                                             "unsupported_hook_name",
                                             "timed_out",
                                             "cancelled"};
// Each of them can name a program. The same list finds the filters and switches them off, so both
// stay in step.
constexpr std::string_view filterKeys[] = {"clean", "smudge", "process"};
constexpr unsigned oldestMinor = 25;

// Reads "git version 2.39.5".
std::optional<GitProblem> judgeVersion(std::string_view output, unsigned minor) {
  constexpr std::string_view start = "git version ";
  if (!output.starts_with(start)) return GitProblem::gitVersionUnknown;
  output.remove_prefix(start.size());
  // Takes the part up to `end` and reads its leading digits: "2.39.5" gives 2, then 39. Other text
  // behind the digits, such as a line feed, doesn't matter.
  const auto numberBefore = [&](char end) {
    std::string_view part = text::next(output, end);
    return text::parseNumber<unsigned>(part.substr(0, part.find_first_not_of("0123456789")));
  };
  const auto major = numberBefore('.'), foundMinor = numberBefore('.');
  if (!major || !foundMinor) return GitProblem::gitVersionUnknown;
  // The minor number counts only for major version 2; 3.0 passes.
  if (*major < 2 || (*major == 2 && *foundMinor < minor)) return GitProblem::gitTooOld;
  return std::nullopt;
}

void addOnce(std::vector<std::string>& names, std::string_view name) {
  if (std::ranges::find(names, name) == names.end()) names.emplace_back(name);
}

// Good for one run, since the probe is moved out at the end. It keeps references to the caller's
// folder and options.
class Prober {
 public:
  Prober(const std::string& folder, const RunOptions& options) : folder_(folder), options_(options) {}

  std::expected<GitProbe, GitProblem> run() {
    using enum GitProblem;
    if (!paths::isAbsolute(folder_)) return std::unexpected(repoConfigUnavailable);
    const auto repository = discoverRepository(folder_);
    if (!repository) return std::unexpected(repoConfigUnavailable);
    // No repository is no problem yet: `gitFolder` stays unset, and compareFolders() sees whether
    // git finds none either.
    if (*repository) {
      // The repository's filters must be known before git first runs in the folder, because
      // safeArguments() can only switch off names it is given. An incomplete reading could hide
      // one, so it ends the probe.
      const auto config = gitConfig::loadOwn(**repository);
      if (!config.complete) return std::unexpected(repoConfigUnavailable);
      for (const GitConfigEntry& entry : config.entries) {
        if (entry.section == "filter" && entry.subsection && text::isOneOf(entry.key, filterKeys))
          addOnce(probe_.filters, *entry.subsection);
      }
      probe_.gitFolder = (*repository)->gitFolder;
    }
    // Git splits a "-c" setting at its first "=". For a filter "a=b", the setting
    // "filter.a=b.clean=" would set "filter.a" and leave the real filter on.
    const auto hasEquals = [](const std::string& name) { return name.contains('='); };
    if (std::ranges::any_of(probe_.filters, hasEquals)) return std::unexpected(unsupportedFilterName);

    auto program = locate();
    if (!program) return std::unexpected(gitMissing);
    if (const auto problem = checkVersion(*program, oldestMinor, options_)) return std::unexpected(*problem);
    probe_.program = std::move(*program);
    // Until the join both sides read `probe_`, so nothing may change it, and the listing's results
    // may be read only afterwards. No return may come between, as the listing writes to this
    // call's variables.
    std::optional<GitProblem> unlisted;
    std::vector<std::string> filters, hooks;
    auto listing = native::threadOrHere([&] { unlisted = listNames(filters, hooks); });
    const auto mismatch = compareFolders();
    if (listing.joinable()) listing.join();
    if (mismatch) return std::unexpected(*mismatch);
    if (unlisted) return std::unexpected(*unlisted);
    // Adds filters from the rest of the configuration, so the names are checked for "=" once more.
    for (const std::string& name : filters) addOnce(probe_.filters, name);
    probe_.hooks = std::move(hooks);
    if (std::ranges::any_of(probe_.filters, hasEquals)) return std::unexpected(unsupportedFilterName);
    if (std::ranges::any_of(probe_.hooks, hasEquals)) return std::unexpected(unsupportedHookName);
    return std::move(probe_);
  }

 private:
  // Whether git means the same repository.
  std::optional<GitProblem> compareFolders() {
    auto arguments = safeArguments(probe_);
    arguments.insert(arguments.end(), {"rev-parse", "--absolute-git-dir"});
    std::string output;
    const auto problem = runGit(std::move(arguments), 4096, output, GitProblem::repositoryMismatch);
    // repositoryMismatch means here only that git failed, as it does outside a repository; the
    // next lines judge that against what was found without git.
    if (problem && problem != GitProblem::repositoryMismatch) return problem;
    if (problem && !probe_.gitFolder) return std::nullopt;  // neither of us finds any
    if (problem || !probe_.gitFolder) return GitProblem::repositoryMismatch;
    while (output.ends_with('\n')) output.pop_back();
    // Compared as real paths, since one side may have come through a link.
    const auto theirs = fs::realPath(output), ours = fs::realPath(*probe_.gitFolder);
    if (!theirs || !ours || *theirs != *ours) return GitProblem::repositoryMismatch;
    return std::nullopt;
  }

  // Hooks and filters of the user's own configuration are found here alone.
  std::optional<GitProblem> listNames(std::vector<std::string>& filters,
                                      std::vector<std::string>& hooks) const {
    std::string output;
    if (const auto problem = runGit({probe_.program, "--no-pager", "config", "-z", "--name-only", "--list"},
                                    1u << 20, output, GitProblem::hookConfigUnavailable))
      return problem;
    for (std::string_view rest = output; !rest.empty();) {
      const std::string_view name = text::next(rest, '\0');
      // The subsection may hold dots itself: "filter.my.lfs.clean" splits into "filter", "my.lfs"
      // and "clean". A name with a single dot, such as "user.name", has no subsection.
      const std::size_t first = name.find('.'), last = name.rfind('.');
      if (first == last) continue;
      const std::string_view section = name.substr(0, first), key = name.substr(last + 1);
      const std::string_view subsection = name.substr(first + 1, last - first - 1);
      if (section == "hook" && key == "command") addOnce(hooks, subsection);
      if (section == "filter" && text::isOneOf(key, filterKeys)) addOnce(filters, subsection);
    }
    return std::nullopt;
  }

  // `otherwise`: git ran and failed.
  std::optional<GitProblem> runGit(std::vector<std::string> arguments, std::size_t limit, std::string& output,
                                   GitProblem otherwise) const {
    RunOptions options = options_;
    options.maxOutput = limit;
    auto result = runChecked(std::move(arguments), folder_, childEnvironment(), options);
    if (result) {
      output = std::move(result->output);
      return std::nullopt;
    }
    // These two say nothing about git or the repository, so they keep their own names.
    if (result.error().kind == RunFailure::Kind::timedOut) return GitProblem::timedOut;
    if (result.error().kind == RunFailure::Kind::cancelled) return GitProblem::cancelled;
    return otherwise;
  }

  const std::string& folder_;
  const RunOptions& options_;
  GitProbe probe_;
};

// All that a probe's answer depends on; nothing where that can't be told.
std::optional<std::string> stateOf(const std::string& folder) {
  const auto repository = discoverRepository(folder);
  if (!repository || !*repository) return std::nullopt;
  // The NUL after each part keeps "ab", "c" apart from "a", "bc".
  std::string state = folder + '\0' + (*repository)->gitFolder + '\0';
  // Both readings count: loadOwn() has conditional includes that don't hold now, loadAll() the
  // user's and the system's settings.
  for (const auto& config : {gitConfig::loadOwn(**repository), gitConfig::loadAll(**repository)}) {
    if (!config.complete) return std::nullopt;
    for (const GitConfigEntry& entry : config.entries) {
      for (const std::string& part :
           {entry.section, entry.subsection.value_or(""), entry.key, entry.value.value_or("")})
        state.append(part) += '\0';
    }
  }
  return state;
}

// Git takes longer to answer a probe than to show a folder's history.
class KnownProbes {
 public:
  // Returns a copy, as another thread may clear the stored probe once the lock is gone.
  std::optional<GitProbe> find(const std::string& state) {
    std::lock_guard guard(mutex_);
    const auto found = probes_.find(state);
    return found == probes_.end() ? std::nullopt : std::optional(found->second);
  }
  void keep(std::string state, const GitProbe& probe) {
    std::lock_guard guard(mutex_);
    // Each change of a configuration leaves an old state behind; at 32 all go at once.
    if (probes_.size() == most) probes_.clear();
    probes_.emplace(std::move(state), probe);
  }

 private:
  static constexpr std::size_t most = 32;
  std::mutex mutex_;
  std::map<std::string, GitProbe> probes_;
};

}  // namespace

std::string_view problemName(GitProblem problem) {
  return problemNames[static_cast<std::size_t>(problem)];
}

std::optional<std::string> locate() {
  // PATH isn't asked: only these two places count, in this order.
  for (const char* path : {"/usr/bin/git", "/usr/local/bin/git"}) {
    const auto info = fs::statTarget(fs::here, path);
    if (info && info->isFile()) return path;
  }
  return std::nullopt;
}

std::optional<GitProblem> checkVersion(const std::string& program, unsigned minor,
                                       const RunOptions& options) {
  static std::mutex mutex;  // others wait for the first answer
  static std::string asked, answer;
  std::lock_guard guard(mutex);
  // Only output that came is kept; after a failure the next call asks again. `minor` is judged on
  // each call, so callers with different needs can share the answer.
  if (asked != program) {
    RunOptions limited = options;
    limited.maxOutput = 4096;
    auto result = runChecked({program, "--version"}, "/", childEnvironment(), limited);
    if (!result) {
      const auto kind = result.error().kind;
      return kind == RunFailure::Kind::timedOut    ? GitProblem::timedOut
             : kind == RunFailure::Kind::cancelled ? GitProblem::cancelled
                                                   : GitProblem::gitVersionUnknown;
    }
    asked = program;
    answer = std::move(result->output);
  }
  return judgeVersion(answer, minor);
}

// Starts from an empty map, so a GIT_DIR set for this process is not in it.
env::Map childEnvironment() {
  // No protocol: an object that is missing is not fetched, by whatever program the repository names for it.
  env::Map variables{{"PATH", "/usr/bin:/bin"},
                     {"LC_ALL", "C"},
                     {"LANG", "C"},
                     {"GIT_OPTIONAL_LOCKS", "0"},
                     {"PAGER", "cat"},
                     {"GIT_PAGER", "cat"},
                     {"GIT_TERMINAL_PROMPT", "0"},
                     {"GIT_NO_LAZY_FETCH", "1"},
                     {"GIT_ALLOW_PROTOCOL", ""}};
  // Git has to find the same configuration files that gitConfig::loadAll() reads.
  for (const char* name :
       {"HOME", "XDG_CONFIG_HOME", "GIT_CONFIG_GLOBAL", "GIT_CONFIG_SYSTEM", "GIT_CONFIG_NOSYSTEM"}) {
    if (const auto value = env::get(name)) variables[name] = *value;
  }
  return variables;
}

std::vector<std::string> safeArguments(const GitProbe& probe) {
  std::vector<std::string> arguments{probe.program, "--no-pager", "--no-optional-locks"};
  // Settings given with "-c" override those in config files.
  const auto set = [&](std::string setting) {
    arguments.emplace_back("-c");
    arguments.push_back(std::move(setting));
  };
  for (const char* setting : {"core.fsmonitor=false", "core.hooksPath=/dev/null", "log.showSignature=false",
                              "format.pretty=medium",  // "%G?" in it checks signatures too
                              // Else git runs in submodules, whose configuration nobody has looked at.
                              "status.submoduleSummary=false", "diff.submodule=short"})
    set(setting);
  for (const std::string& name : probe.filters) {
    // For "lfs" this gives "filter.lfs.clean=" and so on. An empty command means no filter, and
    // with required=false git takes the content as it is instead of failing.
    for (const std::string_view key : filterKeys) set(fmt::format("filter.{}.{}=", name, key));
    set(fmt::format("filter.{}.required=false", name));
  }
  for (const std::string& name : probe.hooks) set(fmt::format("hook.{}.enabled=false", name));
  return arguments;
}

std::vector<std::string> readingArguments(const GitProbe& probe, std::span<const std::string> command) {
  auto arguments = safeArguments(probe);
  // The last option wins, and behind "--" there are none.
  const auto paths = std::ranges::find(command, "--");
  // {"diff", "HEAD", "--", "a.c"} ends as "diff HEAD --no-ext-diff --no-textconv
  // --ignore-submodules=dirty -- a.c" behind the settings.
  arguments.insert(arguments.end(), command.begin(), paths);
  // The command must start with git's subcommand; an option before it would keep these checks from
  // seeing the name.
  const std::string_view name = command.empty() ? "" : std::string_view(command[0]);
  if (text::isOneOf(name, {"diff", "log"}))
    arguments.insert(arguments.end(), {"--no-ext-diff", "--no-textconv"});
  if (text::isOneOf(name, {"status", "diff", "log"})) arguments.emplace_back("--ignore-submodules=dirty");
  arguments.insert(arguments.end(), paths, command.end());
  return arguments;
}

std::expected<GitProbe, GitProblem> probeRepository(const std::string& folder, const RunOptions& options) {
  static KnownProbes known;
  auto state = stateOf(folder);
  if (auto probe = state ? known.find(*state) : std::nullopt) return std::move(*probe);
  auto probe = Prober(folder, options).run();
  // Failures are not kept, since a timeout or a missing git may be gone at the next call.
  if (probe && state) known.keep(std::move(*state), *probe);
  if (!probe)
    log::trace("indexer", "event=git_problem problem={} folder={}", problemName(probe.error()), folder);
  return probe;
}

}  // namespace tarv::git
