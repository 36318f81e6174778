// Which writing system a text is mainly written in.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace tarv::text {

enum class Script : std::uint8_t {
  latin,
  cyrillic,
  arabic,
  hebrew,
  devanagari,
  thai,
  greek,
  korean,
  japanese,
  han,
};

// Letters of each script: Latin, Cyrillic, Arabic, Hebrew, Devanagari, Thai, Greek, Hangul, Hiragana,
// Katakana, Han.
using ScriptCounts = std::array<std::uint64_t, 11>;

// With `skipAsides`, letters in code spans, quotations and brackets don't count.
ScriptCounts countScriptLetters(std::string_view text, bool skipAsides = false);

struct ScriptChoice {
  std::uint64_t letters = 0;     // all that were counted
  std::uint64_t dominant = 0;    // those of the winning script
  std::optional<Script> script;  // nothing when there are no letters, or a tie
};
ScriptChoice pickScript(const ScriptCounts& counts);

// "und-Latn", "ja"
std::string_view languageTag(Script script);

struct ScriptVerdict {
  std::uint64_t letters = 0;
  std::uint64_t dominant = 0;
  Script script = Script::latin;
  bool definite = false;
};
// The script of an answer. English sentences don't hide the script of the text around them, nor do names in
// Latin letters make a text Latin.
ScriptVerdict detectScript(std::string_view text);

bool isEnglishMarkerWord(std::string_view word);

}  // namespace tarv::text
