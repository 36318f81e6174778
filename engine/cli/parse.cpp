/*
 * Sorts a command line into a command to run, an interactive launch or a usage error.
 * parseCommandLine takes the leading flags off, then tests the next word in a fixed order: help
 * request, resume flag, command, version, refused flag, near miss, and at last a prompt. The
 * resume forms meet in launchResumed, which parses the flags around the session name as one line.
 * Errors are returned as finished text, and nothing is printed or run here.
 */
#include "engine/cli/parse.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/cli/global_flags.h"

namespace tarv::cli {
namespace {

using Line = std::variant<CommandRun, Launch, UsageError>;

constexpr std::string_view globalUsage =
    "usage: tarv [--context-limit <spec>] [--add-dir <path>] [--no-additional-dirs] [--tool-placement "
    "<spec>] [--provider <name>] [--provider-order <a,b,...>] [--provider-strict|--no-provider-strict] "
    "[--model <id>] [--effort <level>] [--fast|--no-fast] [--ultrafast|--no-ultrafast] [--permission-mode "
    "<mode>] [--ask] [--auto] [--full-access] [--yolo] [--profile <name>] [--instances <n>] [--control-dir "
    "<path>] [--control-key-fd <n>] <command>\n";

UsageError usageError(std::string_view message) {
  return {fmt::format("tarv: {}\n", message)};
}
// For mistakes in flags, where the usage line helps. Other mistakes go through usageError, whose
// message stands alone.
UsageError flagError(std::string_view message) {
  return {fmt::format("tarv: {}\n{}", message, globalUsage)};
}
UsageError resumeUsage() {
  return {fmt::format("usage: tarv {}\n", specOf(Command::resume).usage)};
}

// The words that are no flags, as they were typed.
std::string joinedWords(args::Args args) {
  std::vector<std::string> words;
  args::ArgCursor cursor(globalFlags(), args);
  while (true) {
    // There are three outcomes: a flag that can't be read is passed over, an empty value is the
    // end of the line, and of the rest only positional words are kept. Reading with globalFlags
    // keeps a flag's value out, so `--model m -- fix it` gives `fix it`.
    const auto arg = cursor.next();
    if (!arg) continue;
    if (!*arg) return fmt::format("{}", fmt::join(words, " "));
    if ((*arg)->positional()) words.push_back(text::sanitized((*arg)->text));
  }
}

UsageError describe(const LineError& error, args::Args line) {
  // Tested first because the hint needs the line itself. The others go from the most exact account
  // to the least: the flag's issue, the message for the code, and the bare name of the error.
  if (error.code == Error::UnquotedPrompt) {
    return usageError(fmt::format("put the prompt in quotes: tarv \"{}\"", joinedWords(line)));
  }
  if (error.issue) return flagError(describe(*error.issue));
  const std::string message = launchOptionMessage(error.code);
  if (!message.empty()) return flagError(message);
  return flagError(fmt::format("could not read the launch options: {}", errorName(error.code)));
}

// A line that asks for a session with a first prompt.
Line launchWithPrompt(args::Args line) {
  auto whole = parseWholeLine(line);
  if (!whole) return describe(whole.error(), line);
  // A prompt that is there but blank is refused, while a missing one, as after a lone `--`, starts
  // a session without a prompt.
  if (whole->prompt && text::trim(*whole->prompt).empty()) return usageError("the prompt is empty");
  return Launch{.flags = std::move(whole->flags), .prompt = whole->prompt.value_or("")};
}

// `word` stands where a command was expected.
UsageError refuseFlag(std::string_view word, args::Args following) {
  if (word == "-p" || word == "--print" || word.starts_with("--print=")) {
    // `--print=` has 8 characters, so `--print=a b` leaves `a b`, while the shorter `-p` and
    // `--print` leave nothing and the next word is tried.
    std::string_view prompt = word.substr(std::min(word.size(), std::size_t{8}));
    if (prompt.empty() && !following.empty() && !following[0].starts_with('-')) prompt = following[0];
    if (prompt.empty()) prompt = "<prompt>";
    return usageError(fmt::format("{} isn't an tarv flag; to run one request and exit, use tarv ask \"{}\"",
                                  text::sanitized(word), text::sanitized(prompt)));
  }
  // The word is read on its own, so that what follows can't serve as its value. If it reads
  // without an issue, it still can't stand here and is reported as unknown.
  args::ArgCursor cursor(startFlags(), {&word, 1});
  const auto read = cursor.next();
  return flagError(
      describe(read ? args::FlagIssue{args::FlagIssue::Kind::unknown, word, {}} : *cursor.issue()));
}

bool isRevision(std::string_view text) {
  return text.size() >= 7 && text.size() <= 64 && std::ranges::all_of(text, text::isHexDigit);
}

// Whether a resume form may take the argument as the session that it names.
bool mayNameSession(args::Args args) {
  // Two dashes mark a launch flag, so `--resume --model m` names no session.
  return !args.empty() && !args[0].starts_with("--");
}

// The line goes on with launch flags and, where the form allows it, a prompt.
Line launchResumed(ResumeTarget target, args::Args leading, args::Args following, bool mayPrompt) {
  // Joins the flags on both sides of the session name, which is left out, so that one parse sees
  // them all. The vector ends with this call, but its elements are views of the caller's
  // characters.
  std::vector<std::string_view> line(leading.begin(), leading.end());
  line.insert(line.end(), following.begin(), following.end());
  auto whole = parseWholeLine(line);
  // A resume form answers several loose words with its own usage, because the usual hint to quote
  // the prompt would drop the session from the suggested line.
  if (!whole && whole.error().code == Error::UnquotedPrompt) return resumeUsage();
  if (!whole) return describe(whole.error(), line);
  if (whole->prompt && !mayPrompt) return resumeUsage();
  return Launch{.flags = std::move(whole->flags), .prompt = whole->prompt.value_or(""), .resume = target};
}

// The same for the session that the user names.
Line launchNamed(std::string_view session, args::Args leading, args::Args following, bool mayPrompt) {
  using Kind = ResumeTarget::Kind;
  const std::string_view name = text::trim(session);
  if (name.empty()) return resumeUsage();
  // Trimming comes first, so `' last '` also means the latest session. Only a leading slash makes
  // a folder; any other name is taken as an id.
  if (name == "last") return launchResumed({Kind::last}, leading, following, mayPrompt);
  return launchResumed({name.starts_with('/') ? Kind::folder : Kind::id, name}, leading, following,
                       mayPrompt);
}

// `tarv --resume ...`, `--continue` and their short forms. `args` begins with the flag.
Line resumeByFlag(args::Args leading, args::Args args) {
  const std::string_view flag = args[0];
  const args::Args rest = args.subspan(1);
  // Must stand before the test for `--resume-`, which would match this word too and give the
  // advice for ids.
  if (flag == "--resume-last") return usageError("--resume-last was removed; use tarv --resume last");
  if (flag.starts_with("--resume-")) return usageError("--resume-<id> was removed; use tarv --resume <id>");
  if (flag == "--continue" || flag == "-c") {
    return launchResumed({ResumeTarget::Kind::continued}, leading, rest, true);
  }
  if (flag.starts_with("--resume=")) return launchNamed(flag.substr(9), leading, rest, true);
  if (mayNameSession(rest)) return launchNamed(rest[0], leading, rest.subspan(1), true);
  // Without a name the flag leaves the choice open, whereas `session resume` without one takes the
  // latest session.
  return launchResumed({ResumeTarget::Kind::unspecified}, leading, rest, true);
}

// `tarv session resume ...`, and the removed `tarv resume ...`, which only an upgrade still uses.
Line resumeByWord(args::Args leading, args::Args args, bool removedWord) {
  // Comes before the refusal of the removed word, since an upgrade may still start `tarv resume
  // <id> --upgrade-relaunch`.
  if (args.size() >= 2 && args[1] == "--upgrade-relaunch") {
    if (args.size() > 3 || (args.size() == 3 && !isRevision(args[2]))) return resumeUsage();
    Line line = launchNamed(args[0], leading, {}, false);
    // An upgrade without a revision sets an empty text, which differs from the unset value of an
    // ordinary launch. A line that launchNamed refused holds no Launch and is returned as it is.
    if (Launch* launch = std::get_if<Launch>(&line)) launch->relaunchedBy = args.size() == 3 ? args[2] : "";
    return line;
  }
  if (removedWord) {
    return usageError(
        "tarv resume was removed; use tarv --resume [last|<id>] or tarv session resume [last|<id>]");
  }
  if (!args.empty() && args[0] == "--resume") {
    return UsageError{"tarv session resume: --resume --last was removed; use tarv session resume last\n"};
  }
  if (!args.empty() && args[0] == "--id") {
    return UsageError{"tarv session resume: --id was removed; use tarv session resume <id>\n"};
  }
  if (mayNameSession(args)) return launchNamed(args[0], leading, args.subspan(1), false);
  return launchResumed({ResumeTarget::Kind::last}, leading, args, false);
}

bool isResumeFlag(std::string_view word) {
  // The dash is required because findCommand also gives Command::resume for the plain word
  // `resume`, which belongs to resumeByWord.
  return word.starts_with("--resume=") || word.starts_with("--resume-") ||
         (word.starts_with('-') && findCommand(word) == Command::resume);
}

}  // namespace

Line parseCommandLine(args::Args args) {
  auto leading = parseLeadingFlags(args);
  if (!leading) return describe(leading.error(), args);
  const args::Args rest = leading->rest;
  if (rest.empty()) return Launch{.flags = std::move(leading->flags)};

  const std::string_view word = rest[0];
  const args::Args following = rest.subspan(1);
  const args::Args flags = args.first(args.size() - rest.size());
  // Moves the leading flags out, so it may be called once at most; every use returns its result at
  // once.
  const auto run = [&](Command command, CommandRun::Action action) {
    return CommandRun{command, action, following, std::move(leading->flags)};
  };
  if (const auto command = findHelpRequest(rest)) return run(*command, CommandRun::Action::showHelp);
  if (isResumeFlag(word)) return resumeByFlag(flags, rest);
  if (const auto command = findCommand(word)) {
    if (command == Command::resume) return resumeByWord(flags, following, true);
    if (command == Command::session && !following.empty() && following[0] == "resume") {
      return resumeByWord(flags, following.subspan(1), false);
    }
    return run(*command, CommandRun::Action::run);
  }

  if (word == "--version" || word == "-v") return run(Command::help, CommandRun::Action::showVersion);
  if (word == "setup") return usageError("tarv setup was removed; use tarv login quorvel --api-key");
  // A lone `--` is let through, as it announces a prompt that may itself begin with a dash: `--
  // --fast` starts a session with the prompt `--fast`.
  if (word.starts_with('-') && word != "--") return refuseFlag(word, following);
  // A near miss is refused instead of being sent as a prompt: `staus` is told about `status`,
  // while `zzzz` resembles nothing and becomes a prompt. The advice on quotes is added only if
  // another plain word follows.
  if (const std::string_view meant = suggestCommand(word); word != "--" && !meant.empty()) {
    return usageError(fmt::format("unknown command {} (did you mean {}?){}", text::sanitized(word), meant,
                                  following.empty() || following[0].starts_with('-')
                                      ? ""
                                      : "; put a prompt of several words in quotes"));
  }
  // Takes the whole line, not the rest, because parseWholeLine has to read the leading flags again
  // together with those after the prompt.
  return launchWithPrompt(args);
}

}  // namespace tarv::cli
