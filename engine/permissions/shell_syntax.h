// Where the words of a shell command end, nested quotes and substitutions included. For warnings and
// refusals: what can't be followed gives nothing. Decisions to run something rest on shell_words.h, which
// follows far less.
//
// A backslash at the end of a line joins it with the next one; between two characters that belong together
// such joints are skipped.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::shellSyntax {

enum class ScanMode : std::uint8_t {
  word,                 // to the first blank or operator; redirections stay with their targets
  argumentWord,         // the same, process substitutions included
  doubleQuoted,         // this and the rest: to the end of the construct whose opening was read
  commandSubstitution,  // $(…), <(…), >(…)
  parameterExpansion,   // ${…}
  group,                // a parenthesis within a word, as in *(a|b)
};

// The position after it; nothing when it has no end or nests too deeply.
std::optional<std::size_t> scanWord(std::string_view text, std::size_t start, ScanMode mode, int depth = 0);
// The same for one character, or one quoted or expanded piece.
std::optional<std::size_t> skipUnit(std::string_view text, std::size_t at, ScanMode mode, int depth = 0);

bool hasHereDocument(std::string_view text);

struct ShellWord {
  std::string_view text;  // without a redirection that follows it; empty: no further word on this line
  std::size_t start = 0;
  std::size_t end = 0;
};
// The next word that is no redirection. Is "12" in "12>log" a file descriptor? With `multiDigit`, yes; checks
// ask both ways. Nothing for text that can't be followed, here-documents included.
std::optional<ShellWord> nextWord(std::string_view command, std::size_t start, bool multiDigit);
// The same for a word after the command's name; nothing also when there is none.
std::optional<ShellWord> nextArgumentWord(std::string_view command, std::size_t start, bool multiDigit);

std::string joinWordContinuations(std::string_view word);
// The command with its lines joined; as it is when an expansion or a here-document makes that unclear.
std::string joinContinuations(std::string_view command);

}  // namespace tarv::shellSyntax
