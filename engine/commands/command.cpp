/*
 * Checks a command's arguments against its flag specs and words what is wrong with them.
 * findFlagMistake walks the arguments for flag issues first and, if there are none, walks them
 * again for numbers outside a flag's range. A handler that has refused its arguments calls
 * reportUsageError, which runs that check and writes either a JSON line to `out` or the mistake
 * and the usage line to `err`. checkedFlags picks the flag set for the check and for wantsJson
 * alike, so the two agree on what the command takes.
 */
#include "engine/commands/command.h"

#include <fmt/format.h>

#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/config/values/value_words.h"
#include "native/terminal.h"

namespace tarv::commands {
namespace {

// Both ends are still text, viewed inside the flag's spec; rangeOf gives out a Range only when
// both parse as whole numbers.
struct Range {
  std::string_view low, high;
};

// "--tail <1-1000>" takes 1 to 1000.
std::optional<Range> rangeOf(const args::FlagSpec& flag) {
  // For "--tail <1-1000>" this leaves " <1-1000>", nine characters. Dropping the first two and the
  // last gives "1-1000", which is split at its dash.
  std::string_view value = flag.text.substr(flag.name().size());
  if (!value.starts_with(" <") || !value.ends_with('>')) return {};
  value = value.substr(2, value.size() - 3);
  const std::size_t dash = value.find('-');
  if (dash == value.npos) return {};
  const Range range{value.substr(0, dash), value.substr(dash + 1)};
  // A placeholder that merely contains a dash, such as "<from-to>", is not a range, and its flag
  // goes unchecked here.
  if (!values::parseWholeNumber(range.low) || !values::parseWholeNumber(range.high)) return {};
  return range;
}

// Expects arguments without flag issues: value_or makes an issue look like the end of the
// arguments, so the loop would stop there and miss later numbers.
std::optional<std::string> findNumberOutOfRange(args::ArgCursor cursor) {
  while (const auto arg = cursor.next().value_or(std::nullopt)) {
    const auto range = arg->flag ? rangeOf(*arg->flag) : std::nullopt;
    if (!range) continue;
    const auto number = values::parseWholeNumber(arg->text);
    // Both ends are allowed: with 1 to 1000, 1 and 1000 pass, while 0, 1001 and text that is no
    // whole number are refused. The ends can be dereferenced because rangeOf has already parsed
    // them.
    if (!number || *number < *values::parseWholeNumber(range->low) ||
        *number > *values::parseWholeNumber(range->high)) {
      return fmt::format("{} takes a whole number from {} to {}, not {}", arg->flag->name(), range->low,
                         range->high, text::sanitized(arg->text));
    }
  }
  return {};
}

// These shape a launch as a whole, so that they stand before the command that launches an agent.
std::string launchFlagHint(std::string_view flag, std::string_view command) {
  for (const std::string_view text :
       {"--context-limit <spec>", "--add-dir <path>", "--no-additional-dirs", "--tool-placement <spec>"}) {
    // A flag without a value has no blank, so find gives npos and substr keeps the whole text.
    if (flag == text.substr(0, text.find(' '))) {
      return fmt::format("; it goes before the command: tarv {} {}", text, command);
    }
  }
  return {};
}

// An empty set means that nothing is checked. The subcommands' flags count only when the command
// has none of its own.
args::FlagSet checkedFlags(const CommandSpec& command) {
  if (command.readsOwnFlags) return {};
  return command.flags.empty() ? command.subcommandFlags : command.flags;
}

}  // namespace

std::optional<std::string> findFlagMistake(const CommandSpec& command, args::Args args) {
  const args::FlagSet flags = checkedFlags(command);
  if (flags.empty()) return {};
  // Kept at the first argument for the second walk; the loop moves a copy.
  const args::ArgCursor start(flags, args, {.dashPositional = command.dashPositional});
  args::ArgCursor cursor = start;
  while (true) {
    const auto arg = cursor.next();
    // The end was reached without a flag issue. Since ranges come second, "--tail 0 --bogus" is
    // reported for --bogus, not for the 0.
    if (arg && !*arg) return findNumberOutOfRange(start);
    if (arg) continue;
    return describeFlagIssue(*cursor.issue(), command.name);
  }
}

std::string describeFlagIssue(const args::FlagIssue& issue, std::string_view command) {
  std::string message = describe(issue);
  // Only these commands get the hint, and only for a flag they don't know; a missing value, say,
  // has nothing to do with where the flag stands.
  const bool launchesAgent = command == "ask" || command == "acp" || command == "pr" || command == "issue";
  if (launchesAgent && issue.kind == args::FlagIssue::Kind::unknown)
    message += launchFlagHint(issue.flag, command);
  return message;
}

bool wantsJson(const CommandCall& call) {
  return hasJsonFlag(checkedFlags(call.command), call.args);
}

Result<> writeUsageLine(const CommandCall& call) {
  return call.err.write(fmt::format("usage: tarv {}\n", call.command.usage));
}

Result<> tellFailure(const CommandCall& call, std::string_view message) {
  return call.err.write(fmt::format("tarv {}: {}\n", call.command.name, message));
}

Result<> reportFailure(const CommandCall& call, Error code, std::string_view message) {
  return wantsJson(call) ? output::printErrorLine(call.out, call.command.name, code, message)
                         : tellFailure(call, message);
}

// Looks through the arguments again, because the handler passes just an error code. A flag mistake
// found here is more exact than the code, so it goes first.
Result<int> reportUsageError(const CommandCall& call, Error code) {
  const auto mistake = findFlagMistake(call.command, call.args);
  if (wantsJson(call)) {
    const std::string_view text = mistake ? std::string_view(*mistake) : errorSentence(code);
    // With neither a mistake nor a sentence for the code, no JSON is written and the exit status
    // alone tells of the error.
    if (!text.empty()) TRY(output::printErrorLine(call.out, call.command.name, code, text));
    return usageError;
  }
  if (mistake) TRY(tellFailure(call, *mistake));
  TRY(writeUsageLine(call));
  return usageError;
}

std::string_view errorSentence(Error error) {
  switch (error) {
    case Error::DurablePathUnsafe:
    case Error::PrivateStatePermissionsUnsupported:
    case Error::SessionPathUnsafe:
      return "durable session storage is unsafe or does not support required private permissions";
    case Error::HomeNotSet:
      return "HOME is not set to an absolute path";
    case Error::InvalidSessionFormat:
      return "record is corrupt; run `tarv doctor sessions` for recovery guidance";
    case Error::SessionNotFound:
      return "record not found";
    case Error::InvalidSessionId:
      return "invalid session id";
    case Error::SessionBusy:
      return "session is busy or the filesystem cannot provide the required lock";
    case Error::UnsupportedSessionSchema:
      return "record uses an unsupported session version";
    case Error::SessionRecoveryBoundaryInvalid:
      return "no exact trustworthy recovery boundary was found; the source was left unchanged";
    case Error::SessionRecoveryNotNeeded:
      return "recovery was refused because the session has a valid commit boundary; resume it normally";
    case Error::SessionStoreUnavailable:
      return "durable session store is unavailable";
    case Error::NoSavedSessions:
      return "no saved sessions for this workspace";
    case Error::NoReadableSessions:
      return "saved sessions are unreadable; run `tarv doctor sessions` for recovery guidance";
    case Error::NotInTarvSession:
      return "TARV_SESSION_ID is not set, so this command does not run in an tarv session; use tarv session "
             "last or tarv session <id>";
    case Error::InvalidLocalSurfaceArgs:
    case Error::InvalidSlackArguments:
    case Error::InvalidSessionForkArgs:
    case Error::InvalidSessionRecoveryArgs:
    case Error::InvalidSessionDetailArgs:
    case Error::InvalidUsageArgs:
    case Error::InvalidUpgradeArgs:
    case Error::InvalidConfigArgs:
    case Error::InvalidThemeArgs:
    case Error::InvalidResumeArgs:
    case Error::InvalidSessionMigrationArgs:
      return "invalid arguments";
    case Error::UnknownConfigSetting:
      return "unknown setting";
    case Error::WorkspaceConfigWrite:
      return "preferences apply to every workspace, so set and unset don't take --workspace";
    // Callers take the empty text as "no words for this error", so a new error that should be
    // explained needs a case above.
    default:
      return {};
  }
}

bool showsColors() {
  // An empty NO_COLOR counts as not set. An unset TERM differs from "dumb" and so doesn't turn
  // colors off.
  return native::isTerminal(native::StandardStream::output) && env::get("NO_COLOR").value_or("").empty() &&
         env::get("TERM") != "dumb";
}

Result<bool> parseJsonFlagOnly(args::Args args) {
  static constexpr args::FlagSpec flags[] = {{"--json"}};
  args::ArgCursor cursor(flags, args);
  bool json = false;
  while (true) {
    const auto arg = cursor.next();
    // A flag issue and a stray word get the same error; reportUsageError can find the exact flag
    // mistake later.
    if (!arg || (*arg && (*arg)->positional())) return fail(Error::InvalidLocalSurfaceArgs);
    if (!*arg) return json;
    // No name check is needed: the one flag in the set is --json, and positional words have been
    // refused above.
    json = true;
  }
}

}  // namespace tarv::commands
