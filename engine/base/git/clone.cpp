/*
 * Fetches the files of a repository with a short row of git commands and puts a failure into
 * words. `clone` lists the commands first, then runs them in order through one Git object, whose
 * deadline they share; the first failure ends the row. The last command prints the commit, which
 * is checked before git's own folder is deleted.
 */
#include "engine/base/git/clone.h"

#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/git/safe_git.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "native/paths.h"

namespace tarv::git {
namespace {

using Kind = CloneFailure::Kind;
using Output = std::expected<std::string, CloneFailure>;

// The user's own, without what says which repository is meant, and nothing that asks for a password.
env::Map environment() {
  env::Map variables = env::all();
  // Git sets some of these for its hooks, for example. Left in place, GIT_DIR would turn the
  // commands to that repository instead of the new folder.
  for (const char* name : {"GIT_DIR", "GIT_WORK_TREE", "GIT_INDEX_FILE", "GIT_OBJECT_DIRECTORY",
                           "GIT_COMMON_DIR", "GIT_PREFIX", "GIT_NAMESPACE"})
    variables.erase(name);
  // A question nobody answers would hold the run until its deadline; with 0 git fails instead of
  // asking on the terminal.
  variables["GIT_TERMINAL_PROMPT"] = "0";
  variables["GIT_ASKPASS"] = "";
  variables["SSH_ASKPASS_REQUIRE"] = "never";
  return variables;
}

// Keeps references to the folder and the token, so both must outlive it. The deadline is set once,
// on construction: with a limit of 60000 ms, a clone that takes 45000 leaves 15000 for all the
// commands after it.
class Git {
 public:
  Git(const std::string& folder, std::int64_t limitMs, const CancelToken& cancel)
      : folder_(folder), deadline_(clock::monotonicMs() + limitMs), cancel_(cancel) {}

  Output run(std::vector<std::string> command) {
    const std::int64_t left = deadline_ - clock::monotonicMs();
    if (cancel_.cancelled()) return std::unexpected(CloneFailure{Kind::cancelled});
    if (left <= 0) return std::unexpected(CloneFailure{Kind::timedOut});
    // Not what a folder of the project's on PATH has under its name.
    std::vector<std::string> arguments{locate().value_or("git"), "-c", "core.hooksPath=/dev/null", "-c",
                                       "submodule.recurse=false"};
    // The command goes last, because git takes "-c" as a setting of its own only ahead of the
    // command's name.
    std::ranges::move(command, std::back_inserter(arguments));
    process::RunOptions options;
    options.arguments = std::move(arguments);
    options.folder = folder_;
    options.environment = environment();
    options.outputLimit = options.errorLimit = 65536;
    options.timeoutMs = left;
    options.cancel = cancel_;
    const auto ended = process::run(options);
    if (!ended) return std::unexpected(CloneFailure{kindOf(ended.error())});
    // The line break must go, since isObjectId counts the characters exactly.
    if (ended->succeeded()) return std::string(text::trim(ended->output));
    if (ended->end.kind != native::ExitStatus::Kind::exited)
      return std::unexpected(CloneFailure{Kind::signalled});
    // Trimmed first, so that the first line is not a blank one. Without a line break find gives
    // npos and the whole text stays. Secrets are taken out because git may repeat an address that
    // holds a sign-in.
    const std::string_view said = text::trim(ended->errorOutput);
    return std::unexpected(
        CloneFailure{Kind::failed, redact::redactSecrets(text::trim(said.substr(0, said.find('\n'))))});
  }

 private:
  static Kind kindOf(Error error) {
    switch (error) {
      case Error::Timeout:
        return Kind::timedOut;
      case Error::Cancelled:
        return Kind::cancelled;
      case Error::StreamTooLong:
        return Kind::outputTooLarge;
      default:
        return Kind::notStarted;
    }
  }

  const std::string& folder_;
  const std::int64_t deadline_;
  const CancelToken& cancel_;
};

}  // namespace

std::expected<std::string, CloneFailure> clone(const std::string& folder, const CloneSource& source,
                                               const CancelToken& cancel) {
  Git git(folder, source.limitMs, cancel);
  std::vector<std::string> command{"clone", "--quiet", "--depth", "1"};
  // "--branch" takes names of branches and tags but no commit ids, so a full id is fetched
  // separately below. A shortened id counts as a name here.
  const bool isCommit = source.ref && isObjectId(*source.ref);
  if (source.ref && !isCommit) command.insert(command.end(), {"--branch", *source.ref});
  // After "--" an address that starts with "-" can't be read as an option. The "." is the folder
  // that the commands run in.
  command.insert(command.end(), {"--", source.address, "."});
  std::vector<std::vector<std::string>> commands{std::move(command)};
  if (isCommit) {
    // A clone of depth 1 holds just the newest commit of the default branch, so the wanted one
    // must be fetched before it can be checked out.
    commands.push_back({"fetch", "--quiet", "--depth", "1", "origin", *source.ref});
    commands.push_back({"checkout", "--quiet", "--detach", *source.ref});
  }
  // Must stay last: the loop keeps only the output of the final command.
  commands.push_back({"rev-parse", "HEAD"});
  std::string commit;
  for (std::vector<std::string>& next : commands) {
    auto said = git.run(std::move(next));
    if (!said) return said;
    commit = std::move(*said);
  }
  if (!isObjectId(commit)) return std::unexpected(CloneFailure{Kind::invalidCommit});
  (void)fs::deleteTree(fs::here, paths::join({folder, ".git"}));
  return commit;
}

std::string describe(const CloneFailure& failure, std::string_view subject) {
  switch (failure.kind) {
    case Kind::timedOut:
      return fmt::format("git timed out while fetching '{}'.", text::sanitized(subject));
    case Kind::cancelled:
      return "cancelled.";
    case Kind::signalled:
      return "git exited on a signal.";
    case Kind::outputTooLarge:
      return "git output was larger than tarv reads.";
    case Kind::notStarted:
      return "could not start git.";
    case Kind::invalidCommit:
      return "git returned an invalid commit hash.";
    case Kind::failed:
      break;
  }
  // Sanitized because git may pass on words from the other side.
  return failure.message.empty() ? "git failed." : "git failed: " + text::sanitized(failure.message);
}

}  // namespace tarv::git
