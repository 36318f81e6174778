// Shell text as words and operators, for judging a command before it runs: quotes, escapes and line
// continuations are followed, nothing is expanded.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"

namespace tarv::permissions {

struct ShellToken {
  std::string_view raw;  // as it stands in the source
  std::string value;     // a word without its quotes; an operator without the line continuations in it
  std::size_t start = 0;
  bool quoted = false;
  bool isOperator = false;

  std::size_t end() const { return start + raw.size(); }
};

// The tokens point into the text. Errors: EmbeddedNul, InvalidUtf8, MalformedEscape (a backslash at the end),
// UnbalancedQuote.
Result<std::vector<ShellToken>> tokenize(std::string_view text);

enum class RedirectionKind : std::uint8_t { input, output, readWrite, hereOrDuplicate };
std::optional<RedirectionKind> redirectionKind(std::string_view text);

// A word that the shell takes as it stands, but for its quotes.
bool isLiteralWord(std::string_view raw);
// The variable that NAME=value or NAME+=value sets; empty for other words.
std::string_view assignedName(std::string_view word);

}  // namespace tarv::permissions
