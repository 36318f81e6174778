/*
 * Runs regex_search on files in a test folder and compares its answers, from the count in the
 * first line to the notes about skipped files. The tests cover the three modes, paging, globs,
 * size and permission limits, the order of results from many files, and the messages for patterns
 * that are refused.
 */
#include "engine/code/testing.h"

namespace tarv::code_tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class RegexSearch : public ToolTest {
 protected:
  std::string search(std::string_view arguments) { return run(parseRegexSearch, arguments); }
};

TEST_F(RegexSearch, ShowsLinesFilesAndCounts) {
  ASSERT_TRUE(fs::makePathRecursive(folder.path("src")));
  // Lines end in a return and a newline here, so tidy$ matches because the return is dropped. The
  // line x and the empty one after it are the 2 that ^.?$ finds; nothing is counted behind the
  // last newline.
  folder.write("a.md", "x\r\n\r\n// TODO: tidy\r\n");
  folder.write("src/b.ts", "FIXME\nnone\ntodo\tTODO");
  // An empty file has no line to match but counts as searched, so it is among the 3 and the 2
  // files searched below.
  folder.write("src/c.tsx", "");
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"pattern":"TODO|FIXME"})",
       "3 matches for TODO|FIXME\n - a.md:3: // TODO: tidy\n - src/b.ts:1: FIXME\n - src/b.ts:3: "
       "todo\tTODO\n"},
      {R"({"pattern":"TODO|FIXME","head_limit":1,"offset":1})",
       "3 matches for TODO|FIXME (showing 2-2)\n - src/b.ts:1: FIXME\n... more matches available; use offset "
       "2 "
       "to continue\n"},
      {R"({"pattern":"O","offset":7})", "2 matches for O (none from offset 7 on)\n"},
      {R"({"pattern":"^todo","case_insensitive":true,"path":"src/b.ts","include":"*.md"})",
       "1 matches for ^todo\n - src/b.ts:3: todo\tTODO\n"},
      {R"({"pattern":"tidy$","mode":"files_with_matches"})", "1 files match tidy$\n - a.md\n"},
      {R"({"pattern":"^.?$","mode":"count"})", "2 matches in 1 files for ^.?$ (3 files searched)\n"},
      {R"({"pattern":"o","include":"*.{ts,tsx}","mode":"count"})",
       "2 matches in 1 files for o (2 files searched)\n"},
      {R"({"pattern":"FIX","path":"src","include":"src/*.ts"})", "1 matches for FIX\n - src/b.ts:1: FIXME\n"},
      {R"({"pattern":"x$","include":"*.ts"})", "no matches for x$ (1 files searched)\n"},
  };
  for (const auto& [arguments, answer] : cases)
    EXPECT_EQ(search(arguments), std::string("[regex] ").append(answer)) << arguments;
}

TEST_F(RegexSearch, TellsWhatItSkipped) {
  // The length is given because a plain literal would end at the zero byte, and that byte is what
  // makes the file count as binary.
  folder.write("binary", std::string("x\0", 2));
  folder.write("large", std::string((2 << 20) + 1, 'x'));
  // Exactly 2 MiB is still searched; one byte more, as in large, is not.
  folder.write("largest", std::string(2 << 20, 'x'));
  EXPECT_THAT(search(R"({"pattern":"x"})"),
              EndsWith("xxx...\n... skipped 1 file over 2 MiB\n... skipped 1 binary or non-UTF-8 file\n"));
  context.maySearch = [](std::string_view path) { return !path.ends_with("largest"); };
  EXPECT_THAT(search(R"({"pattern":"x","path":"largest"})"), HasSubstr("permission rules"));
  EXPECT_THAT(search(R"({"pattern":"x","path":"none"})"),
              StartsWith("regex_search: no file or folder at none."));
}

// Many threads, one order.
TEST_F(RegexSearch, KeepsTheOrderOfTheFiles) {
  std::string expected = "[regex] 600 matches for b+ (showing 299-302)\n";
  // Files 100 to 399 have two matching lines each, 600 in all. Offset 298 passes over the 149
  // files up to 248, so the page begins with 249.
  for (int i = 100; i < 400; ++i) folder.write(std::to_string(i), "b\na\nbb\n");
  expected += " - 249:1: b\n - 249:3: bb\n - 250:1: b\n - 250:3: bb\n";
  EXPECT_THAT(search(R"({"pattern":"b+","offset":298,"head_limit":4})"), StartsWith(expected));
}

TEST_F(RegexSearch, TellsHowToMendAPattern) {
  EXPECT_EQ(
      search(R"({"pattern":"(?i)todo"})"),
      "regex_search field \"pattern\" is not a supported regex at byte 0 (\"(?i)\"). Inline flags are not "
      "supported; pass case_insensitive=true instead. Supported: literals, . ^ $ ( ) (?:) | * + ? and lazy "
      "forms, [...] classes, \\d \\w \\s \\D \\W \\S.");
  EXPECT_THAT(search(R"({"pattern":"a)b"})"), HasSubstr("at byte 1 (\")\"). This ) has no matching ("));
  EXPECT_THAT(search(R"({"pattern":""})"), EndsWith("must not be empty"));
  EXPECT_THAT(search(R"({"pattern":"a","mode":"Count"})"),
              EndsWith("must be one of matches, files_with_matches, count"));
  std::string large;
  // JSON turns the two backslashes into one, so the pattern is \W 500 times: 1000 bytes, which is
  // under the limit of 1024. It gets past parsing and is refused when it is compiled.
  for (int i = 0; i < 500; ++i) large += R"(\\W)";
  EXPECT_THAT(search("{\"pattern\":\"" + large + "\"}"), EndsWith("split it into simpler searches"));
}

}  // namespace
}  // namespace tarv::code_tools
