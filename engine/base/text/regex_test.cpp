/*
 * Puts patterns to compile, matches, find and diagnose, and compares the answers with tables of
 * expected ones. Nothing compiled is kept from one case to the next, so cases can be added or
 * moved freely. Patterns outside the language go to both diagnose and compile, since the two have
 * to agree on what is refused.
 */
#include "engine/base/text/regex.h"

#include <gtest/gtest.h>

namespace tarv::regex {
namespace {

TEST(Regex, Matches) {
  struct Case {
    std::string_view pattern, text;
    bool matches;
  };
  // Scope::text is the default, so $ holds only at the very end: "abc$" fails on "abc\n", and a
  // dot takes a line feed. Even the negated class [^a] refuses the broken byte \xff.
  for (auto [pattern, text, matches] : {Case{"", "", true},
                                        Case{"a*", "b", true},
                                        Case{"x|", "y", true},
                                        Case{"abc", "xxabcxx", true},
                                        Case{"^abc", "xxabc", false},
                                        Case{"abc$", "xxabc", true},
                                        Case{"abc$", "abc\n", false},
                                        Case{"^$", "", true},
                                        Case{"^$", "\n", false},
                                        Case{"a.b", "a\nb", true},
                                        Case{"^é+$", "éé", true},
                                        Case{"^é+$", "\xc3", false},
                                        Case{"^.$", "ä", true},
                                        Case{"[äöü]", "é", false},
                                        Case{"^[一-龥]+$", "中文", true},
                                        Case{"[一-龥]", "д", false},
                                        Case{"^[^ä]$", "é", true},
                                        Case{"^..$", "é", false},
                                        Case{"^[]a]+$", "a]", true},
                                        Case{"^[a-]+$", "a-a", true},
                                        Case{"^[-a]+$", "a-a", true},
                                        Case{"[^a]", "\xff", false},
                                        Case{"^[b-d]$", "c", true},
                                        Case{R"(a\.b)", "axb", false},
                                        Case{R"(\W)", "é", true},
                                        Case{R"([^\S])", "\v", true},
                                        Case{R"(^\s$)", "\v", true},
                                        Case{R"(^[\d.]+$)", "1.5", true},
                                        Case{"(?:ab)+?c", "ababc", true},
                                        Case{"^*a", "ba", true},
                                        Case{"a|b|c", "c", true},
                                        Case{"^(a|b)?$", "b", true},
                                        Case{R"([^\w\W])", "a", false},
                                        Case{"^[é]$", "é", true},
                                        Case{R"(fn \w+Alloc\()", "fn heapAlloc(x", true}}) {
    auto program = compile(pattern);
    // Has to stop the test on a refused pattern, because the next line dereferences the program.
    ASSERT_TRUE(program) << pattern;
    EXPECT_EQ(program->matches(text), matches) << pattern << " on " << text;
  }
}

TEST(Regex, IgnoresTheCaseOfAsciiLetters) {
  EXPECT_TRUE(compile("todo: [x-z]", true)->matches("ToDo: Y"));
  // The negated class leaves out both cases of a, so neither letter of the text can match.
  EXPECT_FALSE(compile("[^a]", true)->matches("aA"));
  // The range runs from 0x3f to 0x5a and so holds the capitals; z matches through Z, though its
  // own code 0x7a lies outside.
  EXPECT_TRUE(compile("^[?-Z]$", true)->matches("z"));
  // The sign is e2 82 ac. Its first byte and c2 differ by 0x20, as a capital and its small letter
  // do, so folding single bytes would match here by mistake.
  EXPECT_FALSE(compile("€", true)->matches("\xc2\x82\xac"));
}

TEST(Regex, FindsWithinLines) {
  const std::string_view text = "ab\n\nb c\n";
  // Offsets: a 0, b 1, line feeds 2 and 3, b 4, space 5, c 6. "b\s" passes over the b at 1, as the
  // line feed after it is out of reach, and finds the one at 4. The last pattern would need to
  // join the first line to the third.
  const std::tuple<std::string_view, std::size_t, std::size_t> cases[] = {
      {"^b", 0, 4},     {"b$", 0, 1}, {"^$", 0, 3}, {"b[^a]*c", 0, 4},
      {R"(b\s)", 0, 4}, {"b.", 0, 4}, {"b", 2, 4},  {"a(.|\\W)*c", 0, text.npos},
  };
  for (const auto& [pattern, from, found] : cases)
    EXPECT_EQ(compile(pattern, false, Scope::line)->find(text, from), found) << pattern;
}

TEST(Regex, TellsWhatItDoesNotHave) {
  using enum ErrorKind;
  struct Case {
    std::string_view pattern;
    SyntaxError error;
  };
  for (auto [pattern, error] : {Case{"(?i)abc", {0, 4, inlineFlags}},
                                Case{"(?i", {0, 3, inlineFlags}},
                                Case{"(?", {0, 2, needsEscape}},
                                Case{"(?=x)", {0, 3, lookaround}},
                                Case{"a(?<!x)", {1, 4, lookaround}},
                                Case{"(?<n>x)", {0, 3, needsEscape}},
                                Case{R"(\bword)", {0, 2, wordBoundary}},
                                Case{R"((a)\1)", {3, 2, backreference}},
                                Case{R"([\b])", {1, 2, needsEscape}},
                                Case{R"(\n)", {0, 2, needsEscape}},
                                Case{R"(\0)", {0, 2, needsEscape}},
                                Case{R"(a\)", {1, 1, needsEscape}},
                                Case{"a{2}b)", {1, 3, countedRepetition}},
                                Case{"a{2,5}", {1, 5, countedRepetition}},
                                Case{"a{,5}", {1, 1, needsEscape}},
                                Case{"a{2", {1, 1, needsEscape}},
                                Case{"}", {0, 1, needsEscape}},
                                Case{"a)", {1, 1, unmatchedClose}},
                                Case{"(a", {0, 1, unclosedGroup}},
                                Case{"[abc", {0, 1, unclosedClass}},
                                Case{"[^", {0, 1, unclosedClass}},
                                Case{"[]", {0, 1, unclosedClass}},
                                Case{"[z-a]", {0, 1, needsEscape}},
                                Case{R"([a-\d])", {0, 1, needsEscape}},
                                Case{"*a", {0, 1, nothingToRepeat}},
                                Case{"a|+b", {2, 1, nothingToRepeat}},
                                Case{"(?:*)", {3, 1, nothingToRepeat}},
                                Case{"a**", {2, 1, nothingToRepeat}},
                                Case{"a???", {3, 1, nothingToRepeat}}}) {
    EXPECT_EQ(diagnose(pattern), error) << pattern;
    EXPECT_FALSE(compile(pattern)) << pattern;
  }
}

TEST(Regex, HasLimits) {
  auto nested = [](std::size_t depth) { return std::string(depth, '(') + std::string(depth, ')'); };
  EXPECT_FALSE(diagnose(nested(32)));
  // The 33rd opening parenthesis, at offset 32, is the first one too deep.
  EXPECT_EQ(diagnose(nested(33)), (SyntaxError{32, 1, ErrorKind::needsEscape}));
  EXPECT_TRUE(compile(std::string(1024, 'a')));
  EXPECT_EQ(compile(std::string(1025, 'a')).error(), Error::PatternTooLong);
  std::string large;
  while (large.size() < 1020) large += R"(\W)";
  // 510 times two bytes make 1020, within the 1024 allowed, so here it is the cost of compiling
  // that is refused.
  EXPECT_EQ(compile(large).error(), Error::PatternTooLong);
}

}  // namespace
}  // namespace tarv::regex
