/*
 * Chooses a fixed text of advice from how a command ended, or an empty one. Output that is
 * incomplete, a lost command and one that was not started are settled by the result's fields
 * alone. The output is searched only when the command exited with a code other than 0: first for a
 * syntax error from a shell, then for a usage message.
 */
#include "engine/shell/retry_guidance.h"

#include "engine/base/text/text.h"
#include "engine/shell/session_result.h"
#include "native/paths.h"

namespace tarv::shell {

namespace {

constexpr std::string_view incomplete =
    "Command output is incomplete. Inspect external state and available output before retrying; do not "
    "blindly rerun a command that may have changed state.";
constexpr std::string_view lost =
    "Execution status is indeterminate. Inspect external state before retrying; do not blindly rerun a "
    "command that may have changed state.";
constexpr std::string_view notStarted =
    "The system could not start the command, so nothing ran. Try it again in a moment; if that fails too, tell "
    "the user.";
constexpr std::string_view unparsedLine =
    "The shell could not parse this command (unmatched quote or syntax error). This shell runs a command "
    "line by line, so other lines may already have run. Check the output, then submit a corrected command "
    "instead of rerunning the same text, without repeating side effects that already happened.";
constexpr std::string_view unparsedWhole =
    "The shell could not parse this command (unmatched quote or syntax error), so nothing executed. Rewrite "
    "the command with corrected quoting or escaping and submit the full corrected command instead of "
    "rerunning the same text.";
constexpr std::string_view usage =
    "The command exited with a usage error (missing or invalid arguments). Rebuild the command with the "
    "required arguments explicitly set, then submit the corrected command instead of rerunning it unchanged.";

// wholeCommand stands for a shell whose syntax error means that nothing ran, lineByLine for one
// that may have run the lines before it.
enum class Speaker { other, wholeCommand, lineByLine };

// Which shell a line of output comes from, by what stands before its first colon.
Speaker speakerOf(std::string_view line) {
  std::size_t colon = line.find(':');
  if (colon == line.npos) return Speaker::other;
  std::string_view prefix = line.substr(0, colon);
  // Ordinary text before a colon, such as "In this file: syntax error", is not taken for a shell.
  if (prefix.empty() || prefix.contains(' ')) return Speaker::other;
  if (prefix == "(eval)") return Speaker::wholeCommand;
  if (prefix == "/dev/fd/0" && line.substr(colon + 1).starts_with(" eval:")) return Speaker::lineByLine;
  std::string_view name = prefix.substr(prefix.rfind('/') + 1);
  if (name == "zsh") return Speaker::wholeCommand;
  return name == "bash" || name == "sh" || name == "dash" ? Speaker::lineByLine : Speaker::other;
}

bool tellsParseError(std::string_view line) {
  if (text::containsIgnoreCase(line, "condition expected")) return false;
  for (std::string_view sign : {"unmatched", "unexpected EOF while looking for matching", "syntax error",
                                "parse error", "unterminated quoted string"}) {
    if (text::containsIgnoreCase(line, sign)) return true;
  }
  return false;
}

std::string_view parseError(const SessionResult& result) {
  // Whether the output holds every byte that both streams wrote. If not, something that ran may
  // have printed what is missing here.
  bool all = result.standardOutputBytes + result.standardErrorBytes == result.output.size();
  for (std::string_view rest = result.output; !rest.empty();) {
    std::string_view line = text::trim(text::next(rest, '\n'));
    Speaker speaker = speakerOf(line);
    if (speaker == Speaker::other || !tellsParseError(line)) continue;
    if (speaker == Speaker::lineByLine) return unparsedLine;
    // That nothing executed is claimed only when the error is the whole output; any other output
    // may come from a part that ran.
    if (all && text::trim(result.output) == line) return unparsedWhole;
  }
  return {};
}

std::string_view usageError(std::string_view output) {
  // Looks at the first four lines that aren't blank.
  for (int lines = 0; !output.empty() && lines < 4;) {
    std::string_view line = text::trim(text::next(output, '\n'));
    if (line.empty()) continue;
    if (text::startsWithIgnoreCase(line, "usage:")) return usage;
    ++lines;
  }
  return {};
}

}  // namespace

std::string_view retryGuidance(const SessionResult& result) {
  // Comes before the state, so a lost command whose output is incomplete gets this text.
  if (result.incomplete) return incomplete;
  if (result.state == SessionResult::State::lost) return lost;
  if (result.state == SessionResult::State::notStarted) return notStarted;
  bool failed = result.state == SessionResult::State::completed && result.end &&
                result.end->kind == process::ExitStatus::Kind::exited && result.end->value != 0;
  if (!failed) return {};
  std::string_view guidance = parseError(result);
  return guidance.empty() ? usageError(result.output) : guidance;
}

}  // namespace tarv::shell
