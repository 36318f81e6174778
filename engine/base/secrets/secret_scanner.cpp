#include "engine/base/secrets/secret_scanner.h"

#include <algorithm>

#include "engine/base/secrets/secret_tokens.h"
#include "engine/base/text.h"

namespace tarv::redact {

namespace {

constexpr std::size_t npos = std::string_view::npos;

bool isBlankChar(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

// Finds secrets by the byte that gives them away: the "=" of an assignment, the ":" of a field or an address,
// the "-" of an option, the first letter of a token. Text that was escaped once or more, as in a JSON string,
// is read as it stands: "\n" ends a line there, and a quote is told apart by the backslashes before it.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : text_(text) {}

  // The next secret that gives itself away at or after `position` and starts below `limit`.
  std::optional<SecretFinding> next(std::size_t position, std::size_t limit) const {
    auto found = findFrom(position, limit);
    if (!found || found->start >= limit) return {};
    // A secret may hold another one that reaches further: "password: Bearer abc...".
    std::size_t end = found->start + found->length;
    for (auto inner = findFrom(found->start, end); inner;
         inner = findFrom(inner->start + inner->length, end)) {
      end = std::max(end, inner->start + inner->length);
    }
    found->length = end - found->start;
    return found;
  }

 private:
  static constexpr std::size_t mostSlashes = 15;  // text escaped four times over

  struct Quote {
    char mark = '\0';  // none
    std::size_t slashes = 0;
    std::size_t length() const { return mark == '\0' ? 0 : slashes + 1; }
    bool operator==(const Quote&) const = default;
  };
  struct Span {
    std::size_t start = 0, end = 0;
  };

  std::optional<SecretFinding> findFrom(std::size_t position, std::size_t limit) const {
    limit = std::min(limit, text_.size());
    for (; position < limit; ++position) {
      if (!isTelling(text_[position])) continue;
      if (auto found = findAt(position)) return found;
    }
    return {};
  }

  static bool isTelling(char c) {
    static constexpr auto telling = [] {
      std::array<bool, 256> table{};
      for (char c : std::string_view("=:-ABgpsx")) table[static_cast<unsigned char>(c)] = true;
      return table;
    }();
    return telling[static_cast<unsigned char>(c)];
  }

  std::optional<SecretFinding> findAt(std::size_t i) const {
    auto report = [](std::optional<Span> span, SecretKind kind) -> std::optional<SecretFinding> {
      if (!span || span->end <= span->start) return {};
      return SecretFinding{span->start, span->end - span->start, kind};
    };
    switch (text_[i]) {
      case '=':
        return report(assignedValue(i), SecretKind::assignment);
      case ':':
        if (auto found = report(urlCredentials(i), SecretKind::urlCredentials)) return found;
        if (auto found = report(cookies(i), SecretKind::cookie)) return found;
        return report(passwordField(i), SecretKind::passwordField);
      case '-':
        if (auto found = report(passwordOption(i), SecretKind::passwordFlag)) return found;
        return report(databaseOption(i), SecretKind::mysqlPassword);
      case 'p':
        if (auto found = report(netrcPassword(i), SecretKind::netrcPassword)) return found;
        return matchToken(text_, i);
      default:
        return matchToken(text_, i);
    }
  }

  // --- what stands at a position

  char at(std::size_t i) const { return i < text_.size() ? text_[i] : '\0'; }
  bool startsAt(std::size_t i, std::string_view word) const {
    return text_.substr(std::min(i, text_.size())).starts_with(word);
  }

  // The length of a blank, which may be an escape; 0 when there is none.
  std::size_t blankAt(std::size_t i) const {
    if (isBlankChar(at(i))) return 1;
    return at(i) == '\\' && std::string_view("nrt").contains(at(i + 1)) && at(i + 1) != '\0' ? 2 : 0;
  }
  std::size_t lineEndAt(std::size_t i) const {
    if (at(i) == '\n' || at(i) == '\r') return 1;
    return at(i) == '\\' && (at(i + 1) == 'n' || at(i + 1) == 'r') ? 2 : 0;
  }
  // Whether the character before `i` is an escaped blank rather than a letter.
  bool followsEscape(std::size_t i) const { return i > 1 && text_[i - 2] == '\\' && blankAt(i - 2) == 2; }
  std::size_t skipBlanks(std::size_t i) const {
    while (!lineEndAt(i) && blankAt(i)) i += blankAt(i);
    return i;
  }

  Quote quoteAt(std::size_t i) const {
    std::size_t mark = i;
    while (at(mark) == '\\' && mark - i < mostSlashes) ++mark;
    return at(mark) == '"' || at(mark) == '\'' ? Quote{text_[mark], mark - i} : Quote{};
  }
  Quote quoteBefore(std::size_t i) const {
    if (i == 0 || (text_[i - 1] != '"' && text_[i - 1] != '\'')) return {};
    Quote quote{text_[i - 1], 0};
    while (i > quote.slashes + 1 && text_[i - 2 - quote.slashes] == '\\' && quote.slashes < mostSlashes)
      ++quote.slashes;
    return quote;
  }

  std::size_t wordStart(std::size_t end) const {
    std::size_t start = end;
    while (start > 0 && text::isWordChar(text_[start - 1])) --start;
    if (start > 0 && start < end && blankAt(start - 1) == 2) ++start;  // the "n" of "\n"
    return start;
  }

  // Line-form secrets look back this far at most, which keeps the whole search linear.
  std::string_view lineBefore(std::size_t i) const {
    constexpr std::size_t furthest = 1024;
    std::size_t start = i;
    while (start > 0 && i - start < furthest && !lineEndAt(start - 1) &&
           !(followsEscape(start) && text_[start - 1] != 't')) {
      --start;
    }
    return text_.substr(start, i - start);
  }

  // --- values; none goes on over a secret that was masked before

  bool isMasked(std::size_t i) const { return at(i) == '[' && startsAt(i, mark); }

  // From behind an opening quote to its match, or to the end of the line; a key in PEM form has several
  // lines.
  Span quoted(std::size_t start, Quote quote) const {
    bool severalLines = startsAt(start, "-----BEGIN");
    for (std::size_t i = start; i < text_.size(); ++i) {
      if (((text_[i] == '\n' || text_[i] == '\r') && !severalLines) || isMasked(i)) return {start, i};
      if (text_[i] != '\\' && text_[i] != quote.mark) continue;
      std::size_t run = i;
      while (at(run) == '\\') ++run;
      std::size_t slashes = run - i;
      bool isMark = at(run) == quote.mark;
      bool isOuterEnd = slashes < quote.slashes && at(run) == '"';
      if ((isMark && slashes / (quote.slashes + 1) % 2 == 0) || isOuterEnd) return {start, i};
      i = run;
    }
    return {start, text_.size()};
  }

  // The same, closing quote included.
  std::size_t behindQuoted(std::size_t start, Quote quote) const {
    std::size_t end = quoted(start, quote).end;
    return quoteAt(end) == quote ? end + quote.length() : end;
  }

  // To the first blank or quote.
  Span word(std::size_t start) const {
    std::size_t end = start;
    while (end < text_.size() && !blankAt(end) && quoteAt(end).mark == '\0' && !isMasked(end)) ++end;
    return {start, end};
  }

  Span quotedOrWord(std::size_t start) const {
    Quote quote = quoteAt(start);
    return quote.mark == '\0' ? word(start) : quoted(start + quote.length(), quote);
  }

  // One argument of a command: quoted pieces in it belong to it, but not the quote that ends the whole
  // command.
  Span shellWord(std::size_t start) const {
    if (Quote quote = quoteAt(start); quote.mark != '\0') return quoted(start + quote.length(), quote);
    std::size_t end = start;
    while (end < text_.size() && !blankAt(end) && !std::string_view("&();<>|").contains(text_[end]) &&
           !isMasked(end)) {
      Quote quote = quoteAt(end);
      if (quote.mark == '\0') {
        ++end;
        continue;
      }
      std::size_t after = end + quote.length();
      if (after == text_.size() || blankAt(after) || std::string_view("&();<>|,]}\"'").contains(text_[after]))
        break;
      end = behindQuoted(after, quote);
    }
    return {start, end};
  }

  bool endsShellWord(std::size_t i) const {
    char c = at(i);
    if (i >= text_.size() || blankAt(i) || c == '&' || c == ')' || c == ';' || c == '|') return true;
    return (c == '<' || c == '>') && at(i + 1) != '(';
  }

  // $NAME or ${NAME} and nothing else: no secret stands there.
  bool isVariable(std::size_t start, Quote quote) const {
    if (quote.mark == '\'' || at(start) != '$') return false;
    bool braces = at(start + 1) == '{';
    std::size_t name = start + (braces ? 2 : 1), end = name;
    while (text::isWordChar(at(end))) ++end;
    if (end == name || text::isDigit(text_[name]) || (braces && at(end++) != '}')) return false;
    if (quote.mark != '\0') {
      if (quoteAt(end) != quote) return false;
      end += quote.length();
    }
    return endsShellWord(end) || quoteAt(end).mark != '\0';
  }

  // --- the forms that secrets have; each answers the span of the secret alone

  // TOKEN=value
  std::optional<Span> assignedValue(std::size_t equals) const {
    std::size_t start = wordStart(equals);
    std::string_view name = text_.substr(start, equals - start);
    if (name.empty() || !isSecretName(name)) return {};
    std::size_t value = equals + 1;
    Quote quote = quoteAt(value);
    bool isComparison = at(value) == '=';
    if (isComparison) quote = quoteAt(++value);
    if (isVariable(value + quote.length(), quote) || (isComparison && quote.mark == '\0')) return {};
    // In "TOKEN=a b" the value goes on to the end of the argument.
    Quote around = quoteBefore(start);
    Span span = quote.mark != '\0' && quote != around ? quoted(value + quote.length(), quote)
                : around.mark != '\0'                 ? quoted(value, around)
                                                      : word(value);
    if (isTokenCount(name, text_.substr(span.start, span.end - span.start))) return {};
    return span;
  }

  // https://user:password@host
  std::optional<Span> urlCredentials(std::size_t colon) const {
    if (!startsAt(colon, "://") || colon == 0 || !text::isWordChar(text_[colon - 1])) return {};
    bool hasPassword = false;
    for (std::size_t i = colon + 3; i < text_.size(); ++i) {
      char c = text_[i];
      if (c == ':') hasPassword = true;
      if (c == '@') return hasPassword ? std::optional(Span{colon + 3, i}) : std::nullopt;
      if (isBlankChar(c) || std::string_view("#/?\"'\\<>").contains(c)) return {};
    }
    return {};
  }

  // Cookie: a=1; b=2
  std::optional<Span> cookies(std::size_t colon) const {
    std::size_t keyEnd = colon - quoteBefore(colon).length();
    constexpr std::string_view name = "cookie";
    if (keyEnd < name.size() ||
        !text::equalsIgnoreCase(text_.substr(keyEnd - name.size(), name.size()), name))
      return {};
    std::size_t keyStart = keyEnd - name.size();
    if (keyStart > 0 && text::isWordChar(text_[keyStart - 1]) && text_[keyStart - 1] != '_' &&
        !followsEscape(keyStart)) {
      return {};
    }
    std::size_t start = skipBlanks(colon + 1);
    Quote quote = quoteAt(start);
    start += quote.length();
    if (!startsWithCookie(text_.substr(start))) return {};
    std::size_t end = text_.find('=', start) + 1;
    if (quote.mark != '\0') return quoted(start, quote);
    // To the end of the line, or to the quote that ends the argument around it. A cookie itself may be
    // quoted.
    while (end < text_.size() && !lineEndAt(end) && !isMasked(end)) {
      Quote inner = quoteAt(end);
      if (inner.mark != '\0' && text_[end - 1] != '=') break;
      end = inner.mark == '\0' ? end + 1 : behindQuoted(end + inner.length(), inner);
    }
    while (end > start && isBlankChar(text_[end - 1])) --end;
    return Span{start, end};
  }

  // "db_password": "value", or password: value on a line of its own
  std::optional<Span> passwordField(std::size_t colon) const {
    Quote quote = quoteBefore(colon);
    std::size_t keyEnd = colon - quote.length();
    std::size_t keyStart = wordStart(keyEnd);
    if (!text::containsIgnoreCase(text_.substr(keyStart, keyEnd - keyStart), "password")) return {};
    std::size_t value = skipBlanks(colon + 1);
    Quote valueQuote = quoteAt(value);
    if (quote.mark != '\0') {
      if (quoteBefore(keyStart) != quote || valueQuote.mark == '\0') return {};
      return quoted(value + valueQuote.length(), valueQuote);
    }
    if (value == colon + 1 || !isLineStart(lineBefore(keyStart), true)) return {};
    if (valueQuote.mark != '\0') return quoted(value + valueQuote.length(), valueQuote);
    Span span = word(value);
    return looksLikePassword(span) ? std::optional(span) : std::nullopt;
  }

  // Whether only blanks, the bars of a drawn box and a list marker stand there.
  static bool isLineStart(std::string_view before, bool allowMarker) {
    constexpr std::string_view bar = "│";
    while (!before.empty()) {
      if (isBlankChar(before[0])) {
        before.remove_prefix(1);
      } else if (before.starts_with(bar)) {
        before.remove_prefix(bar.size());
      } else if (allowMarker && before[0] == '-') {
        before.remove_prefix(1);
        allowMarker = false;
      } else {
        return false;
      }
    }
    return true;
  }

  // A type, a placeholder or a piece of code is none.
  bool looksLikePassword(Span span) const {
    std::string_view value = text_.substr(span.start, span.end - span.start);
    std::size_t after = skipBlanks(span.end);
    if (value.size() < 4 || (after < text_.size() && !lineEndAt(after))) return false;
    if (std::string_view("{$%<([").contains(value.front()) ||
        std::string_view("(,;[{").contains(value.back()))
      return false;
    constexpr std::string_view types[] = {"str",   "string", "bool", "boolean", "int",  "number",
                                          "bytes", "any",    "null", "none",    "true", "false"};
    return std::ranges::none_of(types,
                                [&](std::string_view type) { return text::equalsIgnoreCase(value, type); });
  }

  bool startsArgument(std::size_t i, std::string_view more) const {
    if (i == 0 || followsEscape(i)) return true;
    char c = text_[i - 1];
    return isBlankChar(c) || std::string_view("\"'`&(;|").contains(c) || more.contains(c);
  }

  // --password value
  std::optional<Span> passwordOption(std::size_t dash) const {
    if (!startsAt(dash, "--passw") || !startsArgument(dash, "")) return {};
    std::size_t end = dash + (startsAt(dash, "--password") ? 10 : startsAt(dash, "--passwd") ? 8 : 0);
    std::size_t value = end;
    while (true) {
      value = skipBlanks(value);
      // A backslash at the end of a line joins the next one.
      std::size_t lineEnd = at(value) == '\\' ? value + 1 : npos;
      if (lineEnd == npos || !(at(lineEnd) == '\n' || startsAt(lineEnd, "\r\n") || startsAt(lineEnd, "\\n")))
        break;
      value = lineEnd + (at(lineEnd) == '\n' ? 1 : 2);
    }
    if (end == dash || value == end || at(value) == '-' || lineEndAt(value)) return {};
    return shellWord(value);
  }

  // mysql -pvalue
  std::optional<Span> databaseOption(std::size_t dash) const {
    bool isOption = at(dash + 1) == 'p' && dash + 2 < text_.size() && !blankAt(dash + 2) && dash > 0 &&
                    (text_[dash - 1] == ' ' || text_[dash - 1] == '\t');
    if (!isOption) return {};
    std::string_view line = commandBefore(dash);
    for (std::string_view program : {"mysql", "mariadb"}) {
      for (auto found = line.find(program); found != npos; found = line.find(program, found + 1)) {
        if (startsArgument(static_cast<std::size_t>(line.data() - text_.data()) + found, "/"))
          return shellWord(dash + 2);
      }
    }
    return {};
  }

  // The line so far, with those before it that a backslash joins to it.
  std::string_view commandBefore(std::size_t i) const {
    std::string_view line = lineBefore(i);
    std::size_t start = i - line.size();
    while (start > 1 && i - start < 1024 && text_[start - 1] == '\n' && text_[start - 2] == '\\') {
      start = start - 2 - lineBefore(start - 2).size();
    }
    return text_.substr(start, i - start);
  }

  // machine host login user password value
  std::optional<Span> netrcPassword(std::size_t i) const {
    constexpr std::string_view name = "password";
    if (!startsAt(i, name) || !blankAt(i + name.size()) || !startsArgument(i, "")) return {};
    std::string_view line = lineBefore(i);
    auto first = std::min(line.find("machine "), line.find("default "));
    bool isEntry = first != npos && isLineStart(line.substr(0, first), false) && line.contains(" login ");
    if (!isEntry && !isLineStart(line, false)) return {};
    Span span = quotedOrWord(skipBlanks(i + name.size()));
    std::size_t after = skipBlanks(span.end + quoteAt(span.end).length());
    return isEntry || after >= text_.size() || lineEndAt(after) ? std::optional(span) : std::nullopt;
  }

  std::string_view text_;
};

}  // namespace

bool startsWithCookie(std::string_view text) {
  auto inName = [](char c) { return text::isWordChar(c) || c == '%' || c == '-' || c == '.'; };
  auto end = std::ranges::find_if_not(text, inName);
  return end != text.begin() && end != text.end() && *end == '=';
}

std::optional<SecretFinding> findSecret(std::string_view text, std::size_t position, std::size_t limit) {
  return Scanner(text).next(position, limit);
}

}  // namespace tarv::redact
