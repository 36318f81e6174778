/*
 * Builds the prompt that asks a model for a draft. draftPrompt checks the work tree for a pull
 * request, then fills one text frame with the words for the kind and with the snapshot that
 * describe collects. Repository::ask answers a failure with an empty string, so a fallback word
 * fills such gaps.
 */
#include "engine/commands/pr_prompt.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"

namespace tarv::github {
namespace {

// The result ends in a line break, so the next heading starts on its own line: an empty text with
// "none" gives "none\n".
std::string orElse(std::string text, std::string_view fallback) {
  if (text.empty()) text = fallback;
  if (!text.ends_with('\n')) text += '\n';
  return text;
}

std::string describe(const Repository& repository) {
  const std::string branch = repository.ask({"branch", "--show-current"});
  const auto commits = repository.ask({"log", "--oneline", "-5"});
  const auto status = repository.ask({"status", "--short", "--branch"});
  // An empty diff is normal and reads "none"; a diff that failed reads the same.
  const auto staged = repository.ask({"diff", "--stat", "--cached"});
  const auto unstaged = repository.ask({"diff", "--stat"});
  return fmt::format(
      "Git snapshot\nBranch: {}\nStatus:\n{}\nRecent commits:\n{}\nStaged diff stat:\n{}\nUnstaged diff "
      "stat:\n{}",
      orElse(branch, "unavailable"), orElse(status, "unavailable"), orElse(commits, "unavailable"),
      orElse(staged, "none"), orElse(unstaged, "none"));
}

}  // namespace

Result<std::string> draftPrompt(Kind kind, const Repository& repository, std::string_view context) {
  const bool pull = kind == Kind::pullRequest;
  const bool inside = text::trim(repository.ask({"rev-parse", "--is-inside-work-tree"})) == "true";
  // A pull request is refused only when git works and does not report a work tree. Where git does
  // not work at all, the prompt is still built, with fallback words as its snapshot.
  if (pull && repository && !inside) return fail(Error::NotGitRepository);
  context = text::trim(context);
  // The arguments must keep the order of the placeholders. The shape asked for, a title line and a
  // body below it, is what parseDraft later takes apart.
  return fmt::format(
      "Draft a GitHub {}. Reply in the same natural language as the current session.{} Use this prepared git "
      "snapshot first and avoid shell commands unless they are truly necessary:\n\n{}\n\nIf you need more "
      "context, {}. Return only: a plain-text title line without Markdown, a blank line, then a "
      "GitHub-flavored Markdown body with sections {}. Do not create the {} with gh or publish anything "
      "unless I explicitly ask you to.",
      pull ? "pull request for the current branch" : "issue from the current context",
      context.empty() ? "" : fmt::format(" Additional context: {}.", context), describe(repository),
      pull ? "read relevant files" : "inspect relevant files, errors, or logs",
      pull ? "'## Summary' and '## Testing'"
           : "'## Summary', '## Steps to Reproduce', '## Expected', and '## Actual'",
      pull ? "PR" : "issue");
}

}  // namespace tarv::github
