/*
 * Recognises keys and tokens by prefix, length and the characters around them, judges by a name
 * whether its value is secret, and picks places to cut text with an eye to tokens and web
 * addresses. matchToken tests one position, and holdsToken tries it at each byte in turn.
 * safeCutPoint moves a cut backwards using the same prefix tables, so an entry added to them
 * affects both matching and cutting. The functions keep no state and can be called in any order.
 */
#include "engine/base/secrets/secret_tokens.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/base/text/utf8.h"

namespace tarv::redact {

namespace {

constexpr std::string_view prefixes[] = {"sk-", "sk_live_", "pk_live_", "github_pat_", "xoxb-", "xoxp-",
                                        "AIza", "gsk_",     "hf_",      "xai-"};
constexpr std::string_view bearer = "Bearer ";
constexpr std::string_view githubPrefixes[] = {"ghp_", "gho_", "ghu_", "ghs_", "ghr_"};
constexpr std::string_view awsPrefixes[] = {"AKIA", "ASIA", "AIDA", "AGPA", "AROA", "ANPA"};
constexpr std::size_t awsLength = 20;

bool isTokenChar(char c) {
  return text::isWordChar(c) || c == '-' || c == '.';
}

// Returns the index just past the run, or `position` itself when the run is empty; `more` admits
// extra characters for one kind of token.
std::size_t tokenEnd(std::string_view text, std::size_t position, std::string_view more = {}) {
  while (position < text.size() && (isTokenChar(text[position]) || more.contains(text[position]))) ++position;
  return position;
}

// Not in the middle of a word; an escaped line end or tab before it is none of its letters.
bool startsHere(std::string_view text, std::size_t position) {
  if (position == 0 || !isTokenChar(text[position - 1])) return true;
  return position > 1 && text[position - 2] == '\\' && std::string_view("ntr").contains(text[position - 1]);
}

bool isAwsKey(std::string_view text, std::size_t position) {
  std::string_view key = text.substr(position, awsLength);
  auto fits = [](char c) { return text::isUpper(c) || text::isDigit(c); };
  // A run that goes on past 20 characters is some other word, so its end must fall exactly there.
  return key.size() == awsLength && std::ranges::all_of(key, fits) &&
         tokenEnd(text, position) == position + awsLength;
}

}  // namespace

std::optional<SecretFinding> matchToken(std::string_view text, std::size_t position) {
  // Holds the first letters of the prefixes above, so other positions are dismissed at once. A
  // prefix with a new first letter must add it here too, or it is never tried.
  if (position >= text.size() || !std::string_view("ABghpsx").contains(text[position])) return {};
  if (!startsHere(text, position)) return {};
  std::string_view rest = text.substr(position);
  auto begins = [&](std::string_view prefix) { return rest.starts_with(prefix); };
  std::size_t length = 0;
  if (std::ranges::any_of(prefixes, begins)) {
    length = tokenEnd(text, position) - position;
  } else if (begins(bearer)) {
    length = tokenEnd(text, position + bearer.size(), "~+/=") - position;
  }
  // The length counts the prefix: "sk-" needs 13 more characters, "Bearer " only 9. Anything
  // shorter falls through to the other shapes.
  if (length >= 16) return SecretFinding{position, length, SecretKind::token};
  if (std::ranges::any_of(githubPrefixes, begins)) {
    length = tokenEnd(text, position) - position;
    if (length >= 40) return SecretFinding{position, length, SecretKind::githubToken};
  }
  if (std::ranges::any_of(awsPrefixes, begins) && isAwsKey(text, position)) {
    return SecretFinding{position, awsLength, SecretKind::awsAccessKey};
  }
  return {};
}

bool holdsToken(std::string_view text) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (matchToken(text, i)) return true;
  }
  return false;
}

bool isTokenCount(std::string_view name, std::string_view value) {
  return name.size() >= 6 && text::equalsIgnoreCase(name.substr(name.size() - 6), "tokens") &&
         std::ranges::all_of(value, text::isDigit);
}

bool isSecretName(std::string_view name) {
  // These two count only as the whole name, the parts below anywhere inside it. So max_tokens
  // passes as a secret name too, and isTokenCount is what tells it apart.
  if (text::equalsIgnoreCase(name, "passwd") || text::equalsIgnoreCase(name, "database_url")) return true;
  constexpr std::string_view parts[] = {"password", "api_key",     "apikey",    "secret",
                                        "token",    "private_key", "access_key"};
  return std::ranges::any_of(parts,
                             [&](std::string_view part) { return text::containsIgnoreCase(name, part); });
}

bool isSensitiveParamName(std::string_view name) {
  constexpr std::size_t longest = 256;
  // A percent escape turns three characters into one, so a name over 768 would decode to more than
  // 256 and be caught below anyway; this spares the decoding.
  if (name.size() > 3 * longest) return true;
  const std::string decoded = text::lowered(url::percentDecode(name));
  if (decoded.size() > longest) return true;
  // The last word in names such as user[passwd] and x-api-key.
  auto lastWord = [&](auto belongs) {
    // Searched from the back: in user[passwd] the first step skips the ], the second stops at the
    // [, and the two bases frame passwd. Without a fitting character the view is empty.
    auto end = std::find_if(decoded.rbegin(), decoded.rend(), belongs);
    auto start = std::find_if_not(end, decoded.rend(), belongs);
    return std::string_view(start.base(), end.base());
  };
  if (isSecretName(decoded) || isSecretName(lastWord(text::isWordChar))) return true;
  std::string_view word = lastWord(text::isLetterOrDigit);
  // Too short to look for inside a name: as whole words they catch x-api-key and leave monkey
  // alone.
  if (word == "key" || word == "sig") return true;
  constexpr std::string_view parts[] = {"passwd", "signature", "authorization", "cookie", "credential"};
  return std::ranges::any_of(parts, [&](std::string_view part) { return decoded.contains(part); });
}

namespace {

bool isCutWordChar(char c) {
  return c >= 0 && !std::string_view("\t\n\v\f\r \"'(),;<>[\\]`{|}").contains(c);
}

// The start of the word around the cut. In a very long one, the start of a token near the cut.
std::size_t cutBeforeWord(std::string_view text, std::size_t cut) {
  if (cut == 0 || cut >= text.size() || !isCutWordChar(text[cut])) return cut;
  constexpr std::size_t longestWord = 513, tokenWindow = 64;
  std::size_t start = cut;
  while (start > 0 && isCutWordChar(text[start - 1])) {
    if (cut - --start == longestWord) {
      // The word's start is given up after 513 steps, and the earliest prefix in the last 64 bytes
      // stands in for it. A prefix that isn't found gives npos, which min passes over. With the
      // cut at 1000 and a prefix at offset 10 the result is 946; with none it is the cut itself.
      std::string_view window = text.substr(cut - tokenWindow, tokenWindow);
      std::size_t first = tokenWindow;
      auto look = [&](auto& list) {
        for (std::string_view prefix : list) first = std::min(first, window.find(prefix));
      };
      look(prefixes);
      look(githubPrefixes);
      look(awsPrefixes);
      return cut - tokenWindow + first;
    }
  }
  return start;
}

}  // namespace

std::size_t safeCutPoint(std::string_view text, std::size_t cut) {
  if (cut >= text.size()) return text.size();
  cut = cutBeforeWord(text, utf8::prefixLenAtBoundary(text, cut));
  // A web address is never cut before its host is past, or half of its credentials would stay.
  std::size_t wordStart = text.find_last_of("\t\n\v\f\r ", cut == 0 ? 0 : cut - 1);
  // At cut 0 a blank in the first byte would put the word's start past the cut, and the length
  // below would wrap round.
  wordStart = cut == 0 ? 0 : wordStart == text.npos ? 0 : wordStart + 1;
  std::string_view word = text.substr(wordStart, cut - wordStart);
  auto colon = word.rfind("://");
  if (colon == word.npos || word.find_first_of("#.?@", colon + 3) != word.npos) return cut;
  while (colon > 0 && text::isLetter(word[colon - 1])) --colon;
  return cutBeforeWord(text, wordStart + colon);
}

}  // namespace tarv::redact
