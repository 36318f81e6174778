// Texts as the web holds them: in many encodings, and with references in place of letters.
#include <iconv.h>

#include <cerrno>
#include <charconv>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/web/html_text.h"

namespace tarv::web {
namespace {

// Names are compared exactly, as "auml" and "Auml" are different letters. A name not listed here
// is left in the text as written.
constexpr std::pair<std::string_view, std::string_view> names[] = {
    {"amp", "&"},    {"lt", "<"},     {"gt", ">"},     {"quot", "\""},  {"apos", "'"},   {"nbsp", " "},
    {"copy", "©"},   {"reg", "®"},    {"trade", "™"},  {"mdash", "—"},  {"ndash", "–"},  {"hellip", "…"},
    {"lsquo", "‘"},  {"rsquo", "’"},  {"ldquo", "“"},  {"rdquo", "”"},  {"laquo", "«"},  {"raquo", "»"},
    {"times", "×"},  {"divide", "÷"}, {"bull", "•"},   {"middot", "·"}, {"sect", "§"},   {"para", "¶"},
    {"deg", "°"},    {"plusmn", "±"}, {"euro", "€"},   {"pound", "£"},  {"yen", "¥"},    {"cent", "¢"},
    {"rarr", "→"},   {"larr", "←"},   {"uarr", "↑"},   {"darr", "↓"},   {"auml", "ä"},   {"ouml", "ö"},
    {"uuml", "ü"},   {"Auml", "Ä"},   {"Ouml", "Ö"},   {"Uuml", "Ü"},   {"szlig", "ß"},  {"eacute", "é"},
    {"egrave", "è"}, {"ecirc", "ê"},  {"agrave", "à"}, {"aacute", "á"}, {"acirc", "â"},  {"ccedil", "ç"},
    {"iacute", "í"}, {"oacute", "ó"}, {"uacute", "ú"}, {"ntilde", "ñ"}, {"atilde", "ã"}, {"otilde", "õ"},
    {"zwnj", ""},    {"zwj", ""},     {"shy", ""},     {"ensp", " "},   {"emsp", " "},   {"thinsp", " "},
    {"le", "≤"},     {"ge", "≥"},     {"ne", "≠"},     {"infin", "∞"},  {"check", "✓"},  {"frac12", "½"}};

// Nothing for what is no reference.
std::optional<std::string> decodeReference(std::string_view name) {
  if (!name.starts_with('#')) {
    const auto* found = std::ranges::find(names, name, [](const auto& each) { return each.first; });
    return found == std::end(names) ? std::nullopt : std::optional<std::string>(found->second);
  }
  name.remove_prefix(1);
  // "#xe4" is read with base 16 and "#228" with base 10; both are 228, "ä".
  const int base = name.starts_with('x') || name.starts_with('X') ? 16 : 10;
  if (base == 16) name.remove_prefix(1);
  std::uint32_t point = 0;
  const auto [end, problem] = std::from_chars(name.begin(), name.end(), point, base);
  // Zero is refused, as are surrogates and what lies beyond Unicode: the last two have no valid
  // form in UTF-8. The next line also refuses "#", "#x" and "#12a", where no digits or something
  // else is left.
  const bool isLetter = point > 0 && point <= 0x10ffff && (point < 0xd800 || point > 0xdfff);
  if (problem != std::errc() || end != name.end() || !isLetter) return {};
  std::string out;
  utf8::append(out, point);
  return out;
}

// Reads a Content-Type header as well as the start of a page with its meta tag. The first
// "charset=" counts, and the result is lower case: 'text/html; charset="UTF-8"' gives "utf-8".
// Empty when there is none.
std::string charsetIn(std::string_view text) {
  const std::string lowered = text::lowered(text);
  std::size_t at = lowered.find("charset=");
  if (at == lowered.npos) return {};
  at += 8;
  while (at < lowered.size() && (lowered[at] == '"' || lowered[at] == '\'' || lowered[at] == ' ')) at++;
  const std::size_t end = lowered.find_first_of("\"' ;/>\t\r\n", at);
  return lowered.substr(at, end == lowered.npos ? end : end - at);
}

// Empty when nobody knows the encoding.
std::string converted(std::string_view body, std::string charset) {
  // As browsers read it: people say one and mean the other.
  if (text::isOneOf(charset, {"iso-8859-1", "latin1", "ascii", "us-ascii"})) charset = "windows-1252";
  if (charset == "gb2312") charset = "gb18030";
  const iconv_t converter = iconv_open("UTF-8", charset.c_str());
  if (converter == reinterpret_cast<iconv_t>(-1)) return {};  // NOLINT: iconv's own way to say no
  std::string out;
  // iconv wants a pointer to non-const, though it only moves it along and doesn't write to the
  // body.
  char* in = const_cast<char*>(body.data());
  std::size_t left = body.size();
  std::array<char, 16384> buffer;
  while (left > 0) {
    // Each round starts with an empty buffer, while iconv itself moves `in` and `left` past what
    // it has read.
    char* to = buffer.data();
    std::size_t room = buffer.size();
    const std::size_t done = iconv(converter, &in, &left, &to, &room);
    out.append(buffer.data(), buffer.size() - room);
    // E2BIG only says that the buffer is full, and the next round goes on. Other errors mean bytes
    // that can't be read in this charset: one is replaced by U+FFFD and skipped, so that the rest
    // is still converted and the loop comes to an end.
    if (done == static_cast<std::size_t>(-1) && errno != E2BIG) {
      out += "\xef\xbf\xbd";
      in++;
      left--;
    }
  }
  iconv_close(converter);
  return out;
}

}  // namespace

std::string decodeReferences(std::string_view text) {
  // Counted from the "&" to the ";" inclusive. Without a limit, each bare "&" would be followed by
  // a search through the rest of the text.
  constexpr std::size_t longest = 32;
  std::string out;
  while (!text.empty()) {
    const std::size_t at = std::min(text.size(), text.find('&'));
    out += text.substr(0, at);
    text.remove_prefix(at);
    if (text.empty()) break;
    const std::size_t end = text.substr(0, longest).find(';');
    // The "&" is at 0, so the name has end - 1 characters: in "&lt;" end is 3 and the name "lt".
    const auto letter = end == text.npos ? std::nullopt : decodeReference(text.substr(1, end - 1));
    out += letter ? *letter : "&";
    // What is no reference loses only its "&", and reading goes on right behind it. The result
    // isn't read again: "&amp;lt;" becomes "&lt;", not "<".
    text.remove_prefix(letter ? end + 1 : 1);
  }
  return out;
}

// A byte order mark counts more than the header, and the header more than the page's own words.
// windows-1252 is the last resort, for bytes that aren't UTF-8 and that nobody has named.
std::string decodePage(std::string_view body, std::string_view contentType) {
  constexpr std::size_t searched = 4096;
  if (body.starts_with("\xef\xbb\xbf")) return decodePage(body.substr(3), "charset=utf-8");
  std::string charset = charsetIn(contentType);
  // The mark stays in the body, as iconv takes the byte order from it.
  if (body.starts_with("\xff\xfe") || body.starts_with("\xfe\xff")) charset = "utf-16";
  // Looked for only when the bytes aren't valid UTF-8, so a UTF-8 page whose meta tag says
  // otherwise is still read as UTF-8.
  if (charset.empty() && !text::isValidUtf8(body)) charset = charsetIn(body.substr(0, searched));
  if (charset.empty() && !text::isValidUtf8(body)) charset = "windows-1252";
  // A body that claims UTF-8 but isn't valid goes on to converted, which replaces its bad bytes.
  if ((charset.empty() || charset == "utf-8" || charset == "utf8") && text::isValidUtf8(body))
    return std::string(body);
  const std::string text = converted(body, charset);
  // An empty text from a body that has bytes mostly means that iconv doesn't know the charset. The
  // body is then repaired as UTF-8 instead of being lost.
  return text.empty() && !body.empty() ? text::toValidUtf8(body) : text;
}

}  // namespace tarv::web
