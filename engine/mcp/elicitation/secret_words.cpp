// Which fields ask for a secret, by the words in their names.
#include "engine/base/text/text.h"
#include "engine/mcp/elicitation/form.h"

namespace tarv::mcp_elicit {
namespace {

// Entries are lower case and without separators, because looksLikeSecret compares lowered words
// and two neighbours joined. An entry can therefore be found as one word or as two, but not when a
// name splits it into three.
constexpr std::string_view words[] = {"token",
                                      "secret",
                                      "credential",
                                      "credentials",
                                      "password",
                                      "passcode",
                                      "passphrase",
                                      "otp",
                                      "pin",
                                      "apikey",
                                      "apitoken",
                                      "accesstoken",
                                      "refreshtoken",
                                      "authtoken",
                                      "bearertoken",
                                      "privatekey",
                                      "secretkey",
                                      "signingkey",
                                      "sshkey",
                                      "clientsecret",
                                      "authorizationcode",
                                      "recoverycode",
                                      "backupcode",
                                      "seedphrase",
                                      "recoveryphrase",
                                      "creditcard",
                                      "cardnumber",
                                      "securitycode",
                                      "paymentcredential",
                                      "paymentcredentials",
                                      "bankaccount",
                                      "socialsecurity",
                                      "cvv",
                                      "cvc",
                                      "paymentcard",
                                      "paymenttoken"};

// The word that begins at `start`, or behind what is no word: "apiKey" and "APIKey" are two words each.
std::string_view nextWord(std::string_view text, std::size_t& start) {
  while (start < text.size() && !text::isLetterOrDigit(text[start])) ++start;
  std::size_t end = start;
  while (end < text.size() && text::isLetterOrDigit(text[end])) {
    const char c = text[end];
    // The first character of a word has none before it that counts; it never ends the word, so a
    // word found has at least one character.
    const char before = end > start ? text[end - 1] : 'A';
    const bool lowerFollows = end + 1 < text.size() && text::isLower(text[end + 1]);
    // A capital begins a new word after a small letter or digit, or when it ends a run of capitals
    // and a small letter follows: "APIKey" breaks at the "K". A single capital is not split off,
    // so "OAuth" stays one word.
    if (end > start && text::isUpper(c) && (!text::isUpper(before) || (lowerFollows && end > start + 1)))
      break;
    ++end;
  }
  const std::string_view word = text.substr(start, end - start);
  // Moves the caller's position behind the word. An empty word comes back only when no letter or
  // digit is left, which ends the caller's loop.
  start = end;
  return word;
}

}  // namespace

// Goes through the words once and tries each alone and joined to the one before: "userApiKey"
// gives "user", "userapi", then "apikey", which is listed. Whole words are compared, so "pinned"
// is not taken for "pin".
bool looksLikeSecret(std::string_view text) {
  std::string before;
  for (std::size_t position = 0;;) {
    const std::string word = text::lowered(nextWord(text, position));
    if (word.empty()) return false;
    if (text::isOneOf(word, words) || text::isOneOf(before + word, words)) return true;  // "api key", too
    before = word;
  }
}

}  // namespace tarv::mcp_elicit
