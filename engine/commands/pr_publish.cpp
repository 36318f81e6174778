/*
 * Runs gh as a child process, first to see whether it is signed in and later to create the pull
 * request or issue. checkReady belongs before the model is asked, publish after it. Both report
 * trouble as text for the user. For a pull request checkReady also asks git whether the last
 * commit is known on a remote.
 */
#include "engine/commands/pr_publish.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/system/process.h"
#include "engine/base/text/text.h"

namespace tarv::github {
namespace {

// The arguments stay a list, so a body with spaces, quotes or line breaks remains one argument.
Result<process::ProcessResult> runProgram(std::vector<std::string> arguments, const CancelToken& cancel) {
  process::RunOptions options;
  options.arguments = std::move(arguments);
  options.cancel = cancel;
  return process::run(options);
}

std::string describeStart(Error error) {
  if (error == Error::FileNotFound) return "gh CLI not found in PATH";
  return "gh could not be run: " + errorMessage(error);
}

// gh can't ask here whether it may push.
std::string checkBranch(const Repository& repository) {
  // Where git does not work there is nothing to check, and no objection is raised.
  if (!repository) return {};
  const std::string branch(text::trim(repository.ask({"branch", "--show-current"})));
  // Git prints no name when HEAD is detached.
  if (branch.empty()) return "no branch is checked out; create one with git switch -c <name>";
  const std::string upstream(text::trim(repository.ask({"rev-parse", "--abbrev-ref", "@{upstream}"})));
  // The branch may have another name there.
  if (!repository.ask({"branch", "--remotes", "--points-at", "HEAD", "--list", "*/" + branch, upstream})
           .empty())
    return {};
  return fmt::format("the last commit of {0} is not on GitHub yet; run git push -u origin {0}", branch);
}

}  // namespace

std::string checkReady(Kind kind, const Repository& repository, const CancelToken& cancel) {
  const auto signedIn = runProgram({"gh", "auth", "status"}, cancel);
  if (!signedIn && signedIn.error() == Error::FileNotFound)
    return describeStart(signedIn.error()) +
           "; install it from https://cli.github.com, or leave out --create";
  if (!signedIn) return describeStart(signedIn.error());
  // It also fails when one of several hosts has a problem.
  const bool anywhere = (signedIn->output + signedIn->errorOutput).contains("Logged in to");
  // A failed status is accepted if its text shows a login. Both streams are searched, so it
  // doesn't matter which one carries it.
  if (!signedIn->succeeded() && !anywhere) return "gh is not signed in to GitHub; run gh auth login";
  return kind == Kind::pullRequest ? checkBranch(repository) : "";
}

std::expected<std::string, std::string> publish(Kind kind, const Draft& draft, const CancelToken& cancel) {
  const auto done = runProgram({"gh", kind == Kind::pullRequest ? "pr" : "issue", "create", "--title",
                                draft.title, "--body", draft.body},
                               cancel);
  if (!done) return std::unexpected(describeStart(done.error()));
  // Success is read from the output and failure from the error output; a fixed sentence fills in
  // when gh says nothing.
  const std::string_view said = text::trim(done->succeeded() ? done->output : done->errorOutput);
  if (!done->succeeded()) return std::unexpected(std::string(said.empty() ? "gh command failed" : said));
  return std::string(said.empty() ? "created successfully" : said);
}

}  // namespace tarv::github
