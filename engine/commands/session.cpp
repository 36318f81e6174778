/*
 * Copies a saved session into a new one for `tarv session fork` and turns down other uses of `tarv
 * session`. runSession hands calls whose first argument is "fork" to runFork, which parses the
 * arguments, settles which session to copy, copies it and reports the result. With --json the
 * refusals go to call.out as JSON, otherwise to call.err as text. An error returned from here
 * means that something like writing the output failed; a refused command is a normal return with a
 * failure code.
 */
#include "engine/commands/session.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/files/paths.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/sessions/fork.h"
#include "engine/sessions/list.h"
#include "engine/terminal/table.h"

namespace tarv {
namespace {

struct ForkOptions {
  std::string id;  // empty: the workspace's newest
  bool json = false;
};

// Takes exactly one selector, either a bare argument or the value of --id; a second, an empty or a
// missing one is an error. The first argument is skipped as the word "fork", so the caller must
// have made sure that there is one.
Result<ForkOptions> parseFork(const CommandCall& call) {
  ForkOptions options;
  std::optional<std::string> selector;
  args::ArgCursor cursor(call.command.flags, call.args.subspan(1));
  while (const auto arg = TRY(cursor.next())) {
    if (arg->is("--json")) {
      options.json = true;
    } else if ((arg->positional() || arg->is("--id")) && !selector) {
      selector = text::trim(arg->text);
      if (selector->empty()) return fail(Error::InvalidSessionForkArgs);
      // A bare "last" leaves the id empty, which runFork takes as the newest session. `--id last`
      // keeps the word as a literal id.
      if (arg->is("--id") || *selector != "last") options.id = *selector;
    } else {
      return fail(Error::InvalidSessionForkArgs);
    }
  }
  if (!selector) return fail(Error::InvalidSessionForkArgs);
  return options;
}

// Compares by the real path of the current folder, so entering a workspace through a symbolic link
// finds the same sessions.
Result<std::string> newestSession(sessions::SessionStore& store) {
  const auto page = TRY(sessions::listSessions(store, {.workspace = TRY(fs::realPath(".")), .limit = 1}));
  if (page.sessions.empty()) return fail(Error::NoSavedSessions);
  return page.sessions[0].id;
}

Result<> report(const CommandCall& call, bool json, const std::string& source,
                const sessions::ForkedSession& fork) {
  std::string text;
  if (json) {
    json::JsonWriter out(text);
    out.beginObject().member("kind", "session_fork").member("source_id", source).member("fork_id", fork.id);
    out.member("workspace_root", fork.workspace).member("history_turns", fork.turns);
    out.member("copied_agents", std::uint64_t{0}).member("files_complete", fork.filesComplete).endObject();
    return call.out.write(text += '\n');
  }
  text = fmt::format("[session fork] copied {} to {}\nhistory_turns: {}\n", text::sanitized(source), fork.id,
                     fork.turns);
  if (!fork.filesComplete) text += "warning: some side files could not be copied\n";
  text += terminal::hintLine("Continue it", fmt::format("tarv ask --resume {} \"...\"", fork.id));
  return call.out.write(text);
}

Result<int> runFork(const CommandCall& call) {
  const auto options = parseFork(call);
  if (!options) return commands::reportUsageError(call, Error::InvalidSessionForkArgs);
  // Can be used only after the options are known to be good, since it reads options->json to
  // choose the stream and the form.
  const auto refuse = [&](Error code) -> Result<int> {
    if (options->json)
      TRY(output::printErrorLine(call.out, "session", code, errorMessage(code)));
    else
      TRY(call.err.write(fmt::format("tarv session: {}\n", errorMessage(code))));
    return commands::failed;
  };
  const auto userHome = env::homeDir();
  if (!userHome) return refuse(Error::HomeNotSet);
  const auto store = std::make_shared<sessions::SessionStore>(*userHome);
  const auto source = options->id.empty() ? newestSession(*store) : Result<std::string>(options->id);
  if (!source) return refuse(source.error());
  const auto fork = sessions::forkSession(store, *source);
  // The id is what the copy was asked for, so InvalidArgument is reported as a bad session id.
  if (!fork) return refuse(fork.error() == Error::InvalidArgument ? Error::InvalidSessionId : fork.error());
  TRY(report(call, options->json, *source, *fork));
  return commands::succeeded;
}

}  // namespace

Result<int> runSession(const CommandCall& call) {
  if (!call.args.empty() && std::string_view(call.args[0]) == "fork") return runFork(call);
  // Checked before the refusal below, so a mistyped flag is reported as a usage error.
  if (commands::findFlagMistake(call.command, call.args))
    return commands::reportUsageError(call, Error::InvalidLocalSurfaceArgs);
  constexpr std::string_view missing = "only \"session fork\" is available yet";
  if (commands::wantsJson(call))
    TRY(output::printErrorLine(call.out, "session", Error::Unimplemented, missing));
  else
    TRY(call.err.write(fmt::format("tarv session: {}\n", missing)));
  return commands::failed;
}

}  // namespace tarv
