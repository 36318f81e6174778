/*
 * Recognizes a link that begins at a given position of a line, and answers with views into that
 * line, so the text must outlive the Link. Three matchers try one form each: a bracketed link, an
 * address in angle brackets, and a bare http or https address. An inline link has a third answer
 * besides yes and no, `unfinished`, for text that ends before the matter is decided. Whatever the
 * form, the target goes through isSafeTarget before a Link is returned.
 */
#include "engine/terminal/markdown/links.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::terminal {
namespace {

constexpr std::size_t longestTarget = 2083;

// Both ends of a range belong to it, so a single character is written as a pair of equal values.
bool isIn(auto& ranges, char32_t point) {
  return std::ranges::any_of(ranges, [&](auto& range) { return point >= range[0] && point <= range[1]; });
}

// The end of the text stands for "nothing but blanks", never npos, so callers can compare the
// result with text.size().
std::size_t skipBlanks(std::string_view text, std::size_t at) {
  return std::min(text.find_first_not_of(" \t", at), text.size());
}

// A destination in the making. Where the text ends too early, `at` is its end.
struct Target {
  // Without the angle brackets; backslashes stay in it.
  std::string_view text;
  std::size_t at;
  bool valid;
};

// Needs `at` to be inside the text. After "<" the target runs to ">", and another "<" before that
// makes it invalid. Otherwise it ends at a blank, a control character or a ")" that it did not
// open itself: "a(b)c)" gives "a(b)c".
Target readTarget(std::string_view text, std::size_t at) {
  if (text[at] == '<') {
    const std::size_t end = std::min(text.find_first_of("<>", at + 1), text.size());
    const bool closed = end < text.size() && text[end] == '>';
    return {text.substr(at + 1, end - at - 1), closed ? end + 1 : end, closed};
  }
  const std::size_t begin = at;
  int depth = 0;
  for (; at < text.size(); ++at) {
    const char c = text[at];
    // Where char is signed, the bytes of non-ASCII characters are negative; without `c >= 0` they
    // would count as blanks.
    if ((c >= 0 && c <= ' ') || c == '\x7f' || (c == ')' && depth == 0)) break;
    if (c == '(') ++depth;
    if (c == ')') --depth;
    // The escaped character is stepped over, so "\)" neither ends the target nor changes the
    // depth.
    if (c == '\\' && at + 1 < text.size()) ++at;
  }
  return {text.substr(begin, at - begin), at, at > begin && depth == 0};
}

// The position after the title's closing mark; the end of the text where it is missing.
std::size_t skipTitle(std::string_view text, std::size_t at) {
  const char close = text[at] == '(' ? ')' : text[at];
  for (++at; at < text.size() && text[at] != close; ++at) {
    if (text[at] == '\\') ++at;
  }
  // An escape at the very end can move `at` beyond the text, hence the limit.
  return std::min(at + 1, text.size());
}

bool isMailAddress(std::string_view text) {
  const std::size_t at = text.find('@');
  if (at == text.npos || at == 0) return false;
  const auto isLocal = [](char c) {
    return text::isLetterOrDigit(c) || std::string_view("!#$%&'*+-./=?^_{|}~`").contains(c);
  };
  if (!std::ranges::all_of(text.substr(0, at), isLocal)) return false;
  std::string_view domain = text.substr(at + 1);
  // An empty domain would skip the loop below and be accepted without one label having been looked
  // at.
  if (domain.empty() || domain.ends_with('.')) return false;
  while (!domain.empty()) {
    const std::string_view label = text::next(domain, '.');
    if (!text::isName(label, 63, "-") || label.starts_with('-') || label.ends_with('-')) return false;
  }
  return true;
}

bool hasScheme(std::string_view text) {
  const std::size_t colon = text.find(':');
  // Two characters at least before the colon, so "C:\dir" has no scheme.
  return colon != text.npos && colon >= 2 && text::isName(text.substr(0, colon), 32, "+.-") &&
         text::isLetter(text[0]) &&
         std::ranges::none_of(text.substr(colon), [](char c) { return c >= 0 && c <= ' '; });
}

// What ends an address that stands in a sentence: blanks, quotes, and the punctuation of languages that
// write no blanks.
bool endsAddress(char32_t point) {
  // Round ASCII brackets are missing here because matchBareUrl counts them. The gaps between the
  // last ranges are the fullwidth digits and letters, which don't end an address.
  static constexpr char32_t ranges[][2] = {
      {0, ' '},         {'"', '"'},       {'\'', '\''},     {'>', '>'},       {']', ']'},
      {'`', '`'},       {'}', '}'},       {0xab, 0xab},     {0xbb, 0xbb},     {0x2018, 0x201f},
      {0x3000, 0x303f}, {0xff01, 0xff0f}, {0xff1a, 0xff20}, {0xff3b, 0xff40}, {0xff5b, 0xff65}};
  return isIn(ranges, point);
}

}  // namespace

bool isSafeTarget(std::string_view target) {
  static constexpr char32_t hidden[][2] = {
      {0, 0x1f},          {0x7f, 0x9f},       {0xad, 0xad},       {0x600, 0x605},     {0x61c, 0x61c},
      {0x6dd, 0x6dd},     {0x70f, 0x70f},     {0x890, 0x891},     {0x8e2, 0x8e2},     {0x180e, 0x180e},
      {0x200b, 0x200f},   {0x2028, 0x202e},   {0x2060, 0x206f},   {0xfeff, 0xfeff},   {0xfff9, 0xfffb},
      {0x110bd, 0x110bd}, {0x110cd, 0x110cd}, {0x13430, 0x1343f}, {0x1bca0, 0x1bca3}, {0x1d173, 0x1d17a},
      {0xe0000, 0xe007f}, {0xe0100, 0xe01ef}};
  // Validity comes before the loop, which relies on decoding whole characters.
  if (target.empty() || target.size() > longestTarget || !utf8::isValid(target)) return false;
  for (std::size_t at = 0; at < target.size();) {
    const auto character = utf8::decodeAt(target, at);
    // A plain space is not among the ranges; callers that allow none test for it themselves.
    if (isIn(hidden, character.point)) return false;
    at += character.length;
  }
  return true;
}

bool isWebAddress(std::string_view text) {
  for (const std::string_view scheme : {"https://", "http://"}) {
    if (text.starts_with(scheme) && text.size() > scheme.size())
      return !text.contains(' ') && isSafeTarget(text);
  }
  return false;
}

// `position` is that of the "[", for an image too. The first "]" ends the text, so brackets don't
// nest. In "[a](b)" the "]" is at 2, the target takes 4 to 5, and `end` is 6.
InlineLink matchInlineLink(std::string_view text, std::size_t position, bool image) {
  const std::size_t close = text.find(']', position);
  if (close == text.npos || close + 1 == text.size()) return {.link = {}, .unfinished = true};
  if (text[close + 1] != '(' || (close == position + 1 && !image)) return {};
  std::size_t at = skipBlanks(text, close + 2);
  if (at == text.size()) return {.link = {}, .unfinished = true};
  const Target target = readTarget(text, at);
  // Asked before `valid`: a target such as "a(b" is wrong only until its ")" arrives.
  if (target.at == text.size()) return {.link = {}, .unfinished = true};
  at = skipBlanks(text, target.at);
  // A title counts only after at least one blank; without it the mark would have been read as part
  // of the target.
  if (at > target.at && at < text.size() && std::string_view("\"'(").contains(text[at])) {
    at = skipBlanks(text, skipTitle(text, at));
  }
  // This target is complete, so no further text can mend it, and the answer is a plain no even at
  // the end of the text.
  if (!target.valid) return {};
  if (at == text.size()) return {.link = {}, .unfinished = true};
  if (text[at] != ')' || !isSafeTarget(target.text)) return {};
  return {.link = Link{.text = text.substr(position + 1, close - position - 1),
                       .target = target.text,
                       .end = at + 1,
                       .isImage = image}};
}

std::optional<Link> matchAutolink(std::string_view text, std::size_t position) {
  const std::size_t close = text.find_first_of("<>", position + 1);
  if (close == text.npos || text[close] != '>') return {};
  const std::string_view content = text.substr(position + 1, close - position - 1);
  // A scheme goes first: "mailto:name@domain" is a URI, and isMail stays false because the target
  // already has its "mailto:".
  const bool isUri = hasScheme(content);
  if (!isSafeTarget(content) || (!isUri && !isMailAddress(content))) return {};
  return Link{.text = content, .target = content, .end = close + 1, .isMail = !isUri, .isWritten = true};
}

std::optional<Link> matchBareUrl(std::string_view text, std::size_t position) {
  const std::string_view rest = text.substr(position);
  // The length of the scheme, with 0 for none; it is also the point that trimming the end can't go
  // below.
  const std::size_t scheme = rest.starts_with("https://") ? 8 : rest.starts_with("http://") ? 7 : 0;
  if (!scheme) return {};
  std::size_t end = scheme;
  for (int depth = 0; end < rest.size();) {
    const auto character = utf8::decodeAt(rest, end);
    if (character.point == '(') ++depth;
    if (endsAddress(character.point) || (character.point == ')' && --depth < 0)) break;
    end += character.length;
  }
  while (end > scheme && std::string_view("!*,.:;?_~").contains(rest[end - 1])) --end;
  const std::string_view address = rest.substr(0, end);
  if (!isSafeTarget(address)) return {};
  // `end` was counted from `position`, but a Link gives it from the beginning of the text.
  return Link{.text = address, .target = address, .end = position + end, .isWritten = true};
}

}  // namespace tarv::terminal
