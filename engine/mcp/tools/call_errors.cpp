/*
 * Turns a server's refusal of a call's arguments into one short line that says which argument was
 * wrong. describeCallError() strips the attached data, then tries two message forms: validation
 * lines first, and a JSON list of issues if those give nothing. Both readers feed the same
 * Findings, which words and limits the result. Texts that don't begin with the expected error are
 * left to the caller.
 */
#include "engine/mcp/tools/call_errors.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"

namespace tarv::mcp_tools {
namespace {

constexpr std::string_view rejection = "MCP protocol error -32602: ";
constexpr std::size_t mostFindings = 3;

std::string_view phraseOf(std::string_view type) {
  constexpr std::pair<std::string_view, std::string_view> phrases[] = {
      {"string", "a string"},   {"number", "a number"}, {"integer", "an integer"},
      {"boolean", "a boolean"}, {"array", "an array"},  {"object", "an object"}};
  for (const auto& [name, phrase] : phrases) {
    if (name == type) return phrase;
  }
  // An unknown type is shown as the server wrote it.
  return type;
}

// What stands between two marks; nothing when one is missing.
std::optional<std::string_view> between(std::string_view text, std::string_view begin, std::string_view end) {
  const std::size_t from = text.find(begin);
  if (from == text.npos) return std::nullopt;
  text.remove_prefix(from + begin.size());
  const std::size_t to = text.find(end);
  return to == text.npos ? std::nullopt : std::optional(text.substr(0, to));
}

// `integer`, `"integer"` or `["string","null"]`, followed by anything.
std::string_view wantedType(std::string_view text) {
  text = text::trim(text);
  if (text.starts_with('"')) return between(text, "\"", "\"").value_or("");
  // Without a closing bracket, npos + 1 is 0, and the empty result makes the caller skip the line.
  if (text.starts_with('[')) return text.substr(0, text.find(']') + 1);
  return text.substr(0, text.find_first_of("\t\r ,;"));
}

// "user/properties/age" as "user.age".
std::string dotted(std::string_view path) {
  constexpr std::string_view step = "/properties/";
  std::string out;
  // For "user/properties/age" the loop appends "user" and a dot and leaves "age", which is added
  // after it.
  for (std::size_t at; (at = path.find(step)) != path.npos; path.remove_prefix(at + step.size()))
    out.append(path.substr(0, at)) += '.';
  return out.append(path);
}

class Findings {
 public:
  // True only after a fourth finding, not the third, so that add() gets the chance to write "; and
  // more".
  bool full() const { return count_ > mostFindings; }
  void add(std::string_view path, std::string_view received, std::string_view expected) {
    if (++count_ > mostFindings) {
      text_ += "; and more";
      return;
    }
    text_ += count_ == 1 ? "arguments rejected: " : "; ";
    // Some issues don't say what was received; then only the wanted type is named.
    text_ += received.empty()
                 ? fmt::format("{} must be {}", path, phraseOf(expected))
                 : fmt::format("{} is {}, the schema wants {}", path, phraseOf(received), phraseOf(expected));
  }
  std::string take() { return std::move(text_); }

 private:
  std::size_t count_ = 0;
  std::string text_;
};

// validating /properties/user/properties/age: has type "string", want number
void readValidationLines(std::string_view message, Findings& findings) {
  constexpr std::string_view mark = "validating /properties/";
  for (std::size_t at; !findings.full() && (at = message.find(mark)) != message.npos;) {
    // Moving past the mark before anything else ensures that the loop gets ahead even when a line
    // is skipped.
    message.remove_prefix(at + mark.size());
    const std::string_view line = message.substr(0, message.find('\n'));
    const std::size_t colon = line.find(": ");
    if (colon == line.npos) continue;
    const auto received = between(line.substr(colon), "has type \"", "\"");
    const std::size_t want = line.find(", want ", colon);
    if (!received || want == line.npos) continue;
    // 7 is the length of ", want ". In the example above, what follows gives "number".
    const std::string_view expected = wantedType(line.substr(want + 7));
    if (expected.empty()) continue;
    findings.add(dotted(line.substr(0, colon)), *received, expected);
  }
}

std::string pathOf(const json::Value& issue) {
  std::string path;
  const json::Value* steps = issue.find("path");
  // A missing path or one that isn't a list counts as empty. The conditional yields a temporary,
  // which the loop keeps alive.
  for (const json::Value& step : steps && steps->array() ? *steps->array() : json::Array()) {
    if (step.integer())
      path += fmt::format("[{}]", *step.integer());
    else if (step.string())
      path += (path.empty() ? "" : ".") + *step.string();
  }
  // The path ["items",0,"qty"] gives "items[0].qty"; an empty one means the arguments as a whole.
  return path.empty() ? "the arguments object" : path;
}

// [{"expected":"number","received":"string","path":["items",0,"qty"]}]
void readIssues(std::string_view message, Findings& findings) {
  // The list may stand amid other text, so everything from the first "[" to the last "]" is tried
  // as JSON.
  const std::size_t from = message.find('['), to = message.rfind(']');
  if (from == message.npos || to == message.npos || to < from) return;
  const auto issues = json::parse(message.substr(from, to + 1 - from), 128);
  if (!issues || !issues->array()) return;
  for (const json::Value& issue : *issues->array()) {
    const std::string_view expected = json::textMember(issue, "expected");
    // An issue without an expected type, such as a failed range check, has nothing to report here.
    if (!expected.empty() && !findings.full())
      findings.add(pathOf(issue), json::textMember(issue, "received"), expected);
  }
}

}  // namespace

std::string_view withoutData(std::string_view text) {
  constexpr std::string_view mark = "; data=", cut = "\n... [tool result truncated for ";
  if (!text.starts_with("MCP protocol error ")) return text;
  // Both the ending and the beginning of the truncation note must be there, or the text counts as
  // whole.
  const bool wasCut = text.ends_with(" bytes]\n") && text.rfind(cut) != text.npos;
  const std::string_view whole = wasCut ? text.substr(0, text.rfind(cut)) : text;
  // The message itself may contain the mark, so each is tried until JSON follows: of "a; data=b;
  // data={}" the part "a; data=b" remains.
  for (std::size_t at = 0; (at = whole.find(mark, at)) != whole.npos; ++at) {
    const std::string_view data = whole.substr(at + mark.size());
    // Of data that was cut nobody can tell more than how it begins.
    const bool isJson = wasCut ? !data.empty() && text::isOneOf(data.substr(0, 1), {"{", "[", "\""})
                               : json::parse(data).has_value();
    if (isJson) return whole.substr(0, at);
  }
  return text;
}

std::optional<std::string> describeCallError(std::string_view text) {
  if (!text.starts_with(rejection)) return std::nullopt;
  // The prefix contains neither mark, so it survives withoutData() whole and can be removed by its
  // length.
  const std::string_view message = withoutData(text).substr(rejection.size());
  Findings findings;
  readValidationLines(message, findings);
  std::string found = findings.take();
  if (found.empty()) {
    // The same Findings can be used again, because an empty text means that nothing was counted
    // yet.
    readIssues(message, findings);
    found = findings.take();
  }
  if (found.empty()) found = "the server rejected the call's parameters (-32602)";
  // Secrets are removed before shortening, since one cut in half might no longer be recognized.
  return text::collapseToOneLine(redact::redactSecrets(found), 240);
}

}  // namespace tarv::mcp_tools
