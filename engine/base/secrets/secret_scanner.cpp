#include "engine/base/secrets/secret_scanner.h"

#include <algorithm>

#include "engine/base/secrets/escaped_text.h"
#include "engine/base/secrets/secret_tokens.h"
#include "engine/base/text/text.h"

namespace tarv::redact {

namespace {

constexpr std::size_t npos = std::string_view::npos;

// Finds secrets by the byte that gives them away: the "=" of an assignment, the ":" of a field or an address,
// the "-" of an option, the first letter of a token.
class Scanner : EscapedText {
 public:
  using EscapedText::EscapedText;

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
      for (char c : std::string_view("=:-ABghpsx")) table[static_cast<unsigned char>(c)] = true;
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
        if (auto found = report(headerKey(i), SecretKind::token)) return found;
        return report(passwordField(i), SecretKind::passwordField);
      case '-':
        if (auto found = report(privateKey(i), SecretKind::token)) return found;
        if (auto found = report(userOption(i), SecretKind::passwordFlag)) return found;
        if (auto found = report(passwordOption(i), SecretKind::passwordFlag)) return found;
        return report(databaseOption(i), SecretKind::mysqlPassword);
      case 'p':
        if (auto found = report(netrcPassword(i), SecretKind::netrcPassword)) return found;
        return matchToken(text_, i);
      default:
        return matchToken(text_, i);
    }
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
      if (text::isSpace(c) || std::string_view("#/?\"'\\<>").contains(c)) return {};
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
    while (end > start && text::isSpace(text_[end - 1])) --end;
    return Span{start, end};
  }

  // x-api-key: value, Authorization: Basic value
  std::optional<Span> headerKey(std::size_t colon) const {
    const std::size_t end = colon - quoteBefore(colon).length();
    std::size_t start = end;
    while (start > 0 && (text::isLetter(text_[start - 1]) || text_[start - 1] == '-')) --start;
    const std::string name = text::lowered(text_.substr(start, end - start));
    std::size_t value = skipBlanks(colon + 1);
    const Quote quote = quoteAt(value);
    value += quote.length();
    if (name == "authorization" || name == "proxy-authorization") {
      constexpr std::string_view basic = "basic ";
      if (!text::startsWithIgnoreCase(text_.substr(std::min(value, text_.size())), basic)) return {};
      value = skipBlanks(value + basic.size());
    } else if (!name.ends_with("api-key") && name != "x-auth-token" && name != "private-token") {
      return {};
    }
    if (isMasked(value) || isVariable(value, quote)) return {};
    return word(value);
  }

  // -----BEGIN PRIVATE KEY----- and all up to its end
  std::optional<Span> privateKey(std::size_t dash) const {
    constexpr std::string_view begin = "-----BEGIN ", kind = "PRIVATE KEY-----", end = "-----END ";
    if (!startsAt(dash, begin) || at(dash - 1) == '-') return {};
    const std::size_t head = text_.substr(dash, 64).find(kind);
    if (head == npos) return {};
    const std::size_t start = dash + head + kind.size();
    return Span{start, std::min(text_.find(end, start), text_.size())};
  }

  // curl -u name:password
  std::optional<Span> userOption(std::size_t dash) const {
    const std::size_t length = startsAt(dash, "--user ") ? 7 : startsAt(dash, "-u ") ? 3 : 0;
    if (length == 0 || !startsArgument(dash, "") || !commandBefore(dash).contains("curl")) return {};
    Span span = shellWord(skipBlanks(dash + length));
    const std::size_t colon = text_.find(':', span.start);
    if (colon >= span.end || isMasked(colon + 1) || isVariable(colon + 1, {})) return {};
    return Span{colon + 1, span.end};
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
