/*
 * Runs whole texts through the highlighter and compares a readable picture of the tokens; it also
 * tries the search for a language and the line diff. One LineState lives through all lines of a
 * text, so the cases with several lines show that comments, strings and fences go on and end.
 */
#include "src/text/highlight.h"

#include <gtest/gtest.h>

#include "src/text/edit_diff.h"

namespace tarv::syntax {
namespace {

// The lines with each token's kind in front of it: "K:let| |S:'a'".
std::string show(Language language, std::string_view text) {
  std::string out;
  LineState state;
  // With <= a text that is empty or ends in a line feed still gets its last, empty line; end + 1
  // then goes beyond the size and ends the loop.
  for (std::size_t at = 0; at <= text.size();) {
    const std::size_t end = std::min(text.find('\n', at), text.size());
    const std::string_view line = text.substr(at, end - at);
    std::size_t from = 0;
    for (const Token& token : highlight(line, language, state)) {
      // Indexed by the value of TokenKind, so the marks must follow the enum's order.
      constexpr const char* marks[] = {"", "K:", "S:", "N:", "C:", "H:"};
      if (from > 0) out += '|';
      out += marks[static_cast<int>(token.kind)];
      out += line.substr(from, token.length);
      from += token.length;
    }
    // The token lengths must add up to the line, whatever the case expects.
    EXPECT_EQ(from, line.size());
    at = end + 1;
    if (end < text.size()) out += '\n';
  }
  return out;
}

TEST(Highlight, ColoursWhatItKnows) {
  using enum Language;
  const std::tuple<Language, const char*, const char*> cases[] = {
      {rust, "let c = 'a'; // done", "K:let| c = |S:'a'|; |C:// done"},
      {rust, "fn f<'a>() x1 1.2.3", "K:fn| f<'a>() x1 |N:1.2.3"},
      {rust, "a /* b\nc */ let", "a |C:/* b\nC:c */| |K:let"},
      {python, "x = \"\"\"a\nb\"\"\" in", "x = |S:\"\"\"a\nS:b\"\"\"| |K:in"},
      {javascript, "`a\nb` + $x", "S:`a\nS:b`| + $x"},
      {json, R"({"name": "x", "n": 1.5})", R"({|K:"name"|: |S:"x"|, |K:"n"|: |N:1.5|})"},
      {yaml, "enabled: yes", "K:enabled|: |K:yes"},
      {yaml, "a::b", "a::b"},
      {toml, "title = 1", "K:title| = |N:1"},
      {toml, "  title = 1", "  title = |N:1"},
      {shell, "echo $HOME ${PATH} # note", "K:echo| |N:$HOME| |N:${PATH}| |C:# note"},
      {markdown, "```rust\nlet x\n```\n# Title\n- a `b` c",
       "C:```rust\nlet x\nC:```\nH:# Title\nK:-| a |S:`b`| c"},
      {markup, "<a href=\"x\">y</a> <!-- z", "K:<a| href=|S:\"x\"|K:>|y|K:</a>| |C:<!-- z"},
      {plain, "let x", "let x"},
  };
  for (const auto& [language, text, shown] : cases) EXPECT_EQ(show(language, text), shown);
}

TEST(Highlight, KnowsLanguagesByName) {
  EXPECT_EQ(language_of("src/main.RS"), Language::rust);
  EXPECT_EQ(language_of("tsx"), Language::javascript);
  EXPECT_EQ(language_of("notes.txt"), Language::plain);
}

TEST(EditDiff, ShowsOnlyWhatChanged) {
  using diff::DiffLine;
  // The carriage return behind x and the missing last line feed don't show up as changes.
  EXPECT_EQ(diff::edit_diff_lines("a\nb\nc\n", "a\nx\r\nc"), (std::vector<DiffLine>{{'-', "b"}, {'+', "x"}}));
  EXPECT_EQ(diff::edit_diff_lines("", "a\n"), (std::vector<DiffLine>{{'+', "a"}}));
  EXPECT_TRUE(diff::edit_diff_lines("a\r\n", "a\n").empty());
  EXPECT_EQ(diff::hunk_start("-12,5"), 12u);
  EXPECT_EQ(diff::hunk_start("+abc"), 1u);
}

}  // namespace
}  // namespace tarv::syntax
