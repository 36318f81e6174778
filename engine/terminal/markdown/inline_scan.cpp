/*
 * Splits a text into tokens that point into it, then pairs its emphasis runs. The scanner jumps
 * between bytes that may begin a token; where one is recognised, the plain text before it is
 * stored first, then the token, and the scan goes on behind it. What is not recognised stays plain
 * text. Links are held back inside tags and escaped constructs, and the earliest position that
 * more text could change is noted. The source has to outlive the result.
 */
#include "engine/terminal/markdown/inline_scan.h"

#include <charconv>

#include "engine/base/text/text.h"

namespace tarv::terminal {
namespace {

// The character that "name" of "&name;" stands for; 0 when it is none.
char32_t namedCharacter(std::string_view name) {
  static constexpr std::pair<std::string_view, char32_t> names[] = {
      {"amp", '&'},      {"lt", '<'},      {"gt", '>'},     {"quot", '"'},      {"apos", '\''},
      {"nbsp", 0xa0},    {"copy", 0xa9},   {"reg", 0xae},   {"hellip", 0x2026}, {"mdash", 0x2014},
      {"ndash", 0x2013}, {"larr", 0x2190}, {"rarr", 0x2192}};
  if (!name.starts_with('#')) {
    const auto found = std::ranges::find(names, name, [](auto& entry) { return entry.first; });
    return found == std::end(names) ? 0 : found->second;
  }
  name.remove_prefix(1);
  const bool hex = name.starts_with('x') || name.starts_with('X');
  if (hex) name.remove_prefix(1);
  std::uint32_t point = 0;
  const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), point, hex ? 16 : 10);
  // "#x41" gives "A". "#12z" is refused because the parser stops before the end, and a number too
  // large for 32 bits because it reports an error.
  if (name.empty() || error != std::errc() || end != name.data() + name.size() || point > 0x10ffff) return 0;
  if (point == 0 || (point >= 0xd800 && point <= 0xdfff)) return 0xfffd;
  // Control characters are refused, which leaves "&#27;" as the text it was.
  return point < 32 || (point >= 127 && point < 160) ? 0 : point;
}

class Scanner {
 public:
  explicit Scanner(std::string_view text) : text_(text) {}

  InlineText scan() && {
    for (at_ = nextMark(0); at_ < text_.size(); at_ = nextMark(at_)) {
      if (!takeToken()) ++at_;
    }
    takeText(text_.size());
    return std::move(found_);
  }

 private:
  using Kind = InlineToken::Kind;

  // Most text holds nothing to look at.
  std::size_t nextMark(std::size_t at) const {
    // Each byte that takeToken has a case for must be in this table, and so must the emphasis
    // marks that its default handles; the scan passes over all others.
    static constexpr auto marks = [] {
      std::array<bool, 256> table{};
      for (const unsigned char c : std::string_view("&`\\[!<*_~h")) table[c] = true;
      return table;
    }();
    while (at < text_.size() && !marks[static_cast<unsigned char>(text_[at])]) ++at;
    return at;
  }

  bool takeToken() {
    switch (text_[at_]) {
      case '&':
        return takeCharacter();
      case '`':
        return takeCode();
      case '\\':
        return takeEscape();
      case '[':
        return takeFootnote() || takeLink(at_, false);
      case '!':
        // The token begins at the "!", while the link is matched from the bracket behind it.
        return text_.substr(at_).starts_with("![") && takeLink(at_ + 1, true);
      case '<':
        return takeAutolink();
      case 'h':
        return takeBareUrl();
      default:
        return takeDelimiters();
    }
  }

  bool takeCharacter() {
    // Nine bytes hold the longest useful form, "#x10ffff;". `end` counts from behind the "&": for
    // "&lt;" it is 2, and the token ends 4 bytes after its start.
    const std::string_view name = text_.substr(at_ + 1, 9);
    const std::size_t end = name.find(';');
    const char32_t character = end == name.npos ? 0 : namedCharacter(name.substr(0, end));
    return character && take({.kind = Kind::character, .character = character}, at_ + end + 2);
  }

  bool takeCode() {
    const std::size_t begin = std::min(text_.find_first_not_of('`', at_), text_.size());
    const std::size_t marks = begin - at_;
    for (std::size_t close = text_.find('`', begin); close != text_.npos;) {
      const std::size_t end = std::min(text_.find_first_not_of('`', close), text_.size());
      // Only a run of the same length closes: in "``a`b``" the single backtick is part of the
      // code.
      if (end - close == marks) {
        std::string_view code = text_.substr(begin, close - begin);
        // The blanks that let code begin with a backtick.
        if (code.size() > 1 && code.starts_with(' ') && code.ends_with(' ') && !text::isBlank(code))
          code = code.substr(1, code.size() - 2);
        return take({.kind = Kind::code, .text = code}, end);
      }
      close = text_.find('`', end);
    }
    // More text may still bring the closing run. The position is noted before at_ moves past the
    // backticks.
    leaveOpen();
    at_ = begin;  // all of them are text
    return true;
  }

  bool takeEscape() {
    if (at_ + 1 == text_.size() || !isMark(text_[at_ + 1])) return false;
    const std::size_t mark = at_ + 1;
    const bool image = text_.substr(mark).starts_with("![");
    const std::string_view rest = text_.substr(mark);
    // Behind an escaped "<" no link begins before the ">", so an address within stays text.
    if (rest[0] == '<') linksFrom_ = std::min(text_.find('>', mark), text_.size());
    if (rest[0] == '[' || image) {
      const std::size_t close = rest.find("](");
      if (close != rest.npos) linksFrom_ = std::min(text_.find(')', mark + close), text_.size());
    }
    // The token covers the backslash but its text is the mark alone, so the backslash is not
    // shown.
    return take({.kind = Kind::text, .text = text_.substr(mark, 1)}, mark + 1);
  }

  bool takeFootnote() {
    if (!text_.substr(at_).starts_with("[^")) return false;
    const std::size_t close = text_.find(']', at_);
    if (close == text_.npos) return false;
    const std::string_view label = text_.substr(at_ + 2, close - at_ - 2);
    // With a colon behind it, the label defines a note and does not refer to one.
    if (!isFootnoteLabel(label) || text_.substr(close + 1).starts_with(':')) return false;
    return take({.kind = Kind::footnote, .text = label}, close + 1);
  }

  bool takeLink(std::size_t bracket, bool image) {
    if (bracket < linksFrom_) return false;
    const InlineLink found = matchInlineLink(text_, bracket, image);
    if (found.unfinished) leaveOpen();
    return found.link && takeLink(*found.link);
  }

  bool takeAutolink() {
    if (at_ < linksFrom_) return false;
    if (const auto link = matchAutolink(text_, at_)) return takeLink(*link);
    // What stands in a tag is no link.
    linksFrom_ = std::min(text_.find('>', at_), text_.size());
    return false;
  }

  bool takeBareUrl() {
    if (at_ < linksFrom_) return false;
    // A URL may directly follow marks that can open emphasis, even where the mark itself counts as
    // part of a word.
    const bool startsWord =
        at_ == 0 || at_ == openerEnd_ || !(text::isWordChar(text_[at_ - 1]) || text_[at_ - 1] == '<');
    if (!startsWord) return false;
    const auto link = matchBareUrl(text_, at_);
    return link && takeLink(*link);
  }

  bool takeLink(const Link& link) {
    return take({.kind = Kind::link, .text = link.text, .link = link}, link.end);
  }

  bool takeDelimiters() {
    DelimiterRun run = readDelimiters(text_, at_);
    const std::size_t end = at_ + run.length;
    // Such runs are passed over whole. Going on by one byte would read the end of "~~~" as a valid
    // "~~".
    if ((run.mark == '~' && run.length != 2) || (!run.canOpen && !run.canClose)) {
      at_ = end;
      return true;
    }
    if (run.canOpen) openerEnd_ = end;
    found_.runs.push_back(std::move(run));
    return take(
        {.kind = Kind::delimiters, .text = text_.substr(at_, end - at_), .run = found_.runs.size() - 1}, end);
  }

  bool take(InlineToken token, std::size_t end) {
    takeText(at_);
    token.begin = at_;
    found_.tokens.push_back(std::move(token));
    at_ = taken_ = end;
    return true;
  }

  void takeText(std::size_t end) {
    if (end > taken_) found_.tokens.push_back({.begin = taken_, .text = text_.substr(taken_, end - taken_)});
    taken_ = end;
  }

  void leaveOpen() { found_.undecided = std::min(found_.undecided, at_); }

  const std::string_view text_;
  InlineText found_;
  std::size_t at_ = 0;
  std::size_t taken_ = 0;      // how far the tokens go
  std::size_t linksFrom_ = 0;  // no link begins before this position
  std::size_t openerEnd_ = 0;  // where the last marks end that can begin emphasis
};

}  // namespace

InlineText scanInline(std::string_view text) {
  InlineText found = Scanner(text).scan();
  // Tokens name their runs by index, so pairing may change the runs but not their order.
  pairDelimiters(found.runs);
  return found;
}

bool isMark(char c) {
  return c > ' ' && c < '\x7f' && !text::isLetterOrDigit(c);
}

bool endsInBackslash(std::string_view text) {
  const std::size_t last = text.find_last_not_of('\\');
  // A text of nothing but backslashes is counted from its start. "a\\\" ends in three, so whatever
  // follows is escaped.
  return (text.size() - (last == text.npos ? 0 : last + 1)) % 2 == 1;
}

bool isFootnoteLabel(std::string_view label) {
  return !label.empty() && std::ranges::all_of(label, [](char c) { return c < 0 || text::isWordChar(c); });
}

}  // namespace tarv::terminal
