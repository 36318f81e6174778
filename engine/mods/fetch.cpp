/*
 * Clones one mod with the git program and turns each way this can end into a GitFailure. fetchMod
 * puts the command lines together and runs them in turn through one Git object, which holds the
 * folder, the cancel token and the start time, so the commands share one time budget. The first
 * command that fails ends the fetch, and its failure goes to the caller unchanged. describe makes
 * a sentence of such a failure afterwards.
 */
#include "engine/mods/fetch.h"

#include <fmt/format.h>

#include "engine/base/git/safe_git.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "native/paths.h"

namespace tarv::mods {
namespace {

using Kind = GitFailure::Kind;
using Output = std::expected<std::string, GitFailure>;

class Git {
 public:
  Git(std::string folder, CancelToken cancel) : folder_(std::move(folder)), cancel_(std::move(cancel)) {}

  Output run(std::vector<std::string> command) {
    constexpr std::int64_t limitMs = 60'000;
    const std::int64_t left = limitMs - (clock::monotonicMs() - start_);
    // Asked before the time is looked at, so a fetch that is both cancelled and late counts as
    // cancelled.
    if (cancel_.cancelled()) return std::unexpected(GitFailure{Kind::cancelled});
    if (left <= 0) return std::unexpected(GitFailure{Kind::timedOut});
    // With /dev/null as the hooks folder git finds no hook to run. The option stands before the
    // subcommand because git takes its general options there.
    std::vector<std::string> arguments{git::locate().value_or("git"), "-c", "core.hooksPath=/dev/null"};
    std::ranges::move(command, std::back_inserter(arguments));
    process::RunOptions options;
    options.arguments = std::move(arguments);
    options.folder = folder_;
    options.environment = git::cloneEnvironment();
    options.outputLimit = options.errorLimit = 65536;
    options.timeoutMs = left;
    options.cancel = cancel_;
    const auto ended = process::run(options);
    if (!ended) return std::unexpected(GitFailure{kindOf(ended.error())});
    if (ended->succeeded()) return std::string(text::trim(ended->output));
    if (ended->end.kind != native::ExitStatus::Kind::exited)
      return std::unexpected(GitFailure{Kind::signalled});
    // Trimmed before the first line is cut out, so a leading blank line can't leave the message
    // empty. Without a line break, find gives npos and substr takes the whole text.
    const std::string_view said = text::trim(ended->errorOutput);
    return std::unexpected(
        GitFailure{Kind::failed, redact::redactSecrets(text::trim(said.substr(0, said.find('\n'))))});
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

  const std::string folder_;
  const CancelToken cancel_;
  // Taken when the object is made, not for each command: after a clone of 45 seconds the next
  // command gets 15 at most.
  const std::int64_t start_ = clock::monotonicMs();
};

}  // namespace

std::expected<std::string, GitFailure> fetchMod(const StagedMod& folder, const ModSource& source,
                                                const CancelToken& cancel) {
  Git git(folder.path(), cancel);
  std::vector<std::string> clone{"clone", "--quiet", "--depth", "1"};
  // `--branch` takes a branch or a tag but no commit hash, so for a hash the default branch is
  // cloned first and the commit is fetched afterwards.
  const bool isHash = source.ref && isCommit(*source.ref);
  if (source.ref && !isHash) clone.insert(clone.end(), {"--branch", *source.ref});
  // After "--" git reads a source that begins with "-" as an address and not as an option. "." is
  // the folder that run gives to the process.
  clone.insert(clone.end(), {"--", source.text, "."});
  if (auto done = git.run(std::move(clone)); !done) return std::unexpected(std::move(done.error()));
  if (isHash) {
    // The shallow clone holds one commit, which need not be the wanted one, so it is fetched by
    // its hash before the checkout.
    for (const std::vector<std::string>& command :
         {std::vector<std::string>{"fetch", "--quiet", "--depth", "1", "origin", *source.ref},
          std::vector<std::string>{"checkout", "--quiet", "--detach", *source.ref}}) {
      if (auto done = git.run(command); !done) return std::unexpected(std::move(done.error()));
    }
  }
  auto commit = git.run({"rev-parse", "HEAD"});
  if (!commit) return std::unexpected(std::move(commit.error()));
  if (!isCommit(*commit)) return std::unexpected(GitFailure{Kind::invalidCommit});
  (void)fs::deleteTree(fs::here, paths::join({folder.path(), ".git"}));
  return commit;
}

std::string describe(const GitFailure& failure, std::string_view subject) {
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
  return failure.message.empty() ? "git failed." : "git failed: " + text::sanitized(failure.message);
}

}  // namespace tarv::mods
