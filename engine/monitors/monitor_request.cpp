#include "engine/monitors/monitor_request.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/number.h"
#include "engine/base/text/regex.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

constexpr std::size_t maxTextBytes = 4096, maxUntilBytes = 1024, maxLabelBytes = 48;
constexpr std::uint64_t shortestMs = 30'000, longestMs = 2'592'000'000;

// Also the word "null" counts as absent.
std::string meant(tools::Arguments& arguments, std::string_view name) {
  std::string text = arguments.optionalText(name).value_or("");
  return text::equalsIgnoreCase(text::trim(text, text::wideBlanks), "null") ? std::string() : text;
}

std::string adviceFor(regex::ErrorKind kind) {
  using enum regex::ErrorKind;
  switch (kind) {
    case inlineFlags:
      return " Matching is case-sensitive, so list the cases instead, such as error|Error|ERROR or "
             "[Ee]rror.";
    case wordBoundary:
      return " until matches anywhere in a line, so drop it, or use a class such as [^A-Za-z0-9_].";
    case countedRepetition:
      return " Repeat the atom instead, such as [0-9][0-9] for [0-9]{2} or [0-9][0-9][0-9]+ for [0-9]{3,}.";
    case lookaround:
      return " Match the lines you want directly, such as status=[^2] or status=2[^0].";
    default:
      return " Write the repeated text out instead, such as (ab)ab for (ab)\\1.";
  }
}

// What is wrong with a pattern, and what to write instead.
std::string mistakeIn(std::string_view pattern, const regex::SyntaxError& error) {
  const std::string part = text::collapseToOneLine(pattern.substr(error.position, error.length), 16);
  const std::size_t at = error.position;
  using enum regex::ErrorKind;
  switch (error.kind) {
    case unmatchedClose:
      return fmt::format("\"{}\" at byte {} has no matching \"(\". Escape it as \\) to match a literal ).",
                         part, at);
    case unclosedGroup:
      return fmt::format(
          "the \"(\" at byte {} is never closed. Close it, or escape it as \\( to match it literally.", at);
    case unclosedClass:
      return fmt::format(
          "the \"[\" at byte {} is never closed. Close it, or escape it as \\[ to match it literally.", at);
    case nothingToRepeat:
      return fmt::format(
          "\"{0}\" at byte {1} has nothing to repeat. Escape it as \\{0} to match a literal {0}.", part, at);
    case needsEscape:
      return (part.empty() ? fmt::format("the pattern is not valid at byte {}.", at)
                           : fmt::format("\"{}\" at byte {} is not valid.", part, at)) +
             " Escape a literal ( ) [ ] { } * + ? . | ^ $ or \\ with a backslash.";
    default:
      return fmt::format("\"{}\" at byte {} is not supported.{}", part, at, adviceFor(error.kind));
  }
}

void checkUntil(tools::Arguments& arguments, std::string_view pattern) {
  if (pattern.size() > maxUntilBytes) return arguments.refuseField("until", "is longer than 1024 bytes");
  const auto error = regex::diagnose(pattern);
  if (!error) return;
  arguments.refuseField("until",
                        "is not a valid regex: " + mistakeIn(pattern, *error) +
                            " Supported: literals, . [...] [^...] ^ $ ( ) (?:...) | * + ? \\d \\w \\s "
                            "and escapes such as \\. \\(.");
}

void checkStart(tools::Arguments& arguments, MonitorRequest& request) {
  const bool command = !request.command.empty(), prompt = !request.prompt.empty();
  if (command && prompt) return arguments.refuse("start takes either command or prompt, not both.");
  if (!command && !prompt) return arguments.refuse("start requires command, or every with prompt.");
  if (prompt && request.every.empty()) return arguments.refuseField("prompt", "requires \"every\".");
  if (prompt && !request.until.empty())
    return arguments.refuseField("until", "is only for command monitors, not reminders.");
  if (!request.every.empty()) {
    const auto every = monitors::parseEvery(request.every);
    if (!every)
      return arguments.refuseField(
          "every", "must be a whole number and s, m, h, or d between 30s and 30d, such as 5m or 1d.");
    request.everyMs = *every;
  }
  if (request.command.size() > maxTextBytes)
    return arguments.refuse("command is longer than 4096 bytes: put it in a script and run that");
  if (request.prompt.size() > maxTextBytes)
    return arguments.refuseField("prompt", "is longer than 4096 bytes.");
  checkUntil(arguments, request.until);
}

}  // namespace

Result<std::uint64_t> monitors::parseEvery(std::string_view text) {
  text = text::trim(text);
  if (text.size() < 2) return fail(Error::InvalidFormat);
  const std::string_view digits = text.substr(0, text.size() - 1);
  const std::size_t unit = std::string_view("smhd").find(text.back());
  if (unit == std::string_view::npos || !std::ranges::all_of(digits, text::isDigit))
    return fail(Error::InvalidFormat);
  constexpr std::uint64_t unitMs[] = {1000, 60'000, 3'600'000, 86'400'000};
  const auto count = text::parseNumber<std::uint64_t>(digits);
  if (!count || *count > longestMs / unitMs[unit] || *count * unitMs[unit] < shortestMs)
    return fail(Error::OutOfRange);
  return *count * unitMs[unit];
}

MonitorRequest monitors::readRequest(tools::Arguments& arguments) {
  using Action = MonitorRequest::Action;
  MonitorRequest request;
  const std::string action = arguments.text("action");
  if (action == "list") {
    request.action = Action::list;
  } else if (action == "stop") {
    request.action = Action::stop;
  } else if (action != "start") {
    arguments.refuseField("action", "must be start, list, or stop");
  }
  request.command = meant(arguments, "command");
  if (text::trim(request.command).empty()) request.command.clear();
  request.label = arguments.optionalText("label").value_or("");
  request.id = arguments.optionalText("id").value_or("");
  request.until = meant(arguments, "until");
  request.every = text::trim(meant(arguments, "every"));
  request.prompt = meant(arguments, "prompt");
  if (text::trim(request.prompt).empty()) request.prompt.clear();
  if (request.action == Action::stop && request.id.empty())
    arguments.refuse("stop requires the id that start returned");
  if (request.action == Action::start) checkStart(arguments, request);
  for (const std::string* text : {&request.command, &request.prompt}) {
    if (request.label.empty()) request.label = *text;
  }
  request.label = text::collapseToOneLine(request.label, maxLabelBytes);
  return request;
}

}  // namespace tarv
