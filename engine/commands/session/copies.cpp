// tarv session fork and recover: a new session with the turns of another one.
#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/session/request.h"
#include "engine/sessions/copy.h"
#include "engine/sessions/open.h"
#include "engine/terminal/table.h"

namespace tarv::session_cli {
namespace {

std::string forkJson(const std::string& source, const sessions::SessionCopy& copy) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "session_fork").member("source_id", source).member("fork_id", copy.id);
  out.member("workspace_root", copy.workspace).member("history_turns", copy.turns);
  out.member("copied_agents", copy.agents).member("files_complete", copy.filesComplete).endObject();
  return line += '\n';
}

// The status tells a program whether the side files came along too; the copy exists in both cases.
std::string recoveryJson(const std::string& source, const sessions::SessionCopy& copy) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "session_recovery").member("source_id", source);
  out.member("recovered_id", copy.id);
  out.member("status", copy.filesComplete ? "recovered" : "recovered_with_unverified_artifacts");
  out.member("history_turns", copy.turns)
      .member("permission_rules_dropped", copy.permissionsDropped)
      .endObject();
  return line += '\n';
}

// The text for both commands, with a line for agents only if some were copied. The prompts of
// damaged turns, cut to one short line each, appear here but not in the JSON.
std::string reportText(std::string_view form, const std::string& source, const sessions::SessionCopy& copy) {
  std::string text = fmt::format("[session {}] copied {} to {}\nhistory_turns: {}\n", form,
                                 text::sanitized(source), copy.id, copy.turns);
  if (copy.agents > 0) text += fmt::format("copied_agents: {}\n", copy.agents);
  if (!copy.filesComplete) text += "warning: some side files could not be copied\n";
  if (copy.permissionsDropped)
    text += "warning: saved permission rules could not be read and were not copied\n";
  for (const std::string& prompt : copy.damagedTurns)
    text += fmt::format("warning: something is missing in the turn \"{}\"\n",
                        text::collapseToOneLine(prompt, 100));
  return text + terminal::hintLine("Continue it", fmt::format("tarv ask --resume {} \"...\"", copy.id));
}

// What sets fork and recover apart; run does the rest for both. The pointer types are taken from
// the fork functions, so the recovery functions must have the same signatures.
struct Form {
  std::string_view word;
  Error usageError;
  decltype(sessions::forkSession)* copy;
  decltype(forkJson)* json;
  // Whether "last" stands for the latest session of the current folder. Otherwise the word is
  // passed on as an id like any other.
  bool knowsLast;
};

// Skips the first argument, the subcommand's own word, so the callers must pass at least that one.
Result<int> run(const CommandCall& call, const Form& form) {
  const auto request = parseRequest(call, call.args.subspan(1));
  // --tail belongs to the shared request syntax but has no meaning for a copy, so it is a usage
  // error here.
  if (!request || request->tail) return commands::reportUsageError(call, form.usageError);
  const auto userHome = env::homeDir();
  if (!userHome) return refuse(call, request->json, Error::HomeNotSet);
  const auto store = std::make_shared<sessions::SessionStore>(*userHome);
  std::string source = request->selector;
  if (form.knowsLast && request->asksFor("last")) {
    const auto latest = sessions::latestSession(*store, TRY(fs::realPath(".")));
    if (!latest) return refuse(call, request->json, latest.error());
    // From here on the real id replaces "last", so the copy, the report and any error message name
    // the session itself.
    source = latest->id;
  }
  const auto copy = form.copy(store, source);
  if (!copy) {
    // The error goes out under the code that commands use, while the message is made from the
    // original error and the source.
    return refuse(call, request->json, errorName(commandError(copy.error())),
                  describeError(copy.error(), source));
  }
  TRY(call.out.write(request->json ? form.json(source, *copy) : reportText(form.word, source, *copy)));
  return commands::succeeded;
}

}  // namespace

Result<int> runFork(const CommandCall& call) {
  return run(call, {"fork", Error::InvalidSessionForkArgs, sessions::forkSession, forkJson, true});
}

Result<int> runRecover(const CommandCall& call) {
  // The word is "recovery" because it is printed as the heading, "[session recovery]".
  return run(call,
             {"recovery", Error::InvalidSessionRecoveryArgs, sessions::recoverSession, recoveryJson, false});
}

}  // namespace tarv::session_cli
