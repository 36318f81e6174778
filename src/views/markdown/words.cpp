/*
 * Turns the words of a paragraph into what is shown: entities into signs, break tags into
 * newlines, and carets into raised spans. The functions share no state. with_raised needs the
 * labels of the footnotes, as prepare collects them, to tell a note from other text in brackets.
 */
#include "src/views/markdown/words.h"

#include <charconv>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/views/markdown/math.h"

namespace tarv::markdown {

std::string decode_entity(std::string_view entity) {
  static constexpr std::pair<std::string_view, std::string_view> names[] = {
      {"&amp;", "&"},   {"&lt;", "<"},     {"&gt;", ">"},    {"&quot;", "\""},  {"&apos;", "'"},
      {"&nbsp;", " "},  {"&copy;", "©"},   {"&reg;", "®"},   {"&trade;", "™"},  {"&hellip;", "…"},
      {"&mdash;", "—"}, {"&ndash;", "–"},  {"&bull;", "•"},  {"&middot;", "·"}, {"&times;", "×"},
      {"&rarr;", "→"},  {"&larr;", "←"},   {"&uarr;", "↑"},  {"&darr;", "↓"},   {"&le;", "≤"},
      {"&ge;", "≥"},    {"&ne;", "≠"},     {"&deg;", "°"},   {"&euro;", "€"},   {"&pound;", "£"},
      {"&laquo;", "«"}, {"&raquo;", "»"},  {"&ldquo;", "“"}, {"&rdquo;", "”"},  {"&lsquo;", "‘"},
      {"&rsquo;", "’"}, {"&plusmn;", "±"}, {"&para;", "¶"},  {"&sect;", "§"},   {"&infin;", "∞"}};
  for (const auto& [name, text] : names) {
    if (entity == name) return std::string(text);
  }
  if (!entity.starts_with("&#") || entity.size() < 4) return std::string(entity);
  const bool hex = entity[2] == 'x' || entity[2] == 'X';
  std::uint32_t point = 0;
  // The last sign is taken for the ";" and left out: "&#x41;" reads "41" as hexadecimal and gives
  // "A".
  const char* const end = entity.data() + entity.size() - 1;
  const auto read = std::from_chars(entity.data() + (hex ? 3 : 2), end, point, hex ? 16 : 10);
  // A sign that is no digit stops the reading early, and the entity stays as it was written.
  if (read.ptr != end) return std::string(entity);
  // Zero, surrogates and values beyond Unicode become the replacement sign. A number too large for
  // 32 bits leaves point at 0 and ends here too.
  if (point == 0 || point > 0x10FFFF || (point >= 0xD800 && point < 0xE000)) point = 0xFFFD;
  std::string out;
  utf8::append(out, static_cast<char32_t>(point));
  return out;
}

void break_lines(std::string& text) {
  for (const std::string_view tag : {"<br>", "<br/>", "<br />"}) {
    for (std::size_t at = 0; (at = text.find(tag, at)) != std::string::npos;)
      text.replace(at, tag.size(), "\n");
  }
}

std::vector<Span> with_raised(Span span, const Notes& notes) {
  std::vector<Span> out;
  // The emptied span is the pattern for the format of each part. rest looks into all, which must
  // therefore stay unchanged until the end.
  const std::string all = std::exchange(span.text, {});
  std::string_view rest = all;
  const auto add = [&](std::string text) {
    if (text.empty()) return;
    out.push_back(span);
    out.back().text = std::move(text);
  };
  // "[^a-z]" is none; the note of "[^1]" may still arrive.
  const auto is_label = [&](std::string_view label) {
    return notes.contains(label) || std::ranges::all_of(label, text::isDigit);
  };
  for (std::size_t at = 0; !span.code && (at = rest.find('^', at)) != std::string_view::npos;) {
    const bool is_note = at > 0 && rest[at - 1] == '[';
    const std::size_t end = rest.find_first_of(is_note ? "] \n" : "^ \n", at + 1);
    // In "x^2^" at is 1 and end is 3, which gives "x" and a raised "2". A blank before the closing
    // sign rules it out, so "x^2 y^" stays as it is.
    if (end == std::string_view::npos || end == at + 1 || rest[end] != (is_note ? ']' : '^') ||
        (is_note && !is_label(rest.substr(at + 1, end - at - 1)))) {
      at++;
      continue;
    }
    add(std::string(rest.substr(0, at - is_note)));
    add(superscript(rest.substr(at + 1, end - at - 1)));
    out.back().muted = is_note;
    rest.remove_prefix(end + 1);
    at = 0;
  }
  add(std::string(rest));
  return out;
}

}  // namespace tarv::markdown
