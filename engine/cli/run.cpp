/*
 * Takes a parsed command line to its exit status. The flags before the command word are checked
 * against the command first, then --version and help are answered, and only then does the
 * command's handler get a CommandCall. A line that asks for an interactive session starts nothing
 * here: it comes back as an Outcome with launch set, for the caller to act on. Failed writes
 * travel up through TRY as errors, while a user's mistakes become a message and a status.
 */
#include "engine/cli/run.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/version.h"
#include "engine/cli/global_flags.h"
#include "engine/cli/help.h"
#include "engine/cli/parse.h"
#include "engine/mods/profiles/find.h"

namespace tarv::cli {
namespace {

bool launchesAgent(Command command) {
  return command == Command::ask || command == Command::acp || command == Command::pr ||
         command == Command::issue;
}

// Whether the flag was given, with or without a value.
bool isGiven(const GlobalFlags& flags, std::string_view name) {
  // Cutting at the equals sign lets --model=m and --model match the same name. Without one, find
  // gives npos and the whole argument is compared.
  return std::ranges::any_of(flags.forwarded,
                             [&](std::string_view arg) { return arg.substr(0, arg.find('=')) == name; });
}

// The first flag in this order that shapes an agent run, as help shows it.
std::string_view findAgentRunFlag(const GlobalFlags& flags) {
  // Read from the parsed run and not by name, because other spellings set the mode too: --auto
  // before pr is reported as --permission-mode <mode>.
  if (flags.run.permissionMode) return "--permission-mode <mode>";
  for (const std::string_view text :
       {"--provider <name>", "--model <id>", "--effort <level>", "--fast", "--no-fast", "--ultrafast",
        "--no-ultrafast", "--provider-order <a,b,...>", "--provider-strict", "--no-provider-strict"}) {
    if (isGiven(flags, text.substr(0, text.find(' ')))) return text;
  }
  return {};
}

// The protocol server takes its speed from before the command too, when nothing else asks for a certain
// model.
bool isServerSpeed(const GlobalFlags& flags) {
  const bool speed = isGiven(flags, "--ultrafast") || isGiven(flags, "--no-ultrafast");
  return speed && !flags.run.provider && !flags.run.model && !flags.run.effort && !isGiven(flags, "--fast") &&
         !flags.run.providerOrder && !flags.run.providerStrict;
}

// Why the flags before the command word don't go with the command; empty when they do.
std::string refuseFlags(Command command, const GlobalFlags& flags) {
  if ((!flags.addDirs.empty() || flags.noAdditionalDirs) && !launchesAgent(command)) {
    return "--add-dir and --no-additional-dirs are only supported for interactive, resume, ask, ACP, PR, and "
           "issue launches";
  }
  // Judged before the other agent-run flags, so --profile p --model m status complains about the
  // profile alone.
  if (flags.run.profile) {
    if (command != Command::ask && command != Command::acp)
      return "--profile applies to interactive sessions";
    return fmt::format("put agent-run flags after the command, as in tarv {} --profile <name>",
                       specOf(command).name);
  }
  const std::string_view flag = findAgentRunFlag(flags);
  if (!flag.empty() && !(command == Command::acp && isServerSpeed(flags))) {
    // The hint to move the flag must not be given to acp together with a provider order or
    // strictness: --ultrafast --provider-strict acp gets the general message below instead.
    const bool takesFlag = command != Command::acp || (!flags.run.providerOrder && !flags.run.providerStrict);
    if (launchesAgent(command) && takesFlag) {
      return fmt::format("put agent-run flags after the command, as in tarv {} {}", specOf(command).name,
                         flag);
    }
    return fmt::format(
        "agent-run flags such as {} apply to a session and to tarv ask, tarv pr, tarv issue, and tarv acp",
        flag.substr(0, flag.find(' ')));
  }
  if (flags.instances) return "--instances applies to interactive sessions";
  if (flags.controlDir) return "--control-dir applies to interactive sessions";
  return {};
}

// Has the signature of a handler, so that run can call it in place of a missing one. Flag mistakes
// are still looked for first and give a usage error, not the plain failed status.
Result<int> reportUnavailable(const CommandCall& call) {
  if (commands::findFlagMistake(call.command, call.args)) {
    return commands::reportUsageError(call, Error::InvalidLocalSurfaceArgs);
  }
  if (commands::wantsJson(call)) {
    TRY(output::printErrorLine(call.out, call.command.name, Error::Unimplemented, "not available yet"));
  } else {
    TRY(call.err.write(fmt::format("tarv {}: not available yet\n", call.command.name)));
  }
  return commands::failed;
}

Result<> warnOfOlderWords(const GlobalFlags& flags, output::Sink& err) {
  const std::string change = toolPlacement::olderWordsText(flags.toolPlacements);
  if (!change.empty()) TRY(err.write(fmt::format("tarv: --tool-placement: {}\n", change)));
  return {};
}

Result<int> run(const CommandRun& line, output::Sink& out, output::Sink& err) {
  TRY(warnOfOlderWords(line.flags, err));
  // Comes before version and help, so --model m --version is refused with status 2 and prints no
  // version.
  const std::string refusal = refuseFlags(line.command, line.flags);
  if (!refusal.empty()) {
    TRY(err.write(fmt::format("tarv: {}\n", refusal)));
    return commands::usageError;
  }
  if (line.action == CommandRun::Action::showVersion) {
    if (line.args.empty()) {
      TRY(out.write(versionLabel(BuildStamp{}) + "\n"));
      return commands::succeeded;
    }
    TRY(err.write("usage: tarv --version\n"));
    return commands::usageError;
  }
  const CommandHandler handler = findHandler(line.command);
  // A help request for mcp is passed on to its handler. While there is no such handler, the
  // general help text answers.
  const bool answersHelpItself = line.command == Command::mcp && handler;
  if (line.action == CommandRun::Action::showHelp && !answersHelpItself) {
    TRY(out.write(commandHelp(specOf(line.command))));
    return commands::succeeded;
  }
  // Lets a handler ask which command words work: a word must be known and have a handler, and mod
  // must also be listed.
  const auto hasCommand = [](std::string_view name) {
    const auto command = findCommand(name);
    return command && findHandler(*command) && (command != Command::mod || isListed(*command));
  };
  return (handler ? handler
                  : reportUnavailable)({specOf(line.command), line.args, line.flags, out, err, hasCommand});
}

}  // namespace

Result<Outcome> runCommandLine(args::Args args, output::Sink& out, output::Sink& err) {
  const auto line = parseCommandLine(args);
  if (const auto* command = std::get_if<CommandRun>(&line)) return Outcome{TRY(run(*command, out, err))};
  if (const auto* launch = std::get_if<Launch>(&line)) {
    TRY(warnOfOlderWords(launch->flags, err));
    if (launch->flags.run.profile) {
      // The profile is loaded only to stop a launch with a bad one; its contents are dropped here.
      // When the current folder can't be resolved, the lookup goes on without it.
      const auto here = fs::realPath(".");
      const auto profile =
          profiles::load(profiles::sourcesOf(env::homeDir(), here ? std::optional(*here) : std::nullopt),
                         *launch->flags.run.profile);
      if (!profile) {
        TRY(err.write(fmt::format("tarv: {}\n", text::sanitized(profile.error().text))));
        return Outcome{commands::failed};
      }
    }
    // LATER: an interactive session also checks the folder to resume; there is none here yet.
    Outcome outcome{.launch = true};
    // A resume request without a text becomes the word last, because an empty resumes stands for a
    // launch that resumes nothing.
    if (launch->resume) outcome.resumes = launch->resume->text.empty() ? "last" : launch->resume->text;
    return outcome;
  }
  TRY(err.write(std::get<UsageError>(line).message));
  return Outcome{commands::usageError};
}

// One sink serves as both outputs, so their texts stand in the order of writing. An error adds its
// name after whatever was written before it, and a launch counts as failed.
int runCaptured(args::Args args, std::string& text) {
  output::TextSink sink(text);
  const auto outcome = runCommandLine(args, sink, sink);
  if (!outcome) {
    text += fmt::format("{}\n", errorName(outcome.error()));
    return commands::failed;
  }
  if (outcome->launch) {
    text += "This command opens an interactive session and cannot run here.\n";
    return commands::failed;
  }
  return outcome->status;
}

}  // namespace tarv::cli
