/*
 * Gets a draft from a model and, with --create, passes it on to gh. runPr and runIssue differ only
 * in the Kind they give to run, which parses the flags, prepares the prompt, asks the model and
 * then publishes. Trouble with git or gh is looked for during preparation, before a model is paid
 * for. The prompt travels in AskOptions, and the model's final output comes back as the draft.
 */
#include "engine/commands/pr.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/commands/ask.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/pr_publish.h"

namespace tarv {
namespace {

using github::Kind;

// `context` holds the words after the flags, joined by single spaces, and is empty when there are
// none.
struct Request {
  AgentRunFlags run;
  bool create = false;
  std::string context;
};

// What is wrong with the flags; empty when the command line words it itself.
using Mistake = std::string;

// Takes flags up to the first other word, and the rest as context: `--create fix login` gives
// create = true and "fix login".
std::expected<Request, Mistake> parseArgs(const CommandCall& call) {
  Request request;
  args::ArgCursor cursor(call.command.flags, call.args, {.leadingOnly = true});
  while (true) {
    const auto arg = cursor.next();
    if (!arg) return std::unexpected(Mistake());
    if (!*arg) break;
    const auto applied = applyAgentRunFlag(request.run, **arg);
    if (!applied) {
      // Some flags have advice of their own; without it the message names the flag and the
      // sanitized value.
      const std::string_view advice = runFlagAdvice(applied.error());
      if (!advice.empty()) return std::unexpected(Mistake(advice));
      return std::unexpected(
          fmt::format("invalid value for {}: {}", (*arg)->flag->name(), text::sanitized((*arg)->text)));
    }
    if ((*arg)->is("--create")) request.create = true;
  }
  args::Args words = cursor.rest();
  // A leading `--` is dropped, so the context can begin with a dash: `-- -x fails` becomes "-x
  // fails". Without it a first word like `-x` is a mistake, while a lone `-` is plain text.
  if (!words.empty() && words[0] == "--") {
    words = words.subspan(1);
  } else if (!words.empty() && words[0].size() > 1 && words[0].starts_with('-')) {
    return std::unexpected(Mistake());
  }
  for (const std::string_view word : words)
    request.context.append(request.context.empty() ? "" : " ").append(word);
  return request;
}

// The draft was paid for: when it can't be published, the user has it at least.
Result<int> refuseDraft(const CommandCall& call, std::string_view draft, std::string_view reason) {
  TRY(output::writeLine(call.out, text::allocSanitized(draft)));
  TRY(commands::tellFailure(call, reason));
  return commands::failed;
}

// Both failures hand refuseDraft the whole answer instead of the parsed parts, so nothing the
// model wrote is lost.
Result<int> publish(const CommandCall& call, Kind kind, const std::string& answer) {
  const auto draft = github::parseDraft(answer);
  if (!draft)
    return refuseDraft(
        call, answer,
        fmt::format("failed to parse drafted {} title/body", kind == Kind::issue ? "issue" : "PR"));
  return commands::runInterruptibly([&](const CancelToken& cancel) -> Result<int> {
    const auto published = github::publish(kind, *draft, cancel);
    if (!published) return refuseDraft(call, answer, text::allocSanitized(published.error()));
    TRY(output::writeLine(call.out, text::allocSanitized(*published)));
    return commands::succeeded;
  });
}

Result<int> run(const CommandCall& call, Kind kind) {
  const auto request = parseArgs(call);
  if (!request) {
    // An empty mistake falls back on the general usage error; one with text is followed by the
    // usage line.
    if (request.error().empty()) return commands::reportUsageError(call, Error::InvalidWorkflowArgs);
    TRY(commands::tellFailure(call, request.error()));
    TRY(commands::writeUsageLine(call));
    return commands::usageError;
  }

  AskOptions options{.run = request->run, .quiet = request->create, .rawAnswer = true};
  // The lambda leaves the prompt in `options` and returns just an exit code. Anything but
  // succeeded ends the command before the model is asked.
  const int prepared = TRY(commands::runInterruptibly([&](const CancelToken& cancel) -> Result<int> {
    const github::Repository repository(cancel);
    auto prompt = github::draftPrompt(kind, repository, request->context);
    std::string problem;
    if (!prompt) {
      // This one error gets a sentence here; others go up to the caller.
      if (prompt.error() != Error::NotGitRepository) return fail(prompt.error());
      problem = "requires running inside a git repository";
    } else if (request->create) {
      // Being ready to publish matters only with --create, so a plain draft works without gh.
      problem = github::checkReady(kind, repository, cancel);
    }
    if (!problem.empty()) {
      TRY(commands::tellFailure(call, problem));
      return commands::failed;
    }
    options.prompt = std::move(*prompt);
    return commands::succeeded;
  }));
  if (prepared != commands::succeeded) return prepared;

  const AskResult result = TRY(ask::answer(call, options));
  // An ask that did not succeed keeps its own exit code, and nothing of it is published.
  if (!request->create || result.exitCode != commands::succeeded) return result.exitCode;
  return publish(call, kind, result.finalOutput);
}

}  // namespace

Result<int> runPr(const CommandCall& call) {
  return run(call, Kind::pullRequest);
}

Result<int> runIssue(const CommandCall& call) {
  return run(call, Kind::issue);
}

}  // namespace tarv
