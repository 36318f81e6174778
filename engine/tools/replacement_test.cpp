/*
 * Checks applyReplacements on short strings: what gets replaced, which content several
 * replacements look at, how line ends are kept and how failures are worded. Most cases go through
 * apply, which runs a single replacement and folds result and error into one string, so both are
 * compared in the same way.
 */
#include "engine/tools/replacement.h"

#include <gmock/gmock.h>

#include "engine/tools/mutation.h"

namespace tarv {
namespace {

// Success and failure come back alike, so a case that expects an error has to check its wording.
std::string apply(std::string_view content, std::string from, std::string to, bool all = false,
                  bool quote = true) {
  const EditReplacement replacement{std::move(from), std::move(to), all};
  auto result = editFile::applyReplacements(content, {&replacement, 1}, quote);
  return result ? *result : result.error();
}

TEST(Replacement, ReplacesOneOrAll) {
  EXPECT_EQ(apply("a b a", "b", "c"), "a c a");
  // Hits don't overlap: the pairs at 0 and 2 are replaced, the one at 1 isn't seen.
  EXPECT_EQ(apply("aaaa", "aa", "b", true), "bb");
  EXPECT_EQ(apply("a b a", "a", "", true), " b ");
}

TEST(Replacement, SeveralLookAtTheFileAsItWas) {
  const auto edit = [](std::string_view content, const std::vector<EditReplacement>& edits) {
    auto result = editFile::applyReplacements(content, edits, true);
    return result ? *result : result.error();
  };
  // Both texts are found in the original, so the second edit doesn't undo the first.
  EXPECT_EQ(edit("left right", {{"left", "right"}, {"right", "left"}}), "right left");
  EXPECT_EQ(edit("a b", {{"a", "b"}, {"b", "c"}}), "b c");
  // "two" isn't in the original, so it waits and is found in what the first edit made.
  EXPECT_EQ(edit("one", {{"one", "two"}, {"two", "three"}}), "three");
  // "x" stands twice in the original and is put off; once "x y" has become "z", a single "x" is
  // left.
  EXPECT_EQ(edit("x y x", {{"x y", "z"}, {"x", "w"}}), "z w");
  // The second text is in neither version, so the error quotes the original line, not "return
  // total;".
  EXPECT_THAT(edit("return count;", {{"count", "total"}, {"return counts;", "x"}}),
              testing::HasSubstr("reads:\nreturn count;"));
}

TEST(Replacement, MixedLineEndsAreFound) {
  // The stretch that matched holds a CR LF, so the new line end becomes CR LF although the old one
  // before "c" was a plain LF.
  EXPECT_EQ(apply("a\r\nb\nc\r\nd", "a\nb\nc", "x\ny"), "x\r\ny\r\nd");
  EXPECT_EQ(apply("a\nb\r\nc", "a\r\nb\nc", "x"), "x");
}

TEST(Replacement, TellsWhyNot) {
  constexpr std::string_view notFound =
      "edit_file failed: old_string not found in file. Re-read the file to see its current contents; if the "
      "change is "
      "already applied, do not retry this edit.";
  EXPECT_EQ(apply("x", "x", "x"), "edit_file failed: old_string and new_string are identical");
  EXPECT_THAT(apply("x", "", "y"), testing::HasSubstr("old_string is empty"));
  EXPECT_EQ(apply("", "", "y"), "y");
  EXPECT_EQ(apply("some long line", "some long like", "y", false, false), notFound);
  EXPECT_EQ(apply("a a a", "a", "b", false, false),
            "edit_file failed: old_string is not unique (found 3 occurrences), provide more context");
  // 2^20 times 17 bytes make 17 MiB, over the limit. With 16 bytes the result is exactly 16 MiB,
  // which still passes.
  EXPECT_EQ(
      apply(std::string(1 << 20, 'a'), "a", std::string(17, 'b'), true),
      "edit_file failed: the edit would make the file larger than the 16 MiB limit for edit_file; make the "
      "change with a shell command instead");
  EXPECT_EQ(apply(std::string(1 << 20, 'a'), "a", std::string(16, 'b'), true).size(), 16u << 20);
}

TEST(Replacement, QuotesTheClosestLines) {
  constexpr std::string_view file = "int main() {\n  int count = 0;\n  return count;\n}\n";
  // The old text differs in its indentation and in one word, yet the two lines are close enough to
  // be quoted.
  EXPECT_EQ(apply(file, "\tint count = 0;\n\treturn total;\n", "x"),
            "edit_file failed: old_string not found in file; the closest match is lines 2-3.\nThey currently "
            "read:\n"
            "  int count = 0;\n  return count;\nIf the change is already applied, do not retry this edit.");
  EXPECT_EQ(
      apply(file, "return counter;", "x"),
      "edit_file failed: old_string not found in file; the closest match is line 3.\nIt currently reads:\n"
      "  return count;\nIf the change is already applied, do not retry this edit.");
}

TEST(Replacement, QuotesWhereTheTextStands) {
  EXPECT_EQ(apply("1\n2\n3\nx\n5\n6\n7\n8\nx\n", "x", "y"),
            "edit_file failed: old_string is not unique (found 2 occurrences, on lines 4, 9), provide more "
            "context\n"
            "Lines 2-4 read:\n2\n3\nx\nLines 7-9 read:\n7\n8\nx");
  // Two hits on one line count as two occurrences, but the line is named once.
  EXPECT_EQ(
      apply("x x\n", "x", "y"),
      "edit_file failed: old_string is not unique (found 2 occurrences, on line 1), provide more context\n"
      "Line 1 reads:\nx x");
  // With six hits, five line numbers are written and dots stand for the rest.
  EXPECT_THAT(apply("x\nx\nx\nx\nx\nx\n", "x", "y"), testing::HasSubstr("on lines 1, 2, 3, 4, 5, ...)"));
}

}  // namespace
}  // namespace tarv
