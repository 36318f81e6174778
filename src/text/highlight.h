// Colours for code, one line at a time.
#pragma once

#include "src/ui/theme.h"

namespace tarv::syntax {

enum class Language : std::uint8_t {
  rust,
  zig,
  javascript,
  python,
  go,
  json,
  css,
  markup,  // HTML and XML
  markdown,
  shell,
  toml,
  yaml,
  plain
};

enum class TokenKind : std::uint8_t { plain, keyword, string, number, comment, heading };

// Neighbours differ in kind; together they cover the line.
struct Token {
  std::size_t length;
  TokenKind kind;
  bool operator==(const Token&) const = default;
};

// What is open at the end of a line. Begins as {} and goes from each line to the next.
struct LineState {
  enum class Open : std::uint8_t {
    nothing,
    block_comment,
    triple_string,
    fence,
    markup_comment,
    backtick_string
  };
  Open open = Open::nothing;
  char quote = 0;  // of the triple string
};

// `line` has no line feed.
std::vector<Token> highlight(std::string_view line, Language language, LineState& state);

ui::Color token_color(TokenKind kind, const ui::Theme& theme);

// By a file's name ("main.rs") or the word behind the opening fence of a code block ("rust", "js").
Language language_of(std::string_view name);

}  // namespace tarv::syntax
