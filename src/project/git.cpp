/*
 * Starts git as a child process in one folder. open() finds the repository, reads its
 * configuration and gathers the options that keep git from starting programs. look() puts these
 * before its command and answers the output or nothing, while act() leaves them out and hands back
 * the whole result. Both begin with command(), which sets the folder and the environment.
 */
#include "src/project/git.h"

#include "engine/base/files/paths.h"
#include "engine/base/git/git_config.h"
#include "engine/base/text/text.h"

namespace tarv::project {
namespace {

env::Map environment() {
  env::Map variables = env::all();
  // An inherited GIT_DIR or GIT_INDEX_FILE would send git to another repository or index than the
  // folder's. The prompt setting has the same prefix, so it must be added after this.
  std::erase_if(variables, [](const auto& variable) { return variable.first.starts_with("GIT_"); });
  variables["GIT_TERMINAL_PROMPT"] = "0";
  return variables;
}

// The programs of the repository's filters would run whenever git compares a file. The user's own ones may.
void switch_off_filters(std::vector<std::string>& options, const gitConfig::Loaded& config) {
  for (const GitConfigEntry& entry : config.entries) {
    const bool of_user = entry.layer == GitConfigLayer::system || entry.layer == GitConfigLayer::global;
    if (of_user || entry.section != "filter" || !entry.subsection) continue;
    // Git fails when a required filter has no command, so "required" is turned off along with the
    // commands. The key "clean" of the filter "evil" becomes "-c" and "filter.evil.clean=".
    const std::string value = entry.key == "required" ? "false" : "";
    options.insert(options.end(), {"-c", "filter." + *entry.subsection + "." + entry.key + "=" + value});
  }
}

process::RunOptions command(const std::string& folder) {
  process::RunOptions options;
  options.arguments = {"git"};
  options.folder = folder;
  options.environment = environment();
  return options;
}

}  // namespace

std::optional<Git> Git::open(std::string_view folder) {
  const auto real = fs::realPathOfFolder(folder);
  if (!real) return {};
  const auto repository = git::discoverRepository(*real);
  if (!repository || !*repository) return {};
  const gitConfig::Loaded config = gitConfig::loadAll(**repository);
  // With a partly read configuration, a filter could be missed below and stay switched on.
  if (!config.complete) return {};
  Git git;
  git.folder_ = *real;
  git.prefix_ = paths::relative((*repository)->root, *real);
  // With the slash, "sub/" doesn't match a path such as "subway/a.txt".
  if (!git.prefix_.empty()) git.prefix_ += '/';
  git.harmless_ = {"--no-optional-locks",
                   "--no-pager",
                   "-c",
                   "core.fsmonitor=false",
                   "-c",
                   "core.hooksPath=/dev/null",
                   "-c",
                   "log.showSignature=false",
                   "-c",
                   "core.quotePath=false"};
  switch_off_filters(git.harmless_, config);
  return git;
}

std::optional<std::string> Git::look(std::initializer_list<std::string_view> arguments) const {
  process::RunOptions options = command(folder_);
  options.outputLimit = options.errorLimit = 64 << 20;
  options.timeoutMs = 60'000;
  // Git takes these options before the subcommand, not after it.
  options.arguments.insert(options.arguments.end(), harmless_.begin(), harmless_.end());
  options.arguments.insert(options.arguments.end(), arguments.begin(), arguments.end());
  auto result = process::run(options);
  if (!result || !result->succeeded()) return {};
  return std::move(result->output);
}

// A command that git refuses is no error here: callers must check succeeded().
Result<process::ProcessResult> Git::act(std::initializer_list<std::string_view> arguments,
                                        std::span<const std::string> paths) const {
  process::RunOptions options = command(folder_);
  options.arguments.insert(options.arguments.end(), arguments.begin(), arguments.end());
  options.arguments.insert(options.arguments.end(), paths.begin(), paths.end());
  return process::run(options);
}

}  // namespace tarv::project
