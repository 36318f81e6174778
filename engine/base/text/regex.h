// The engine's one regular-expression language, for search, hook matchers and monitors: literals, . [...] ^ $
// ( ) (?:...) | * + ? \d \w \s. It knows UTF-8 and never backtracks; bytes that are no character match
// nothing.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "engine/base/error.h"

namespace re2 {
class RE2;
}

namespace tarv::regex {

enum class ErrorKind : std::uint8_t {
  inlineFlags,
  wordBoundary,
  countedRepetition,
  lookaround,
  backreference,
  unmatchedClose,
  unclosedGroup,
  unclosedClass,
  nothingToRepeat,
  needsEscape,
};

struct SyntaxError {
  std::size_t position;
  std::size_t length;
  ErrorKind kind;
  bool operator==(const SyntaxError&) const = default;
};

// The first thing in the pattern that the language does not have.
std::optional<SyntaxError> diagnose(std::string_view pattern);
// One sentence that tells the model what to write instead.
std::string_view explanation(ErrorKind kind);

// What ^ and $ stand for: the ends of the text, or those of each of its lines. Then no match goes beyond one.
enum class Scope : std::uint8_t { text, line };

class Program {
 public:
  Program(Program&&) noexcept;
  Program& operator=(Program&&) noexcept;
  ~Program();

  // Whether some part of the text matches. From any thread.
  bool matches(std::string_view text) const;
  // Where the first match at or after `from` begins, or npos.
  std::size_t find(std::string_view text, std::size_t from = 0) const;

 private:
  friend Result<Program> compile(std::string_view pattern, bool ignoreCase, Scope scope);
  explicit Program(std::unique_ptr<re2::RE2> compiled);

  std::unique_ptr<re2::RE2> compiled_;
};

// Errors: PatternTooLong (above 1024 bytes, or too much to compile), InvalidPattern. Letters are ASCII
// letters when case is ignored.
Result<Program> compile(std::string_view pattern, bool ignoreCase = false, Scope scope = Scope::text);

}  // namespace tarv::regex
