/*
 * Splits shell text into words and operators in one pass and answers small questions about the
 * pieces. tokenize rejects text with NUL bytes or broken UTF-8, then a Tokenizer walks the bytes,
 * carrying the open quote and the unfinished word from one step to the next. A word ends at an
 * unquoted space, tab or newline, at an operator, or at the end of the text. The checks further
 * down keep no state: isLiteralWord needs the raw form with its quotes, while redirectionKind
 * compares with spellings free of line continuations.
 */
#include "engine/permissions/shell_words.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::permissions {
namespace {

// The first one that fits counts.
constexpr std::string_view operators[] = {"&>>", "<<<", "&>", "<<", "<&", "<>", ">>", ">|", ">&", "<",
                                          ">",   "&&",  "||", "&",  "|",  ";",  "(",  ")",  "{",  "}"};

std::size_t skipContinuations(std::string_view text, std::size_t at) {
  while (text.substr(at).starts_with("\\\n")) at += 2;
  return at;
}

// How many bytes the operator takes at a place; 0: it does not stand there.
std::size_t operatorLength(std::string_view text, std::size_t start, std::string_view name) {
  std::size_t at = start;
  for (std::size_t i = 0; i < name.size(); ++i) {
    // The shell drops a backslash and newline even inside an operator, so > and > with one between
    // them are >> and take 4 bytes, not 2. None is skipped before the first character.
    if (i > 0) at = skipContinuations(text, at);
    if (at >= text.size() || text[at] != name[i]) return 0;
    ++at;
  }
  return at - start;
}

class Tokenizer {
 public:
  explicit Tokenizer(std::string_view text) : text_(text) {}

  Result<std::vector<ShellToken>> run() {
    for (std::size_t i = 0; i < text_.size();) {
      const char c = text_[i];
      if (quote_ == 0 && (c == ' ' || c == '\t' || c == '\n')) {
        endWord(i++);
      } else if (std::size_t length = quote_ == 0 ? takeOperator(i) : 0) {
        i += length;
      } else if (c == '\\' && quote_ != '\'') {
        if (i + 1 == text_.size()) return fail(Error::MalformedEscape);
        takeEscape(i);
        i += 2;
      } else {
        // Begun before the quote is looked at, so '' still yields a word: an empty value with
        // quoted set.
        begin(i);
        if ((c == '\'' || c == '"') && (quote_ == 0 || quote_ == c)) {
          quote_ = quote_ == 0 ? c : '\0';
          word_->quoted = true;
        } else {
          word_->value += c;
        }
        ++i;
      }
    }
    if (quote_ != 0) return fail(Error::UnbalancedQuote);
    endWord(text_.size());
    return std::move(tokens_);
  }

 private:
  void begin(std::size_t at) {
    if (!word_) word_ = ShellToken{.start = at};
  }
  void endWord(std::size_t at) {
    if (!word_) return;
    word_->raw = text_.substr(word_->start, at - word_->start);
    tokens_.push_back(std::move(*word_));
    word_.reset();
  }
  std::size_t takeOperator(std::size_t at) {
    if (!std::string_view("&|;<>(){}").contains(text_[at])) return 0;
    for (const std::string_view name : operators) {
      const std::size_t length = operatorLength(text_, at, name);
      if (length == 0) continue;
      // The word before the operator goes out first, which keeps the tokens in source order: a>>b
      // gives a, >>, b.
      endWord(at);
      tokens_.push_back(
          {.raw = text_.substr(at, length), .value = std::string(name), .start = at, .isOperator = true});
      return length;
    }
    return 0;
  }
  void takeEscape(std::size_t at) {
    const char next = text_[at + 1];
    // A continuation adds nothing and begins no word; between a and b it leaves the one word ab.
    if (next == '\n') return;
    begin(at);
    // Inside double quotes the backslash stays unless it escapes one of these four: "\n" keeps
    // both characters, "\$" gives only $.
    if (quote_ == '"' && !std::string_view("\"$\\`").contains(next)) word_->value += '\\';
    word_->value += next;
  }

  std::string_view text_;
  std::vector<ShellToken> tokens_;
  std::optional<ShellToken> word_;
  char quote_ = 0;
};

// EmbeddedNul, InvalidUtf8
Result<> checkCommandText(std::string_view text) {
  if (text.contains('\0')) return fail(Error::EmbeddedNul);
  if (!utf8::isValid(text)) return fail(Error::InvalidUtf8);
  return {};
}

}  // namespace

Result<std::vector<ShellToken>> tokenize(std::string_view text) {
  TRY(checkCommandText(text));
  return Tokenizer(text).run();
}

std::optional<RedirectionKind> redirectionKind(std::string_view text) {
  if (text == "<") return RedirectionKind::input;
  if (text == "<>") return RedirectionKind::readWrite;
  if (text == "<<" || text == "<<<" || text == "<&") return RedirectionKind::hereOrDuplicate;
  for (const std::string_view output : {">", ">>", ">|", "&>", "&>>", ">&"}) {
    if (text == output) return RedirectionKind::output;
  }
  return std::nullopt;
}

bool isLiteralWord(std::string_view raw) {
  char quote = 0;
  for (std::size_t i = 0; i < raw.size(); ++i) {
    const char c = raw[i];
    if (quote == '\'') {
      if (c == '\'') quote = 0;
    } else if (c == '\\') {
      if (++i == raw.size()) return false;
    } else if (c == '"' || (c == '\'' && quote == 0)) {
      quote = quote == 0 ? c : '\0';
    } else if (c == '$' || c == '`' || (quote == 0 && std::string_view("*?[~").contains(c))) {
      // Expansions count inside double quotes too, patterns only outside quotes: "$x" is not
      // literal, while "*" and '$x' are.
      return false;
    }
  }
  return quote == 0;
}

std::string_view assignedName(std::string_view word) {
  // Without an = this is the whole word, which the next line turns away. PATH+=x gives PATH; =x
  // and 1a=x give an empty view.
  std::string_view name = word.substr(0, std::min(word.find('='), word.size()));
  if (name.size() == word.size()) return {};
  if (name.ends_with('+')) name.remove_suffix(1);
  const bool valid = !name.empty() && !text::isDigit(name[0]) && std::ranges::all_of(name, text::isWordChar);
  return valid ? name : std::string_view();
}

}  // namespace tarv::permissions
