/*
 * Runs the git commands that change something and turns their results into one line for the user.
 * run() opens the repository anew, calls act() and picks that line; the actions differ in their
 * arguments and in the text for a silent refusal. commit_all() needs two runs, as it stages before
 * it commits.
 */
#include "src/project/git_actions.h"

#include "engine/base/text/text.h"
#include "src/project/git.h"
#include "src/ui/unicode.h"

namespace tarv::project {
namespace {

std::string first_line(std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = ui::trim_white_space(text::next(text, '\n'));
    if (!line.empty()) return std::string(line);
  }
  return {};
}

Outcome<std::string> run(const std::string& folder, std::initializer_list<std::string_view> arguments,
                         std::string_view refused) {
  const auto git = Git::open(folder);
  if (!git) return told("This folder is in no git repository.");
  const auto result = git->act(arguments);
  if (!result) return told(i18n::tr_args("Git error: {error}", {{"error", errorMessage(result.error())}}));
  // Git writes some refusals to standard output, such as that there is nothing to commit, so that
  // text is the second choice after the error output.
  const std::string output = first_line(result->output), problem = first_line(result->errorOutput);
  if (result->succeeded()) return output;
  return told(!problem.empty() ? problem : !output.empty() ? output : std::string(refused));
}

}  // namespace

// The "--" keeps git from taking the name for a file's, whose changes it would throw away.
Outcome<std::string> switch_branch(const std::string& folder, std::string_view branch) {
  // Git would read a leading dash as the start of an option.
  if (branch.starts_with('-')) return told("Could not switch branch.");
  return run(folder, {"checkout", branch, "--"}, "Could not switch branch.");
}

Outcome<std::string> checkout_new_branch(const std::string& folder, std::string_view name) {
  if (name.starts_with('-')) return told("Could not create branch.");
  return run(folder, {"checkout", "-b", name}, "Could not create branch.");
}

Outcome<std::string> commit_all(const std::string& folder, std::string_view message) {
  // Committing by path takes in only files that git knows, so new ones must be staged first. A
  // failure here ends the whole action.
  TRY(run(folder, {"add", "-A", "--", "."}, "Could not stage changes."));
  const auto git = Git::open(folder);
  // At the top everything is meant, and only so a merge can be concluded.
  const bool at_top = git && git->prefix().empty();
  constexpr std::string_view refused = "Could not commit changes.";
  // Given a path, git leaves out of the commit what is staged elsewhere in the repository.
  auto done = at_top ? run(folder, {"commit", "-m", message}, refused)
                     : run(folder, {"commit", "-m", message, "--", "."}, refused);
  if (done && done->empty()) return "Committed.";
  return done;
}

}  // namespace tarv::project
