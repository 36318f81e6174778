/*
 * Turns texts and tool calls into short single lines for the notes. Text passes through
 * appendCollapsed, which squeezes each run of whitespace to one space and stops just past 240
 * bytes, and is then cut and trimmed. toolLines builds the line of a call from its name, the
 * strings in its arguments and what its result tells of failure, exit code and size.
 */
#include "engine/compaction/notes/tool_lines.h"

#include <fmt/format.h>

#include <charconv>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::compaction {
namespace {

constexpr std::size_t longestLine = 240;
constexpr std::size_t longestSummary = 120;
constexpr int deepest = 5;

// Stops only once the line holds 241 bytes, so that excerpt can still tell that a text was longer
// than a limit under 240. The first space parts the text from what the line already holds.
void appendCollapsed(std::string& out, std::string_view text) {
  if (!out.empty() && out.back() != ' ') out += ' ';
  for (const char c : text) {
    if (out.size() > longestLine) return;
    if (!text::isSpace(c))
      out += c;
    else if (!out.empty() && out.back() != ' ')
      out += ' ';
  }
}

// Takes strings alone and passes over keys, numbers and booleans: {"line":3,"names":["a","b"]}
// gives "a b". Strings nested more than four levels deep are left out.
void appendTexts(std::string& out, const json::Value& value, int depth) {
  if (out.size() >= longestLine || depth >= deepest) return;
  if (const std::string* text = value.string()) return appendCollapsed(out, *text);
  if (const json::Array* list = value.array())
    for (const json::Value& element : *list) appendTexts(out, element, depth + 1);
  if (const json::Object* members = value.object())
    for (const json::Member& member : *members) appendTexts(out, member.value, depth + 1);
}

std::string wholeLine(std::string_view collapsed) {
  return std::string(text::trim(utf8::prefix(collapsed, longestLine), " "));
}

// A last line without a line break counts too: "a\nb" is 2 lines, while "a\n" is a single line and
// is given as 2 bytes.
std::string sizeOf(std::string_view result) {
  auto lines = static_cast<std::size_t>(std::ranges::count(result, '\n'));
  if (!result.empty() && result.back() != '\n') ++lines;
  return lines < 2 ? fmt::format("{} bytes", result.size()) : fmt::format("{} lines", lines);
}

std::string lineOf(const CallWork& call) {
  std::string line = call.toolName();
  if (call.call) {
    const std::string summary = summarizeArguments(call.call->text);
    const std::string_view shown = utf8::prefix(summary, longestSummary);
    if (!summary.empty()) line += fmt::format(" {}{}", shown, shown.size() < summary.size() ? "…" : "");
  }
  if (!call.result) return line + " (no result)";
  line += call.result->failed ? " (failed, " : " (";
  if (const auto code = exitCodeIn(call.result->text)) line += fmt::format("exit {}, ", *code);
  return line + sizeOf(call.result->text) + ")";
}

}  // namespace

std::string oneLine(std::string_view text) {
  std::string line;
  appendCollapsed(line, text);
  return wholeLine(line);
}

std::string excerpt(std::string_view text, std::size_t limit) {
  std::string line;
  appendCollapsed(line, text);
  const std::string_view whole = text::trim(line, " ");
  if (whole.size() <= limit) return std::string(whole);
  return std::string(text::trim(utf8::prefix(whole, limit), " ")) + "…";
}

std::string summarizeArguments(std::string_view arguments) {
  std::string line;
  if (const auto value = json::parse(arguments))
    appendTexts(line, *value, 0);
  else
    appendCollapsed(line, arguments);
  return wholeLine(line);
}

// Searches the text instead of parsing it, so JSON that was cut off after the number still works.
// The number must follow the colon directly; null, a space or a value beyond 64 bits gives
// nullopt.
std::optional<std::int64_t> exitCodeIn(std::string_view result) {
  constexpr std::string_view key = "\"exit_code\":";
  const std::size_t at = result.starts_with('{') ? result.find(key) : std::string_view::npos;
  if (at == std::string_view::npos) return std::nullopt;
  std::string_view number = result.substr(at + key.size());
  number = number.substr(0, number.find_first_not_of("-0123456789"));
  std::int64_t code = 0;
  const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), code);
  if (error != std::errc() || end != number.data() + number.size()) return std::nullopt;
  return code;
}

// Lines of the earlier part are taken over as they stand, so the given notes reach just the calls
// in turn.calls. A call without a note gets an empty one.
std::vector<ToolLine> toolLines(const TurnWork& turn, const std::vector<Note>& notes) {
  std::vector<ToolLine> lines;
  if (turn.continues) lines = turn.continues->tools;
  for (const CallWork& call : turn.calls) {
    const auto note = std::ranges::find(notes, call.number, &Note::number);
    lines.push_back({call.number, lineOf(call), note == notes.end() ? "" : note->text});
  }
  return lines;
}

}  // namespace tarv::compaction
