/*
 * Turns a query text into steps and writes single steps back as text. Parsing takes one step at a
 * time off the front of the text, and a step is either a key or an index; any step that cannot be
 * read makes the whole path invalid. Number-like names count as indexes unless they are quoted in
 * brackets.
 */
#include "engine/code/json_path.h"

#include <fmt/format.h>

#include <charconv>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"

namespace tarv::code_tools {
namespace {

// "+7" and "1_000" are numbers too.
std::optional<std::uint64_t> readNumber(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  // Underscores may stand inside but not at the ends, so "_1" stays a name.
  if (text.starts_with('_') || text.ends_with('_')) return std::nullopt;
  std::string digits(text);
  std::erase(digits, '_');
  std::uint64_t number = 0;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, number);
  // An empty text, a minus sign, a letter or a number too large for 64 bits all end here. For a
  // bare name that means it becomes a key instead.
  if (error != std::errc() || stop != end) return std::nullopt;
  return number;
}

// Takes ["key"] off the text; a backslash makes the character after it part of the key.
std::optional<std::string> takeQuotedKey(std::string_view& text) {
  // The caller has already seen the bracket and the quote, so text[1] exists.
  const char quote = text[1];
  std::string key;
  for (std::size_t i = 2; i < text.size(); ++i) {
    if (text[i] == quote) {
      if (!text.substr(i + 1).starts_with(']')) return std::nullopt;
      text.remove_prefix(i + 2);
      return key;
    }
    // Steps over the backslash so that the next line adds the character behind it, even a quote:
    // ["a\"b"] gives a"b. A backslash at the very end leaves the key open.
    if (text[i] == '\\' && ++i == text.size()) break;
    key += text[i];
  }
  return std::nullopt;
}

std::optional<JsonStep> takeStep(std::string_view& text) {
  if (text.starts_with("[\"") || text.starts_with("['")) return takeQuotedKey(text);
  if (text.starts_with('[')) {
    const std::size_t close = text.find(']');
    if (close == text.npos) return std::nullopt;
    // Spaces around the number are allowed, as in [ 3 ]. Anything else that is no number refuses
    // the path; it does not become a key.
    const auto number = readNumber(text::trim(text.substr(1, close - 1), " "));
    text.remove_prefix(close + 1);
    return number;
  }
  const std::string_view name = text.substr(0, text.find_first_of(".["));
  text.remove_prefix(name.size());
  // items.7 means the same as items[7]. A member called 7 has to be written ["7"].
  if (const auto number = readNumber(name)) return *number;
  return std::string(name);
}

}  // namespace

std::optional<std::vector<JsonStep>> parseJsonPath(std::string_view path) {
  path = text::trim(path);
  // The leading $ and dot are both optional, so $.a, .a and a are one path, and $ alone gives no
  // steps.
  if (path.starts_with('$')) path.remove_prefix(1);
  if (path.starts_with('.')) path.remove_prefix(1);
  std::vector<JsonStep> steps;
  while (!path.empty()) {
    if (path.starts_with('.')) {
      path.remove_prefix(1);
      // A dot must lead to a name, which refuses "a.", "a..b" and "a.[0]".
      if (path.empty() || path[0] == '.' || path[0] == '[') return std::nullopt;
    }
    auto step = takeStep(path);
    if (!step) return std::nullopt;
    steps.push_back(std::move(*step));
  }
  return steps;
}

void writeJsonStep(std::string& out, const JsonStep& step) {
  if (const auto* number = std::get_if<std::uint64_t>(&step)) {
    out += fmt::format("[{}]", *number);
    return;
  }
  const std::string& key = std::get<std::string>(step);
  // Other keys, the empty one among them, are written in quotes and brackets, since a dot or
  // bracket in a bare key would be read as the start of a new step.
  const bool plain =
      !key.empty() && std::ranges::all_of(key, [](char c) { return text::isNameChar(c) || c == '$'; });
  if (plain) {
    out.append(".").append(key);
  } else {
    out += '[';
    json::writeString(out, key);
    out += ']';
  }
}

}  // namespace tarv::code_tools
