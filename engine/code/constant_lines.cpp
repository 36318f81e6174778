// Which lines give a name its value for a whole file: "const MAX = 5;", "#define MAX 5", "MAX = 5" in Python.
#include "engine/base/text/text.h"
#include "engine/code/definition_lines.h"

namespace tarv::code_tools {
namespace {

// One match is enough; the order of the words in the list does not matter.
bool holdsAny(std::string_view text, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return text::holdsWord(text, word); });
}

// Types may stand before the name: "static const char* const name[] = {".
bool isCConstant(std::string_view before, std::string_view after, bool indented) {
  const bool named =
      !after.empty() && std::string_view("=[{:;").contains(after[0]) && !after.starts_with("::");
  // A parenthesis or an equals sign before the name means a parameter, a loop or a value, as in
  // "for (const auto x : list)". An indented line also needs a word such as static, so a local
  // "const int n = 5;" is no constant of the file.
  return named && before.find_first_of("(=") == before.npos &&
         holdsAny(before, {"const", "constexpr", "final", "readonly", "let", "val", "var"}) &&
         (!indented || holdsAny(before, {"static", "public", "private", "protected", "internal"}));
}

}  // namespace

bool definesConstant(SourceLanguage language, const SourceLine& line, std::string_view name) {
  std::string_view text = line.trimmed;
  const bool indented = line.whole.starts_with(' ') || line.whole.starts_with('\t');
  // Spaces after the number sign are allowed. The name must come right after define: "#define SIZE
  // MAX" defines SIZE, while MAX is found further on and not at 0.
  if (language == SourceLanguage::cFamily && text.starts_with('#')) {
    text = trimLine(text.substr(1));
    return text.starts_with("define ") && findWholeWord(trimLine(text.substr(7)), name) == 0;
  }
  const std::size_t at = findWholeWord(text, name);
  if (at == text.npos || text.starts_with("//") || text.starts_with('*') || text.starts_with("/*"))
    return false;
  const std::string_view before = trimLine(text.substr(0, at)),
                         after = trimLine(text.substr(at + name.size()));
  if (language == SourceLanguage::cFamily) return isCConstant(before, after, indented);
  if (indented) return false;
  if (language == SourceLanguage::python || language == SourceLanguage::ruby) {
    // "MAX: int = 5" leaves ": int = 5" after the name and counts; "MAX == 5" is a comparison and
    // does not.
    const bool typed = after.starts_with(':') && after.contains(" = ");
    return before.empty() && (typed || (after.starts_with('=') && !after.starts_with("==")));
  }
  // Only the last word before the name decides: "pub static mut COUNT" gives mut, "export const
  // MAX" gives const.
  return text::isOneOf(before.substr(before.find_last_of(" \t") + 1),
                       {"const", "let", "var", "static", "mut"});
}

}  // namespace tarv::code_tools
