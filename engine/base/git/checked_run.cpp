/*
 * Runs one git command through process::run and sorts its end into output or one kind of failure;
 * beside it stand two checks for text that is handed to git. A passed deadline or a cancelled
 * token is answered before any process starts. After that, errors of the run itself go through
 * kindOf, while a process that ran and ended badly is sorted by exit status or signal and keeps
 * its error output.
 */
#include "engine/base/git/checked_run.h"

#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::git {
namespace {

constexpr std::size_t maxErrorOutput = 1u << 20;

RunFailure::Kind kindOf(Error error) {
  switch (error) {
    case Error::Timeout:
      return RunFailure::Kind::timedOut;
    case Error::Cancelled:
      return RunFailure::Kind::cancelled;
    case Error::StreamTooLong:
      return RunFailure::Kind::outputTooLarge;
    default:
      return RunFailure::Kind::startFailed;
  }
}

}  // namespace

std::expected<RunOutcome, RunFailure> runChecked(std::vector<std::string> arguments, std::string folder,
                                                 env::Map environment, const RunOptions& options,
                                                 std::string input) {
  std::int64_t timeoutMs = -1;
  if (options.deadlineMs) {
    timeoutMs = *options.deadlineMs - clock::monotonicMs();
    // Zero counts as too late. Without this line a deadline missed by 1 ms would give -1, the very
    // value that stands for no deadline.
    if (timeoutMs <= 0) return std::unexpected(RunFailure{.kind = RunFailure::Kind::timedOut});
  }
  if (options.cancel.cancelled()) return std::unexpected(RunFailure{.kind = RunFailure::Kind::cancelled});
  // Copied now, because the arguments are moved away in the next statement.
  const std::string command = arguments.empty() ? "" : arguments.back();
  auto result = process::run({{.arguments = std::move(arguments),
                               .folder = std::move(folder),
                               .environment = std::move(environment)},
                              std::move(input),
                              options.maxOutput,
                              maxErrorOutput,
                              timeoutMs,
                              options.cancel});
  if (!result) return std::unexpected(RunFailure{.kind = kindOf(result.error())});
  if (result->succeeded()) return RunOutcome{std::move(result->output), std::move(result->errorOutput)};
  const bool exited = result->end.kind == process::ExitStatus::Kind::exited;
  // Has to come before the return, which moves the error output away.
  log::trace("indexer", "event=git_failed last={} end={} error={}", command, exited ? "exited" : "signal",
             std::string_view(result->errorOutput).substr(0, 512));
  return std::unexpected(
      RunFailure{.kind = exited ? RunFailure::Kind::exitStatus : RunFailure::Kind::abnormalExit,
                 .errorOutput = std::move(result->errorOutput)});
}

bool isSafePath(std::string_view path) {
  // The loop stops once nothing is left, so it would not notice the empty part after the slash in
  // "a/".
  if (path.empty() || path.ends_with('/') || path.contains('\0')) return false;
  while (!path.empty()) {
    const std::string_view part = text::next(path, '/');
    // Whole parts are compared, so "..b" and ".gitignore" pass. Case is ignored because ".Git" is
    // the same folder on some file systems.
    if (part.empty() || part == "." || part == ".." || text::equalsIgnoreCase(part, ".git")) return false;
  }
  return true;
}

// The lengths are those of SHA-1 and SHA-256 in hex. Shortened ids and capital letters are
// refused.
bool isObjectId(std::string_view text) {
  return (text.size() == 40 || text.size() == 64) &&
         std::ranges::all_of(text, [](char c) { return text::isDigit(c) || (c >= 'a' && c <= 'f'); });
}

}  // namespace tarv::git
