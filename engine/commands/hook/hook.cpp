/*
 * Runs `tarv hook`: parse turns the arguments into a Request or a Mistake, runHook fills a Context
 * with the settings and hooks of the folder, and the handlers table picks the function that does
 * the work. Mistakes in the command line go through report, because no Request exists yet; later
 * refusals go through the refuse overloads, which follow the request's JSON flag. The checks run
 * from cheap to costly: arguments first, then who is calling, then settings, then the trust file.
 */
#include "engine/commands/hook/hook.h"

#include <fmt/format.h>

#include "engine/agent/run_settings.h"
#include "engine/base/error_text.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/commands/hook/context.h"
#include "engine/config/values/value_words.h"

namespace tarv {

using namespace hook_cli;

namespace {

using Handler = Result<int> (*)(const Context&, const Request&);
// The one list of command words: parse checks words against it and draws its suggestions from it,
// kindOf names JSON answers by it, and runHook dispatches through it. "enable" and "disable" share
// a handler, which can tell them apart by request.command.
constexpr std::pair<std::string_view, Handler> handlers[] = {
    {"list", list},       {"show", show},        {"trust", trust}, {"untrust", untrust},
    {"enable", setState}, {"disable", setState}, {"test", test},   {"log", showLog}};

// Commands that change which hooks may run. runHook refuses them inside the agent and while the
// trust file is refused; the others still work then.
bool changesTrust(std::string_view command) {
  return text::isOneOf(command, {"trust", "untrust", "enable", "disable"});
}

struct Mistake {
  Error code;
  std::string message;  // empty: the flag tells it
};

// Reads the whole line first and judges it afterwards, because a flag may stand before the command
// word it belongs to.
std::expected<Request, Mistake> parse(const CommandCall& call) {
  Request request;
  std::vector<std::string_view> words;
  // Kept apart from request.limit, which already holds 20, so that a flag that was given can be
  // told from one that was not.
  std::optional<std::string_view> limit;
  args::ArgCursor cursor(call.command.subcommandFlags, call.args);
  while (true) {
    const auto arg = cursor.next();
    // Two levels of result: no arg at all is an error that the cursor explains, while an arg that
    // holds nothing is the end of the line.
    if (!arg) return std::unexpected(Mistake{Error::InvalidHookFlag, args::describe(*cursor.issue())});
    if (!*arg) break;
    if ((*arg)->positional()) words.push_back((*arg)->text);
    if ((*arg)->is("--json")) request.json = true;
    if ((*arg)->is("--match")) request.match = (*arg)->text;
    if ((*arg)->is("--input")) request.input = (*arg)->text;
    if ((*arg)->is("--limit")) limit = (*arg)->text;
  }
  const auto refuse = [](Error code, std::string message) {
    return std::unexpected(Mistake{code, std::move(message)});
  };
  if (words.empty()) {
    return refuse(Error::HookNeedsCommand,
                  "needs a command: list, show, trust, untrust, enable, disable, test, or log");
  }
  // "ls" is replaced at once, so the checks below, the dispatch and the JSON kind only see "list".
  request.command = words[0] == "ls" ? "list" : words[0];
  const std::string& command = request.command;
  if (std::ranges::find(handlers, command, &std::pair<std::string_view, Handler>::first) ==
      std::end(handlers)) {
    args::DidYouMean meant(command);
    for (const auto& [name, handler] : handlers) meant.offer(name);
    return refuse(Error::UnknownHookCommand,
                  fmt::format("unknown command {}{}", text::sanitized(command),
                              meant.best().empty() ? "" : fmt::format(" (did you mean {}?)", meant.best())));
  }
  const bool takesId = text::isOneOf(command, {"show", "enable", "disable"});
  if (((request.match || request.input) && command != "test") || (limit && command != "log"))
    return refuse(Error::InvalidHookFlag, "unknown flag");
  // Stands before the general count so that `trust <id>` gets an explanation instead of "got too
  // many arguments".
  if (command == "trust" && words.size() > 1) {
    return refuse(Error::HookTrustTakesNoId, "trust takes no hook ID: it trusts every hook in this folder");
  }
  // The command word counts too: `show <id>` is two words and passes, `list <id>` is two where one
  // is allowed and is refused.
  if (words.size() > (takesId || command == "test" ? 2 : 1))
    return refuse(Error::TooManyHookArgs, "got too many arguments");
  if (takesId && words.size() < 2) return refuse(Error::HookNeedsId, command + " needs the hook ID");
  if (command == "test" && words.size() < 2)
    return refuse(Error::HookTestNeedsEvent, "test needs an event name, such as PreToolUse");
  if (words.size() > 1) request.subject = words[1];
  if (limit) {
    // Text that does not parse becomes 0, so one test refuses both that and a literal 0.
    request.limit = values::parseWholeNumber(*limit).value_or(0);
    if (request.limit == 0) return refuse(Error::InvalidHookLimit, "--limit must be a positive whole number");
  }
  return request;
}

// Looks through the raw arguments again for --json and the command word, since parsing failed.
// `show --json` without an ID thus still answers with the kind "hook_show"; with no command word
// the kind is "hook".
Result<int> report(const CommandCall& call, const Mistake& mistake) {
  if (args::hasJsonFlag(call.command.subcommandFlags, call.args)) {
    const auto word =
        std::ranges::find_if(call.args, [](std::string_view argument) { return !argument.starts_with('-'); });
    const std::string kind = word == call.args.end() ? "hook" : kindOf(*word == "ls" ? "list" : *word);
    TRY(output::printErrorLine(call.out, kind, mistake.code, mistake.message));
    return commands::usageError;
  }
  TRY(call.err.write(fmt::format("tarv hook: {}\n", mistake.message)));
  TRY(commands::writeUsageLine(call));
  return commands::usageError;
}

// Looks for the problem that loadHookSet recorded against the trust file itself, and falls back to
// a general sentence when there is none.
std::string trustFileProblem(const Context& context) {
  const std::string path = hooks::trustPath(context.userHome);
  const auto found = std::ranges::find(context.set.problems, path, &hooks::SetProblem::file);
  return found == context.set.problems.end() ? "The trust file was refused."
                                             : "The trust file was refused: " + found->message;
}

}  // namespace

std::string hook_cli::kindOf(std::string_view command) {
  if (text::isOneOf(command, {"enable", "disable"})) return "hook_state";
  const bool known = std::ranges::any_of(handlers, [&](auto& handler) { return handler.first == command; });
  return known ? fmt::format("hook_{}", command) : "hook";
}

// JSON refusals go to the normal output, where a program reads its answer; text goes to the error
// output and leaves out the code. The status is returned only if the write worked.
Result<int> hook_cli::refuse(const Context& context, const Request& request, std::string_view code,
                             std::string_view message, int status) {
  if (!request.json) {
    TRY(output::writeLine(context.err, message));
    return status;
  }
  std::string line;
  json::JsonWriter(line)
      .beginObject()
      .member("kind", kindOf(request.command))
      .member("error", message)
      .member("code", code)
      .endObject();
  TRY(output::writeLine(context.out, line));
  return status;
}

Result<int> hook_cli::refuseUnknown(const Context& context, const Request& request) {
  return refuse(context, request, "UnknownHook",
                fmt::format("No hook with id \"{}\" for this workspace.", text::sanitized(request.subject)));
}

// Turns an error into a code and a sentence and passes them to the overload above. The four ways
// in which the trust file cannot be read share one code; errors not named here are reported as a
// failure to save.
Result<int> hook_cli::refuse(const Context& context, const Request& request, Error error) {
  switch (error) {
    case Error::TrustFileBusy:
      return refuse(context, request, "TrustFileBusy", "the trust file is busy; try again");
    case Error::HooksChanged:
      return refuse(context, request, "HooksChanged",
                    "a hook file changed while tarv read it; run the command again");
    case Error::TrustFileUnsafe:
    case Error::TrustFileNotRegular:
    case Error::TrustFileInvalid:
    case Error::TrustFileUnreadable:
      return refuse(context, request, "TrustFileRefused",
                    "The trust file was refused: tarv could not read it");
    default:
      return refuse(context, request, "TrustFileNotSaved",
                    fmt::format("could not save the trust file: {}", errorMessage(error)));
  }
}

Result<int> runHook(const CommandCall& call) {
  const auto request = parse(call);
  if (!request) return report(call, request.error());
  Context context{.out = call.out, .err = call.err, .agent = env::get("AI_AGENT") == "tarv"};
  // Comes before settings are loaded. The context is only partly filled here, which is enough
  // because refuse uses nothing but its two sinks.
  if (context.agent && changesTrust(request->command)) {
    return refuse(context, *request, "TrustNeedsPerson",
                  fmt::format("tarv hook {} needs a person, so it does not run inside tarv's own agent.",
                              request->command));
  }
  RunRequest wanted;
  // Hook commands talk to no model, so they must also work without a model or a credential.
  wanted.needsModel = wanted.needsCredential = false;
  const auto settings = run::loadCommandSettings(wanted);
  if (!settings) {
    TRY(call.err.write(fmt::format("tarv hook: could not read settings: {}\n", errorName(settings.error()))));
    return commands::failed;
  }
  if (!settings->userHome) {
    TRY(call.err.write("tarv hook: HOME is not set to an absolute path\n"));
    return commands::failed;
  }
  context.userHome = *settings->userHome;
  context.enabled = settings->experimentalHooks;
  context.set = hooks::loadHookSet(settings->userHome, settings->workspace);
  // Only commands that change trust stop here. `list` and `show` go on, so that the user can see
  // what is wrong with the file.
  if (context.set.trustRefused && changesTrust(request->command))
    return refuse(context, *request, "TrustFileRefused", trustFileProblem(context));
  // The search cannot miss, because parse has let through only words from this table.
  return std::ranges::find(handlers, request->command, &std::pair<std::string_view, Handler>::first)
      ->second(context, *request);
}

}  // namespace tarv
