// The engine's one regular-expression language, for search, hook matchers and monitors: literals, . [...] ^ $
// ( )
// (?:...) | * + ? \d \w \s. It works on bytes and never backtracks.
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

class Program {
 public:
  Program(Program&&) noexcept;
  Program& operator=(Program&&) noexcept;
  ~Program();

  // Whether some part of the text matches; ^ and $ are its ends. From any thread.
  bool matches(std::string_view text) const;

 private:
  friend Result<Program> compile(std::string_view pattern, bool ignoreCase);
  explicit Program(std::unique_ptr<re2::RE2> compiled);

  std::unique_ptr<re2::RE2> compiled_;
};

// Errors: PatternTooLong (above 1024 bytes, or too much to compile), InvalidPattern. Letters are ASCII
// letters when case is ignored.
Result<Program> compile(std::string_view pattern, bool ignoreCase = false);

}  // namespace tarv::regex
