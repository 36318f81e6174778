// Tells which commits touched a file or folder, or who last changed some lines of a file.
#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/safe_git.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/code/line_writer.h"
#include "engine/code/rows.h"
#include "engine/tools/arguments.h"
#include "engine/tools/tool_paths.h"

namespace tarv::code_tools {
namespace {

constexpr std::string_view tool = "git_history";
// The timedOut text below says 20 seconds in words, so the two must change together.
constexpr std::int64_t longestMs = 20'000;
constexpr std::size_t mostOutput = 1u << 20, lineBudget = 240;
// The usual numbers apply when the call gives no limit; the most numbers cap a limit that is
// given.
constexpr std::uint64_t usualCommits = 20, mostCommits = 200, usualLines = 40, mostLines = 400;

// These texts have no {} in them, so the caller returns them as they are instead of filling in a
// path.
std::string_view explain(GitProblem problem) {
  switch (problem) {
    case GitProblem::gitMissing:
      return "git_history: git is not installed in a standard location.";
    case GitProblem::gitTooOld:
      return "git_history: the installed git is too old.";
    case GitProblem::timedOut:
      return "git_history: git did not answer in time.";
    case GitProblem::cancelled:
      return "git_history was cancelled";
    default:
      return "git_history: this repository's git config cannot be read safely. Use git in the shell instead.";
  }
}

// "{}" is the path.
std::string_view explain(git::RunFailure::Kind kind, bool blame) {
  using enum git::RunFailure::Kind;
  // There is no default case, so a compiler can warn when a new kind has no text. The empty return
  // below is for a value outside the enum.
  switch (kind) {
    case timedOut:
      return "git_history: git took longer than 20 seconds on {}. Try a smaller limit or one file.";
    case outputTooLarge:
      return "git_history: too much output for {}. Pass a smaller limit.";
    case cancelled:
      return "git_history was cancelled";
    case exitStatus:
      return blame
                 ? "git_history: git cannot blame {}. It may not be committed yet, or start_line may be past "
                   "its end."
                 : "git_history: git has no history for {}. The repository may have no commits yet.";
    case startFailed:
      return "git_history: git could not run (spawn_failed).";
    case abnormalExit:
      return "git_history: git could not run (terminated).";
  }
  return {};
}

struct GitHistory final : ToolRequest {
  std::string path;
  // A start line switches the request from the log to blame, and limit then counts lines instead
  // of commits.
  std::optional<std::uint64_t> startLine, limit;

  Result<ToolOutput> run(ToolContext& context) override {
    const auto real = toolPaths::resolve(context, tool, path);
    if (!real) return real.error();
    const std::string shown = toolPaths::displayPath(context.workspaceRoot, *real);
    const auto refuse = [&](std::string_view pattern) {
      return toolPaths::failure(context, TwoFormText::naming(pattern, shown));
    };
    // A path whose state cannot be read goes on as a file, which leaves it to git to say whether
    // it knows the name.
    const auto info = fs::statTarget(fs::here, *real);
    const bool isFolder = info && info->isFolder();
    if (isFolder && startLine) return refuse("git_history: {} is a folder. start_line needs a file.");

    // Git runs inside the folder asked about, or in the file's parent, so the path it gets later
    // is just "." or a bare file name.
    const std::string folder(isFolder ? *real : paths::parent(*real).value_or("/"));
    // A function and not a value, because the deadline counts from the moment of the call. The
    // probe and the git command get 20 seconds each, not 20 together.
    const auto options = [&] {
      return git::RunOptions{.deadlineMs = clock::monotonicMs() + longestMs,
                             .maxOutput = mostOutput,
                             .cancel = context.control.cancel};
    };
    const auto probe = git::probeRepository(folder, options());
    if (!probe) return ToolOutput::failure(std::string(explain(probe.error())));
    if (!probe->gitFolder) return refuse("git_history: {} is not in a git repository.");

    env::Map environment = git::childEnvironment();
    // Makes git take the path as a plain name. Without it a file called a*.c would be read as a
    // pattern and bring in the commits of ab.c too.
    environment["GIT_LITERAL_PATHSPECS"] = "1";
    const auto answer = git::runChecked(commandLine(*probe, isFolder, paths::name(*real)), folder,
                                        std::move(environment), options());
    // A bad exit status means different things for log and blame, so the text depends on which of
    // them ran.
    if (!answer) return refuse(explain(answer.error().kind, startLine.has_value()));
    return ToolOutput::success(render(answer->output, shown));
  }

 private:
  std::vector<std::string> commandLine(const GitProbe& probe, bool isFolder, std::string_view name) const {
    std::vector<std::string> command;
    if (startLine) {
      const std::uint64_t count = std::min(limit.value_or(usualLines), mostLines);
      command = {"blame", "--no-textconv", "--date=short", "-L", fmt::format("{},+{}", *startLine, count)};
    } else {
      const std::uint64_t count = std::min(limit.value_or(usualCommits), mostCommits);
      command = {"log", "--date=short", "--format=%h %ad %an: %s", fmt::format("--max-count={}", count)};
      // Carries the history on across renames. Git takes this option for a single file, so a
      // folder goes without it.
      if (!isFolder) command.emplace_back("--follow");
    }
    // After the two dashes git reads no more options, so a file name that begins with a dash stays
    // a name.
    command.insert(command.end(), {"--", isFolder ? "." : std::string(name)});
    return git::readingArguments(probe, command);
  }

  std::string render(std::string_view output, std::string_view shown) const {
    // Git log succeeds with no output when no commit touched the path, for instance for a new
    // file. That is an answer of its own here, not a failure.
    const std::string_view title = output.empty() ? "no commits touched"
                                   : startLine    ? "blame of"
                                                  : "commits to";
    // The title is followed by git's lines, each cut to lineBudget by itself, so one long commit
    // subject does not push out the others.
    std::string text = fmt::format("[git] {} {}\n", title, xml::escaped(shown));
    while (!output.empty()) writeClippedLine(text, text::next(output, '\n'), lineBudget);
    return text;
  }
};

}  // namespace

ParsedCall parseGitHistory(ToolContext&, std::string_view text) {
  tools::Arguments arguments(tool, text);
  auto request = std::make_unique<GitHistory>();
  request->path = arguments.optionalText("path").value_or(".");
  // The 1 is the lowest number accepted. A field that is missing or null leaves the value empty,
  // which run takes as no start line.
  request->startLine = arguments.count("start_line", 1);
  request->limit = arguments.count("limit", 1);
  return arguments.answer(std::move(request));
}

}  // namespace tarv::code_tools
