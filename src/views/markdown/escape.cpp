/*
 * Prepares a paragraph's source so that dollar signs, tildes and the signs inside web addresses
 * aren't mistaken for markup. `escape` walks from left to right and lets a helper handle what
 * begins at each place; the helper appends to the output and returns how much of the source it
 * used. Code, formulas and existing escapes pass through unchanged.
 */
#include "src/views/markdown/escape.h"

#include "engine/base/text/text.h"
#include "src/views/markdown/links.h"
#include "src/views/markdown/math.h"

namespace tarv::markdown {

namespace {

// Bounds the search for a single closing dollar; the "$$" form has no such limit.
constexpr std::size_t longest_formula = 1000;

// The text must not be empty, as its first character is read.
std::size_t run_length(std::string_view text) {
  return std::min(text.size(), text.find_first_not_of(text[0]));
}

// From the backticks that begin the text to those that end the code.
std::size_t code_length(std::string_view text) {
  // Only a run of equal length closes the code: "``a`b``" skips the single backtick and gives 7.
  // Without a closing run just the opening marks are taken, and what follows is read as usual.
  const std::size_t marks = run_length(text);
  for (std::size_t at = marks; (at = text.find('`', at)) != std::string_view::npos;) {
    const std::size_t length = run_length(text.substr(at));
    at += length;
    if (length == marks) return at;
  }
  return marks;
}

bool is_word(std::string_view text, std::size_t at) {
  return at < text.size() && text::isLetterOrDigit(text[at]);
}

// Of "$x^2$" or "$$x^2$$" at that place; 0 for a price or a variable.
std::size_t formula_length(std::string_view text, std::size_t start) {
  const std::string_view rest = text.substr(start);
  // A dollar right after a letter, a digit or another dollar opens nothing, as in "US$5".
  if (start > 0 && (is_word(text, start - 1) || text[start - 1] == '$')) return 0;
  if (rest.starts_with("$$")) {
    const std::size_t end = rest.find("$$", 2);
    return end == std::string_view::npos || end == 2 ? 0 : end + 2;
  }
  const auto is_blank = [&](std::size_t at) {
    return std::isspace(static_cast<unsigned char>(rest[at])) != 0;
  };
  if (rest.size() < 3 || is_blank(1)) return 0;
  // In "$x^2$" the closing dollar is at 4, which gives 5. In "$5 and $6" the second dollar follows
  // a blank, so the result is 0. A character after a backslash is skipped and can't close the
  // formula.
  for (std::size_t end = 2; end < std::min(rest.size(), longest_formula); end++) {
    const std::string_view here = rest.substr(end);
    if (here[0] == '\n' || here[0] == '`' || here.starts_with("**") || here.starts_with("](")) return 0;
    if (here[0] == '\\') {
      end++;
    } else if (here[0] == '$') {
      return is_blank(end - 1) || is_word(rest, end + 1) ? 0 : end + 1;
    }
  }
  return 0;
}

// These add what stands at that place, and tell how much of the source it was.
std::size_t add_dollar(std::string_view text, std::size_t at, std::string& out) {
  const std::size_t length = formula_length(text, at);
  out += length == 0 ? "\\$" : text.substr(at, length);
  // At least the dollar itself is used up, or the loop in `escape` would never move on.
  return std::max<std::size_t>(length, 1);
}

std::size_t add_tilde(std::string_view text, std::size_t at, std::string& out) {
  const std::string_view rest = text.substr(at);
  const std::size_t length = run_length(rest);
  if (length > 1) {
    out += rest.substr(0, length);
    return length;
  }
  // For "H~2~O" `end` is 2 and the tilde follows a letter, so "2" is offered to `subscript`. If
  // that has a form for it, three characters are replaced; otherwise just the first tilde is
  // escaped. Longer runs of tildes were copied above.
  const std::size_t end = std::min(rest.size(), rest.find_first_of("~ \n", 1));
  const bool is_low = end > 1 && rest.substr(end).starts_with('~') && at > 0 && text::isLetter(text[at - 1]);
  const auto low = is_low ? subscript(rest.substr(1, end - 1)) : std::nullopt;
  out += low.value_or("\\~");
  return low ? end + 1 : 1;
}

std::size_t add_address(std::string_view text, std::size_t at, std::string& out) {
  const std::string_view address = text.substr(at, address_length(text.substr(at)));
  const bool in_brackets = at > 0 && text[at - 1] == '<';       // nothing is escaped there
  const std::size_t end = address.find_last_not_of("_*~") + 1;  // "_https://a.b_" is in italics
  for (std::size_t i = 0; i < address.size(); i++) {
    const bool is_sign = std::string_view("_*~$").contains(address[i]);
    // Signs at the end stay bare because they may close emphasis around the address, except a
    // dollar, which `end` doesn't leave out. One that already has a backslash gets no second.
    if (is_sign && i < end && !in_brackets && address[i - 1] != '\\') out += '\\';
    out += address[i];
  }
  return address.size();
}

}  // namespace

std::string escape(std::string_view paragraph) {
  std::string out;
  for (std::size_t at = 0; at < paragraph.size();) {
    const std::string_view rest = paragraph.substr(at);
    if (rest[0] == '$') {
      at += add_dollar(paragraph, at, out);
    } else if (rest[0] == '~') {
      at += add_tilde(paragraph, at, out);
    } else if (rest.starts_with("https://") || rest.starts_with("http://")) {
      at += add_address(paragraph, at, out);
    } else {
      // A backslash is copied together with the character after it, so an escaped dollar never
      // reaches `add_dollar`. At the end of the text `substr` shortens the piece, and `at` may
      // pass the size, which ends the loop.
      const std::size_t length = rest[0] == '`' ? code_length(rest) : rest[0] == '\\' ? 2 : 1;
      out += rest.substr(0, length);
      at += length;
    }
  }
  return out;
}

}  // namespace tarv::markdown
