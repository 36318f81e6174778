/*
 * Turns identifiers, amounts and paths into text for people, and judges whether a file or a text
 * can be shown in a certain way. The functions keep no state and don't call each other, except
 * that display_name spells each piece of an identifier with spell_word. file_url and
 * file_url_to_path are a pair: what the first escapes, the second must decode to the same bytes.
 */
#include "src/text/display.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/base/text/utf8.h"
#include "src/text/words.h"

namespace tarv {

namespace brand {
namespace {

// The table is matched against the whole folded word: "gpt" becomes "GPT", but "GPT4" is not in it
// and becomes "Gpt4".
std::string spell_word(std::string_view word) {
  static constexpr std::pair<std::string_view, std::string_view> fixed[] = {
      {"ai", "AI"}, {"gpt", "GPT"}, {"glm", "GLM"}, {"openai", "OpenAI"}, {"deepseek", "DeepSeek"},
      {"r1", "r1"}, {"v3", "v3"},   {"o3", "o3"},   {"o4", "o4"}};
  const std::string lower = words::folded(word);
  for (const auto& [raw, shown] : fixed) {
    if (raw == lower) return std::string(shown);
  }
  return words::capitalized(lower);
}

}  // namespace

std::string display_name(std::string_view identifier) {
  // Without a slash rfind gives npos, and npos + 1 is 0, so the whole identifier is kept.
  identifier = identifier.substr(identifier.rfind('/') + 1);
  std::string name, previous;
  while (!identifier.empty()) {
    const std::size_t end = std::min(identifier.find_first_of("-_: "), identifier.size());
    const std::string_view piece = identifier.substr(0, end);
    identifier.remove_prefix(std::min(end + 1, identifier.size()));
    if (piece.empty()) continue;
    const std::string word = spell_word(piece);
    // Only a digit right after "GPT" keeps its hyphen: "gpt-4o" becomes "GPT-4o", while "gpt-oss"
    // becomes "GPT Oss".
    if (!name.empty()) name += previous == "GPT" && text::isDigit(word[0]) ? '-' : ' ';
    name += word;
    previous = word;
  }
  return name;
}

}  // namespace brand

namespace words {

std::string format_cost(double dollars) {
  if (dollars <= 0.000001) return "$0";
  return dollars < 0.01 ? "<$0.01" : fmt::format("${:.2f}", dollars);
}

std::string format_count(std::uint64_t number) {
  if (number < 1000) return std::to_string(number);
  // The unit is chosen before rounding, so 999'999 is shown as "1000K".
  const bool millions = number >= 1'000'000;
  std::string shown = fmt::format("{:.1f}", static_cast<double>(number) / (millions ? 1'000'000 : 1000));
  if (shown.ends_with(".0")) shown.resize(shown.size() - 2);
  return shown + (millions ? "M" : "K");
}

std::string file_url(std::string_view path) {
  std::string url = "file://";
  const std::string whole =
      paths::isAbsolute(path) ? std::string(path) : paths::resolve({fs::realPath(".").value_or(""), path});
  for (const char c : whole) {
    // Works byte by byte, so "é" becomes %C3%A9. The percent sign is escaped as well, or a name
    // holding "%20" would come back with a space.
    if (text::isNameChar(c) || c == '.' || c == '/' || c == '~') {
      url += c;
    } else {
      url += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
  }
  return url;
}

std::string file_url_to_path(std::string_view url) {
  if (!url.starts_with("file://")) return {};
  url.remove_prefix(7);
  // Removes the nine letters of the host but leaves the slash, which the next check needs. With
  // another host the rest doesn't start with a slash and the result is empty.
  if (url.starts_with("localhost/")) url.remove_prefix(9);
  if (!url.starts_with("/")) return {};
  return url::percentDecode(url.substr(0, url.find_first_of("?#")));  // names have them as %3F and %23
}

MediaKind media_kind_of_path(std::string_view path) {
  const std::string_view name = paths::name(path);
  const std::size_t dot = name.rfind('.');
  // A dot at the start marks a hidden file, not an ending: ".png" is no image.
  if (dot == 0 || dot == name.npos) return MediaKind::other;
  const std::string ending = text::lowered(name.substr(dot + 1));
  if (text::isOneOf(ending, {"png", "jpg", "jpeg", "gif", "bmp", "webp"})) return MediaKind::image;
  if (text::isOneOf(ending, {"mp4", "m4v", "mov", "mkv", "avi", "ogv", "webm"})) return MediaKind::video;
  return MediaKind::other;
}

bool is_bubble_text(std::string_view text) {
  constexpr std::size_t most_chars = 320, most_lines = 8;
  // Adds the last line when no newline ends it: "a\nb" has two lines, and so has "a\nb\n".
  const auto lines = std::ranges::count(text, '\n') + (!text.empty() && !text.ends_with('\n'));
  if (count_chars(text) > most_chars || static_cast<std::size_t>(lines) > most_lines) return false;
  for (std::size_t at = 0; at < text.size();) {
    const auto [length, point] = utf8::decodeAt(text, at);
    at += length;
    const auto within = [p = point](char32_t first, char32_t last) { return p >= first && p <= last; };
    if (point == '\t' || point == '\n') continue;
    // Refuses control characters, invisible ones and those that change the direction of writing,
    // since the shown text could differ from the real one. The range 0x200b to 0x200f holds the
    // zero-width joiner, so emoji joined with it are refused too.
    if (point < 0x20 || within(0x7f, 0x9f) || within(0x200b, 0x200f) || within(0x2028, 0x202e) ||
        within(0x2060, 0x206f) || point == 0xfeff) {
      return false;
    }
  }
  return true;
}

}  // namespace words
}  // namespace tarv
