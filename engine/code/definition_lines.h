// Which lines of a source file open a definition, told line by line: a guess, no parser.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv::code_tools {

enum class SourceLanguage : std::uint8_t {
  zig,
  rust,
  javascript,  // and TypeScript
  python,
  go,
  markdown,
  cFamily,  // also Java, C#, Kotlin, Swift, PHP ...
  ruby,
  shell,
  lua,
  generic,
};

// By the extension.
SourceLanguage languageOfPath(std::string_view path);
std::string_view languageName(SourceLanguage language);  // "c-family"

struct SourceLine {
  std::string_view whole;    // without its end
  std::string_view trimmed;  // without blanks at both ends; never empty
  std::string_view next;     // the next line that isn't blank, trimmed; may be empty
};
bool isDefinitionLine(SourceLanguage language, const SourceLine& line);

// A function's parameters may stand on several lines: the line together with those that close its
// parentheses, which `joined` holds. `rest` is what follows the line; sets `next`.
SourceLine withParameters(SourceLanguage language, SourceLine line, std::string_view rest,
                          std::string& joined);

// Whether a definition line defines this name: "Start" and not "Server" in "func (s *Server) Start() {".
bool definesName(SourceLanguage language, std::string_view trimmed, std::string_view name);

// Whether the line gives this name a value that the whole file may use. An outline lists no such lines.
bool definesConstant(SourceLanguage language, const SourceLine& line, std::string_view name);

// Letters, "_", "$" and everything beyond ASCII; digits, too, but not at the start of a name.
bool startsName(char c);
bool continuesName(char c);
// Where the word stands in the text with nothing of a longer name around it, or npos.
std::size_t findWholeWord(std::string_view text, std::string_view word, std::size_t from = 0);

// Without spaces and tabs at both ends.
std::string_view trimLine(std::string_view line);
// Takes the next line off `rest`, without its end.
std::string_view nextLine(std::string_view& rest);
// The next line in `rest` that isn't blank, trimmed; may be empty.
std::string_view firstFilledLine(std::string_view rest);

}  // namespace tarv::code_tools
