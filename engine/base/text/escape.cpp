/*
 * Escapes text for tagged blocks, for double quotes and for shell arguments. The xml functions
 * share the `references` table: writeEscaped() reads it from plain to written and unescape() the
 * other way, so an entry added there works in both directions. Control characters are outside the
 * table and are written as two hexadecimal digits, which unescape() recognises by their shape. The
 * writers append to `out` and leave what it held.
 */
#include "engine/base/text/escape.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv {

namespace {

// Above ASCII these few end a line or can't be seen.
constexpr std::string_view nextLine = "\xc2\x85";
constexpr std::string_view lineSeparator = "\xe2\x80\xa8";
constexpr std::string_view paragraphSeparator = "\xe2\x80\xa9";
constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";

using text::isControl;

struct Reference {
  std::string_view plain, written;
};
constexpr Reference references[] = {{"\"", "&quot;"},
                                    {"&", "&amp;"},
                                    {"<", "&lt;"},
                                    {">", "&gt;"},
                                    {nextLine, "&#x85;"},
                                    {lineSeparator, "&#x2028;"},
                                    {paragraphSeparator, "&#x2029;"}};

}  // namespace

namespace xml {

void writeEscaped(std::string& out, std::string_view text) {
  std::size_t done = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (isControl(c)) {
      out.append(text, done, i - done);
      fmt::format_to(std::back_inserter(out), "&#x{:02x};", c);
      done = i + 1;
    } else if (c == '"' || c == '&' || c == '<' || c == '>' || c == nextLine[0] || c == lineSeparator[0]) {
      // The first byte alone doesn't decide: 0xc2 and 0xe2 begin many other characters. When no
      // entry fits, nothing is written here and the bytes stay in the pending run.
      for (auto [plain, written] : references) {
        if (!text.substr(i).starts_with(plain)) continue;
        out.append(text, done, i - done).append(written);
        // The loop's own ++i adds the last step.
        i += plain.size() - 1;
        done = i + 1;
        break;
      }
    }
  }
  out.append(text, done);
}

std::string escaped(std::string_view text) {
  std::string out;
  writeEscaped(out, text);
  return out;
}

// Escapes everything first, because the caller is told the whole length. "a<b" becomes "a&lt;b";
// with a limit of 4 that is cut to "a&lt", then to "a", and the answer is 6. An answer above
// `limit` means something was left out.
std::size_t writeEscapedWithin(std::string& out, std::string_view text, std::size_t limit) {
  std::string whole = escaped(text);
  std::string_view kept = utf8::prefix(whole, limit);
  // Each "&" in escaped text begins a reference, so a last one without its ";" was cut in two.
  auto open = kept.rfind('&');
  if (open != kept.npos && kept.find(';', open) == kept.npos) kept = kept.substr(0, open);
  out += kept;
  return whole.size();
}

std::string unescape(std::string_view text) {
  std::string out;
  while (true) {
    auto start = text.find('&');
    out += text.substr(0, start);
    if (start == text.npos) return out;
    text.remove_prefix(start);
    // Nine bytes are enough for the longest reference, "&#x2028;" with eight. Without a ";" among
    // them, npos + 1 is 0 and the reference is empty, which matches no entry.
    std::string_view reference = text.substr(0, text.substr(0, 9).find(';') + 1);
    auto known = std::ranges::find(references, reference, &Reference::written);
    int high = -1, low = -1;
    // Six bytes is the length of "&#x1b;". Only control characters are taken back this way, so
    // "&#x41;" stays as it is written.
    if (reference.size() == 6 && reference.starts_with("&#x")) {
      high = text::hexValue(reference[3]);
      low = text::hexValue(reference[4]);
    }
    if (known != std::end(references)) {
      out += known->plain;
    } else if (high >= 0 && low >= 0 && isControl(static_cast<char>(high * 16 + low))) {
      out += static_cast<char>(high * 16 + low);
    } else {
      reference = "&";
      out += '&';
    }
    // What was decoded is not read again: "&amp;lt;" gives "&lt;", not "<".
    text.remove_prefix(reference.size());
  }
}

}  // namespace xml

namespace text {

bool writeClipped(std::string& out, std::string_view text) {
  constexpr std::size_t limit = 256;
  // The limit counts bytes before escaping, so the output can be longer than 256.
  xml::writeEscaped(out, utf8::prefix(text, limit));
  if (text.size() <= limit) return false;
  out += "...";
  return true;
}

void writeEscapedQuoted(std::string& out, std::string_view text) {
  std::size_t done = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // The letters in the append below stand in the same order; the index found here picks the
    // letter there.
    constexpr std::string_view named = "\t\n\r\"\\";
    std::size_t hidden = isControl(text[i]) ? 1 : 0;
    if (text[i] < 0) {
      for (auto sequence : {nextLine, lineSeparator, paragraphSeparator, byteOrderMark}) {
        if (text.substr(i).starts_with(sequence)) hidden = sequence.size();
      }
    }
    auto name = named.find(text[i]);
    if (name == named.npos && hidden == 0) continue;
    out.append(text, done, i - done);
    if (name != named.npos) {
      out.append({'\\', "tnr\"\\"[name]});
      hidden = 1;
    } else {
      for (char byte : text.substr(i, hidden)) writeByteEscape(out, byte);
    }
    i += hidden - 1;
    done = i + 1;
  }
  out.append(text, done);
}

}  // namespace text

namespace text {

// An empty text becomes '', or the argument would vanish from the command line.
std::string quoteArgument(std::string_view text) {
  auto isPlain = [](char c) { return text::isWordChar(c) || c == '.' || c == '-' || c == '/'; };
  if (!text.empty() && std::ranges::all_of(text, isPlain)) return std::string(text);
  std::string out = "'";
  for (char c : text) {
    if (c == '\'') {
      // Nothing can be escaped inside single quotes, so the quote is closed, written with a
      // backslash and opened again: it's becomes 'it'\''s'.
      out += "'\\''";
    } else {
      out += c;
    }
  }
  return out += '\'';
}

}  // namespace text
}  // namespace tarv
