// Masks secrets before text is logged, stored, shown or handed to a model.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::redact {

// The text with every secret replaced by "[redacted]": keys, tokens, passwords in commands, settings,
// headers, URLs.
std::string redactSecrets(std::string_view text);
// The same on a text of one's own; without a secret in it nothing is copied.
void redactInPlace(std::string& text);
// The same, cut to `maximum` bytes only then: half a secret would not be recognised.
std::string shortened(std::string_view text, std::size_t maximum);

// A web address with credentials, tokens and secret parameters masked; "[redacted URL]" when it is none.
std::string allocRedacted(std::string_view url);

// The JSON arguments of a tool call, compact, values that may hold secrets masked.
std::string redactToolArguments(std::string_view toolName, std::string_view arguments);

// Whether a field or variable of this name holds a secret.
bool isSecretName(std::string_view name);
// The same for a URL parameter, as it stands in the URL.
bool isSensitiveParamName(std::string_view name);

// Where to cut a text at or before `cut` so that no half of a secret (or of a character) is left.
std::size_t safeCutPoint(std::string_view text, std::size_t cut);

enum class SecretKind : std::uint8_t {
  token,
  githubToken,
  awsAccessKey,
  urlCredentials,
  assignment,
  cookie,
  passwordField,
  passwordFlag,
  mysqlPassword,
  netrcPassword,
};

struct SecretFinding {
  std::size_t start;
  std::size_t length;
  SecretKind kind;
};

// Finds the secrets of a text one after the other, for those who cut it. Begin well before the cut: what
// gives a secret away may stand in front of it.
class SecretFinder {
 public:
  explicit SecretFinder(std::string_view text, std::size_t position = 0);
  // The next one that starts before `limit`.
  std::optional<SecretFinding> next(std::size_t limit = std::string_view::npos);

 private:
  struct Part {
    std::size_t start = 0;
    std::size_t end = 0;
    std::optional<SecretKind> secret;  // all of it is one
  };
  bool nextString();

  std::string_view text_;
  std::size_t position_;
  bool isJson_;
  Part part_;             // what is searched now: a JSON string, or all of a text that is no JSON
  std::string_view key_;  // the name that stands before it
};

}  // namespace tarv::redact
