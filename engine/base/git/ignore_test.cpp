/*
 * Pins down how patterns match single texts and how the rules of an ignore file decide about a
 * path. Both tests run a table of cases and print the row's pattern or rules with its text or path
 * on failure, since the line number alone would not tell which row it was. Checks that don't fit
 * the table's columns, such as ignoring case in rules or a base folder, stand after it.
 */
#include "engine/base/git/ignore.h"

#include <gtest/gtest.h>

#include "engine/base/git/wildmatch.h"

namespace tarv {
namespace {

// The check after the table has nine stars and 200 "a" without a "b", which plain backtracking
// could not finish in a bearable time.
TEST(Wildmatch, AgreesWithGit) {
  struct Case {
    std::string_view pattern, text;
    bool pathname, ignoreCase, matches;
  };
  const Case cases[] = {
      {"a/*", "a/b", true, false, true},         {"a/*", "a/b/c", true, false, false},
      {"a/**", "a/b/c", true, false, true},      {"**/b", "b", true, false, true},
      {"**/b", "x/y/b", true, false, true},      {"a/**/b", "a/b", true, false, true},
      {"a/**/b", "a/x/y/b", true, false, true},  {"a*b", "a/b", true, false, false},
      {"a*b", "a/b", false, false, true},        {"a?c", "a/c", true, false, false},
      {"[!a-c]x", "dx", true, false, true},      {"[!a-c]x", "bx", true, false, false},
      {"[]a]", "]", true, false, true},          {"[[:digit:]]x", "7x", true, false, true},
      {"[[:nope:]]", "7", true, false, false},   {"[a", "a", true, false, false},
      {"[A-Z]", "q", true, true, true},          {"ABC", "abc", true, true, true},
      {"ABC", "abc", true, false, false},        {"\\*", "*", true, false, true},
      {"\\*", "a", true, false, false},          {"*.tar.*", "x.tar.gz", true, false, true},
      {"x*y*z", "x__y__y_z", true, false, true},
  };
  for (const Case& c : cases) {
    // The two flags go in by position, so their order must stay that of MatchOptions.
    EXPECT_EQ(glob::wildmatch(c.pattern, c.text, {c.pathname, c.ignoreCase}), c.matches)
        << c.pattern << " " << c.text;
  }
  // Gives up instead of trying for hours.
  EXPECT_FALSE(glob::wildmatch("*a*a*a*a*a*a*a*a*b", std::string(200, 'a'), {}));
}

TEST(Ignore, TheLastLineThatFitsDecides) {
  using enum ignore::Verdict;
  // `rules` is a whole file's text, so a row can hold several lines in order.
  struct Case {
    std::string_view rules, path;
    bool folder;
    ignore::Verdict verdict;
  };
  // Neighbouring rows often differ in one thing: "foo/" fits the folder "x/foo" but not a file of
  // that name.
  const Case cases[] = {
      {"foo/", "x/foo", true, ignored},
      {"foo/", "x/foo", false, none},
      {"/foo", "foo", false, ignored},
      {"/foo", "x/foo", false, none},
      {"a/b", "a/b", false, ignored},
      {"a/b", "x/a/b", false, none},
      {"*.o\n!keep.o", "x/keep.o", false, reincluded},
      {"*.o\n!keep.o", "x/a.o", false, ignored},
      {"!keep.o\n*.o", "keep.o", false, ignored},
      {"*.tar.gz", "a.tar.gz", false, ignored},
      {"*.tar.gz", "a.gz", false, none},
      {"*~", "a.c~", false, ignored},
      {"*\n!*.c", "a.h", false, ignored},
      {"*\n!*.c", "a.c", false, reincluded},
      {"*\n!*/", "a", true, reincluded},
      {"#x", "#x", false, none},
      {"\\#x", "#x", false, ignored},
      {" #x", " #x", false, ignored},
      {"foo   ", "foo", false, ignored},
      {"foo\\ ", "foo ", false, ignored},
      {"a\r\nb\r\n", "b", false, ignored},
      {"\xef\xbb\xbf"
       "a",
       "a", false, ignored},
      {"!\n/\n!/\n\n   ", "a", false, none},
      {"build*/out", "build-x/out", true, ignored},
      {"docs/**/*.tmp", "docs/a/b/c.tmp", false, ignored},
      {"*.O", "a.o", false, none},
  };
  for (const Case& c : cases)
    EXPECT_EQ(ignore::RuleSet("", c.rules, false).match(c.path, c.folder), c.verdict)
        << c.rules << " " << c.path;
  // The same rule gives none for "a.o" in the table's last row, where case counts.
  EXPECT_EQ(ignore::RuleSet("", "*.O", true).match("a.o", false), ignored);
  // The path still starts with the base, but both rules count from "src", so "/a" fits "src/a".
  EXPECT_EQ(ignore::RuleSet("src", "/a\nb/c", false).match("src/a", false), ignored);
  EXPECT_EQ(ignore::RuleSet("src", "/a\nb/c", false).match("src/b/c", false), ignored);
}

}  // namespace
}  // namespace tarv
