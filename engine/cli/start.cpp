/*
 * Carries the engine from the process's arguments to its exit status. engineMain first prepares
 * the process itself, then takes out the language option, sets up home and log, and hands the
 * remaining words to run. That function answers help and a few special cases and leaves the rest
 * to runCommandLine; a launch that comes back ends with a message, as there is no interactive
 * session here. Errors that nobody handled on the way end in reportError.
 */
#include "engine/cli/start.h"

#include <fmt/format.h>

#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/cli/catalogue.h"
#include "engine/cli/help.h"
#include "engine/cli/language.h"
#include "engine/cli/report.h"
#include "engine/cli/run.h"
#include "engine/config/values/value_words.h"
#include "engine/mcp/owner/owner.h"
#include "native/job.h"
#include "native/paths.h"
#include "native/pipes.h"
#include "native/process.h"

namespace tarv::cli {
namespace {

// Takes the `--lang` options before the command word out of the arguments and answers the last one.
std::string_view takeLanguageOption(std::vector<std::string_view>& args) {
  std::string_view language;
  std::vector<std::string_view> kept;
  for (std::size_t i = 0; i < args.size(); ++i) {
    // From the command word or a bare -- on, everything is kept as it is, so a later --lang
    // belongs to the command: --lang de ask --lang=fr answers de and leaves ask --lang=fr.
    if (args[i] == "--" || findCommand(args[i])) {
      kept.insert(kept.end(), args.begin() + static_cast<std::ptrdiff_t>(i), args.end());
      break;
    }
    // A --lang at the very end has no value and is kept, so the parser gets to see it. Otherwise
    // the next argument is skipped with it, even if it is a command word.
    if (args[i] == "--lang" && i + 1 < args.size()) {
      language = args[++i];
    } else if (args[i].starts_with("--lang=")) {
      language = args[i].substr(7);
    } else {
      kept.push_back(args[i]);
    }
  }
  args = std::move(kept);
  return language;
}

std::size_t terminalWidth() {
  const auto width = values::parseWholeNumber(text::trim(env::get("COLUMNS").value_or(""), " \t"));
  // An unset, unreadable or zero COLUMNS gives 80.
  return width && *width > 0 ? *width : 80;
}

bool isHelpWord(std::string_view word) {
  return findCommand(word) == Command::help;
}

Result<int> run(args::Args args, output::Sink& out, output::Sink& err) {
  if (!args.empty() && isHelpWord(args[0])) {
    // A lone help word, and help asked about itself, both lead to the top usage.
    const auto command = args.size() > 1 ? findCommand(args[1]) : Command::help;
    if (!command) {
      TRY(err.write(fmt::format("tarv: unknown command {}\n", text::sanitized(args[1]))));
      return 2;
    }
    TRY(out.write(*command == Command::help ? topUsage(terminalWidth()) : commandHelp(specOf(*command))));
    return 0;
  }
  if (!args.empty() && (args[0] == "tides" || args[0] == "crew")) {
    // LATER: scheduled prompts and crew mates.
    TRY(err.write(fmt::format("tarv {}: not available yet\n", args[0])));
    return 1;
  }
  // Checked after help, so help still works with a wrong value. An unset variable counts as local.
  const std::string_view mode = env::get("TARV_AUTH_MODE").value_or("local");
  if (mode != "local" && mode != "host-managed") {
    TRY(err.write("tarv: TARV_AUTH_MODE must be local or host-managed\n"));
    return 1;
  }
  const Outcome outcome = TRY(runCommandLine(args, out, err));
  if (!outcome.launch) return outcome.status;
  // Ends a launch quietly once the line has been parsed and its profile checked. Any value of the
  // variable will do.
  if (env::get("TARV_BENCH")) return 0;
  const std::string instead =
      outcome.resumes.empty() ? "tarv ask"
                              : fmt::format("tarv ask --resume {} \"...\"", text::sanitized(outcome.resumes));
  TRY(err.write(
      fmt::format("tarv: the terminal interface is not available on Linux yet. Use the Tarv app, or run "
                  "a command such as `{}`.\n",
                  instead)));
  return 1;
}

// A desktop that ends in any way takes its engines along.
void endWithParent() {
  constexpr const char* variable = "TARV_PARENT_PID";
  const auto pid = values::parseWholeNumber(env::get(variable).value_or(""), INT32_MAX);
  // Removed as soon as it is read, so processes started later don't inherit it and watch the wrong
  // parent.
  env::remove(variable);
  // Process 1 is the system's init and 0 is no single process, so neither can be the desktop. The
  // limit given above makes the cast to int lossless.
  if (!pid || *pid < 2) return;
  // Static, so the watch lasts until the process ends and not just until this function returns.
  static std::optional<native::ParentWatch> watch;
  watch.emplace(static_cast<int>(*pid));
}

}  // namespace

int engineMain(int argumentCount, char** arguments) {
  // These steps change the whole process and come before any argument is parsed or any output
  // written. Keep new work below them.
  native::answerAsKeeper(argumentCount, arguments);
  native::holdClosedStreams();
  native::ignoreBrokenPipes();
  env::remove("OSC7577_TOKEN");
  endWithParent();

  output::Sink& err = output::standardError();
  try {
    // The program name is skipped. With an argument count of 0 the minimum is 0 too, and the list
    // is empty instead of starting past its end.
    std::vector<std::string_view> args(arguments + std::min(argumentCount, 1), arguments + argumentCount);
    const std::string_view language = takeLanguageOption(args);
    if (const std::string_view refusal = home::useEnvironment(); !refusal.empty()) {
      (void)err.write(fmt::format("tarv: {}\n", refusal));
      return 1;
    }
    log::initFromEnvironment();
    // Two internal words with exactly one argument each bypass the command parser and the choice
    // of language.
    if (args.size() == 2 && args[0] == mcp_owner::startWord) return mcp_owner::start(args[1]);
    if (args.size() == 2 && args[0] == mcp_owner::runWord) return mcp_owner::run(args[1]);
    chooseLanguage(language);
    const auto status = run(args, output::standardOutput(), err);
    return status ? *status : reportError(status.error(), err);
  } catch (const std::bad_alloc&) {
    return reportError(Error::OutOfMemory, err);
  }
}

}  // namespace tarv::cli
