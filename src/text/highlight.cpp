/*
 * Cuts one line of code into tokens, each a length and a kind, and gives each kind its colour. For
 * every language but plain, highlight builds a Line for a single scan: markup and markdown have
 * scanners of their own, the others share scan, which is steered by their Rules. Only take moves
 * at_ and adds tokens, so they cover the line without gaps. What is still open at the line's end
 * stays in the caller's LineState, so the lines of a text must come in order, from the top, with
 * the same state.
 */
#include "src/text/highlight.h"

#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/text/languages.h"

namespace tarv::syntax {
namespace {

using Open = LineState::Open;

bool is_blank(char c) {
  return c == ' ' || c == '\t';
}

class Line {
 public:
  Line(std::string_view text, const Rules& rules, LineState& state)
      : text_(text), rules_(rules), state_(state) {}

  std::vector<Token> scan() {
    finish_open();
    while (at_ < text_.size()) step();
    return std::move(tokens_);
  }
  std::vector<Token> scan_markup();
  std::vector<Token> scan_markdown();

 private:
  // Past the line's end this is '\0', so the steps may look one or two characters ahead without
  // checking the length.
  char here(std::size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }
  // Without the test for empty, a language that has no line comment would see one at every place,
  // as any text starts with an empty one.
  bool starts(std::string_view what) const { return !what.empty() && text_.substr(at_).starts_with(what); }

  // Everything up to `end` is of the kind.
  void take(std::size_t end, TokenKind kind) {
    end = std::min(end, text_.size());
    // Nothing to take is no error: scan_markdown goes on calling this after a heading or a fence
    // has used up the line, and those calls must not add empty tokens.
    if (end <= at_) return;
    if (!tokens_.empty() && tokens_.back().kind == kind) {
      tokens_.back().length += end - at_;
    } else {
      tokens_.push_back({end - at_, kind});
    }
    at_ = end;
  }

  // Behind the closing mark, or the line's end; then `found` is false. A backslash hides what follows it.
  std::size_t behind(std::string_view mark, std::size_t from, bool& found, bool escapes = true) const {
    found = true;
    for (std::size_t i = from; i < text_.size(); ++i) {
      if (escapes && text_[i] == '\\') {
        ++i;
      } else if (text_.substr(i).starts_with(mark)) {
        return i + mark.size();
      }
    }
    found = false;
    return text_.size();
  }

  // Goes on with what the line before left open.
  void finish_open() {
    const Open open = state_.open;
    if (open != Open::block_comment && open != Open::triple_string && open != Open::backtick_string) return;
    const bool comment = open == Open::block_comment;
    const std::string mark = comment                       ? "*/"
                             : open == Open::triple_string ? std::string(3, state_.quote)
                                                           : "`";
    bool closed = false;
    // The mark is sought from the line's first character, as its opening stands on an earlier
    // line. Unclosed, the whole line is taken and the state stays for the next one.
    take(behind(mark, 0, closed, !comment), comment ? TokenKind::comment : TokenKind::string);
    if (closed) state_ = {};
  }

  // The first rule that fits wins. Each one takes at least one character, which is what ends the
  // loop in scan.
  void step() {
    const char c = here();
    if (starts(rules_.line_comment)) return take(text_.size(), TokenKind::comment);
    if (rules_.block_comments && starts("/*")) return take_block_comment();
    if (rules_.quotes.contains(c)) return take_string();
    if (rules_.character_literals && c == '\'') return take_character();
    const bool in_word = at_ > 0 && text::isWordChar(text_[at_ - 1]);
    if (text::isDigit(c) && !in_word) return take_number();
    if (rules_.dollar_variables && c == '$') return take_variable();
    if (text::isLetter(c) || c == '_' || (rules_.dollar_words && c == '$')) return take_word();
    take(at_ + 1, TokenKind::plain);
  }

  void take_block_comment() {
    bool closed = false;
    // Searching behind both opening characters keeps their star from also serving as the star of
    // the closing mark.
    const std::size_t end = behind("*/", at_ + 2, closed, false);
    if (!closed) state_ = {Open::block_comment};
    take(end, TokenKind::comment);
  }

  void take_string() {
    const char quote = here();
    // An empty string has two quotes but no third, so it stays an ordinary string that closes at
    // once.
    const bool triple = rules_.triple_strings && here(1) == quote && here(2) == quote;
    bool closed = false;
    const std::size_t end = behind(std::string(triple ? 3 : 1, quote), at_ + (triple ? 3 : 1), closed);
    if (!closed && triple) state_ = {Open::triple_string, quote};
    // Any other unclosed quote leaves no state, so its colour ends with the line.
    if (!closed && quote == '`') state_ = {Open::backtick_string};
    const bool key = rules_.keys && next_visible(end) == ':';
    take(end, key ? TokenKind::keyword : TokenKind::string);
  }

  // 'a' and '\n', but not the lifetime 'a.
  void take_character() {
    bool closed = false;
    // In <'a> the character after the a is '>', so only the apostrophe is taken here and the a
    // goes on to take_word.
    if (here(2) == '\'' || here(1) == '\\') return take(behind("'", at_ + 1, closed), TokenKind::string);
    take(at_ + 1, TokenKind::plain);
  }

  void take_number() {
    std::size_t end = at_;
    // A dot belongs to the number only before a digit: 1.2.3 is one number, while 1..5 ends behind
    // the 1.
    while (end < text_.size() &&
           (text::isWordChar(text_[end]) ||
            (text_[end] == '.' && end + 1 < text_.size() && text::isDigit(text_[end + 1])))) {
      ++end;
    }
    take(end, TokenKind::number);
  }

  void take_variable() {
    bool closed = false;
    if (here(1) == '{') return take(behind("}", at_, closed, false), TokenKind::number);
    std::size_t end = at_ + 1;
    while (end < text_.size() && (text::isWordChar(text_[end]) || text_[end] == '?' || text_[end] == '@'))
      ++end;
    take(end, TokenKind::number);
  }

  void take_word() {
    std::size_t end = at_ + 1;
    while (end < text_.size() && (text::isWordChar(text_[end]) || (rules_.keys && text_[end] == '-'))) ++end;
    const bool keyword = text::holdsWord(rules_.keywords, text_.substr(at_, end - at_));
    const bool doubled = end + 1 < text_.size() && text_[end + 1] == ':';  // a::b is no key
    // With assigned_keys a plain word is a key only in the line's first column: "title = 1" has
    // one, the same line indented has none.
    const bool key = (rules_.keys && next_visible(end) == ':' && (!doubled || keyword)) ||
                     (rules_.assigned_keys && next_visible(end) == '=' && (at_ == 0 || keyword));
    take(end, key || keyword ? TokenKind::keyword : TokenKind::plain);
  }

  char next_visible(std::size_t from) const {
    while (from < text_.size() && is_blank(text_[from])) ++from;
    return from < text_.size() ? text_[from] : '\0';
  }

  std::string_view text_;
  const Rules& rules_;
  LineState& state_;
  std::size_t at_ = 0;
  std::vector<Token> tokens_;
};

std::vector<Token> Line::scan_markup() {
  bool closed = false;
  if (state_.open == Open::markup_comment) {
    take(behind("-->", 0, closed, false), TokenKind::comment);
    if (closed) state_ = {};
  }
  bool in_tag = false;
  while (at_ < text_.size()) {
    const char c = here();
    // Must be asked before the tag below, which would also accept '<' followed by '!'.
    if (!in_tag && starts("<!--")) {
      const std::size_t end = behind("-->", at_ + 4, closed, false);
      if (!closed) state_ = {Open::markup_comment};
      take(end, TokenKind::comment);
    } else if (!in_tag && c == '<' &&
               (text::isLetter(here(1)) || std::string_view("!/?").contains(here(1)))) {
      std::size_t end = at_ + 1;
      while (end < text_.size() &&
             (text::isNameChar(text_[end]) || std::string_view("!/:?").contains(text_[end])))
        ++end;
      take(end, TokenKind::keyword);
      in_tag = true;
    } else if (in_tag && (c == '"' || c == '\'')) {
      take(behind(std::string(1, c), at_ + 1, closed), TokenKind::string);
    } else if (in_tag && c == '>') {
      // In </a> this joins the token of the name, both being keywords next to each other.
      take(at_ + 1, TokenKind::keyword);
      in_tag = false;
    } else {
      take(at_ + 1, TokenKind::plain);
    }
  }
  return std::move(tokens_);
}

std::vector<Token> Line::scan_markdown() {
  const std::size_t start = std::min(text_.find_first_not_of(" \t"), text_.size());
  const std::string_view trimmed = text_.substr(start);
  if (trimmed.starts_with("```") || trimmed.starts_with("~~~")) {
    // A fence line turns the state over: the first opens the block, the next closes it.
    state_ = {state_.open == Open::fence ? Open::nothing : Open::fence};
    take(text_.size(), TokenKind::comment);
  } else if (state_.open == Open::fence) {
    take(text_.size(), TokenKind::plain);
  } else if (trimmed.starts_with("#")) {
    take(text_.size(), TokenKind::heading);
  }
  if (trimmed.starts_with("- ") || trimmed.starts_with("* ") || trimmed.starts_with("> ")) {
    take(start, TokenKind::plain);
    take(start + 1, TokenKind::keyword);
  }
  while (at_ < text_.size()) {
    take(std::min(text_.find('`', at_), text_.size()), TokenKind::plain);
    bool closed = false;
    // With no backtick left, at_ is the line's size; behind then returns that size and take adds
    // nothing.
    take(behind("`", at_ + 1, closed, false), TokenKind::string);
  }
  return std::move(tokens_);
}

}  // namespace

std::vector<Token> highlight(std::string_view line, Language language, LineState& state) {
  // The state stays as it is, so an empty line inside a block comment or a fence doesn't end it.
  if (line.empty()) return {};
  if (language == Language::plain) return {{line.size(), TokenKind::plain}};
  Line scanner(line, rules_of(language), state);
  return language == Language::markup     ? scanner.scan_markup()
         : language == Language::markdown ? scanner.scan_markdown()
                                          : scanner.scan();
}

ui::Color token_color(TokenKind kind, const ui::Theme& theme) {
  const bool dark = theme.is_dark();
  switch (kind) {
    case TokenKind::keyword:
      return dark ? ui::Color{0.60F, 0.50F, 0.74F, 1} : ui::Color{0.60F, 0.55F, 0.42F, 1};
    case TokenKind::string:
      return dark ? ui::Color{0.38F, 0.34F, 0.68F, 1} : ui::Color{0.38F, 0.50F, 0.28F, 1};
    case TokenKind::number:
    case TokenKind::heading:
      return theme.text;
    case TokenKind::comment:
      return theme.text_4;
    case TokenKind::plain:
      break;
  }
  return theme.text_2;
}

}  // namespace tarv::syntax
