/*
 * Finds web addresses in running text and turns them into linked spans with a shortened label.
 * append_linked drives the rest: find_address gives the start, address_length the end and
 * host_label the words to show, while the text between keeps the look it came with. Nothing is
 * remembered from one call to the next.
 */
#include "src/views/markdown/links.h"

#include "engine/base/text/utf8.h"

namespace tarv::markdown {

namespace {

// start must not be empty: every text starts with nothing, and the loop would never end.
void remove_all(std::string_view& text, std::string_view start) {
  while (text.starts_with(start)) text.remove_prefix(start.size());
}

// Blanks and the punctuation of Chinese and Japanese, which follows an address without a space.
bool ends_address(std::string_view rest) {
  static constexpr std::string_view signs[] = {" ",      "\t", "\n", "\r", "\"", "'",     "<",  ">",  "`",
                                               "\u00A0", "。", "，", "、", "；", "：",    "！", "？", "（",
                                               "）",     "「", "」", "『", "』", "【",    "】", "《", "》",
                                               "“",      "”",  "‘",  "’",  "…",  "\u3000"};
  return std::ranges::any_of(signs, [&](std::string_view sign) { return rest.starts_with(sign); });
}

std::size_t find_address(std::string_view text) {
  std::size_t at = text.find("http");
  while (at != std::string_view::npos && !text.substr(at).starts_with("http://") &&
         !text.substr(at).starts_with("https://"))
    at = text.find("http", at + 1);
  return at;
}

}  // namespace

// Closing brackets belong to the address when it has opened them.
std::size_t address_length(std::string_view text) {
  int round = 0, square = 0;
  std::size_t end = 0;
  for (; end < text.size() && !ends_address(text.substr(end)); end++) {
    const char c = text[end];
    if (c == '(') round++;
    if (c == '[') square++;
    if ((c == ')' && --round < 0) || (c == ']' && --square < 0)) break;
  }
  while (end > 0 && std::string_view(",.:;!?*").contains(text[end - 1])) end--;
  return end;
}

std::string host_label(std::string_view address) {
  for (const char* start : {"https://", "http://", "www."}) remove_all(address, start);
  const std::size_t slash = address.find('/');
  const std::string host(address.substr(0, slash));
  std::string_view path = slash == std::string_view::npos ? "" : address.substr(slash + 1);
  while (path.ends_with('/')) path.remove_suffix(1);
  if (path.empty()) return host;
  constexpr std::size_t limit = 28;
  std::size_t end = 0;
  // Counts characters, not bytes: a byte of the form 10xxxxxx continues a UTF-8 character, so the
  // cut does not split one.
  for (std::size_t i = 0; i < limit && end < path.size(); i++) {
    do end++;
    while (end < path.size() && (path[end] & 0xC0) == 0x80);
  }
  return host + "/" + std::string(path.substr(0, end)) + (end < path.size() ? "..." : "");
}

void append_linked(std::vector<Span>& line, Span span) {
  // The emptied span is the pattern from which add copies the look of every piece.
  const std::string all = std::exchange(span.text, {});
  const auto add = [&](std::string_view text) {
    if (text.empty()) return;
    line.push_back(span);
    line.back().text = text;
  };
  std::string_view rest = all;
  while (!span.link && !span.code) {
    const std::size_t start = find_address(rest);
    if (start == std::string_view::npos) break;
    const std::size_t length = address_length(rest.substr(start));
    const std::string address(rest.substr(start, length));
    add(rest.substr(0, start));
    add(address.ends_with('/') && address.size() <= 8 ? address : host_label(address));
    if (address.size() > 8) line.back().link = address;
    rest.remove_prefix(start + length);
  }
  add(rest);
}

}  // namespace tarv::markdown
