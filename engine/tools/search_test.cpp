// grep_files and glob_files.
#include <fmt/core.h>
#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/git/git_config.h"
#include "engine/base/git/git_index.h"
#include "engine/base/git/ignore.h"
#include "engine/conversation/tool_context.h"
#include "engine/tools/grep_scan.h"
#include "engine/tools/line_search.h"
#include "engine/tools/rows.h"
#include "tests/support/fuzz.h"

namespace tarv {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Gives each test a folder of its own as the workspace. Tests fill it with write, then call a tool
// through run with the JSON that a model would send, and compare the whole text of the answer.
class Search : public testing::Test {
 protected:
  Search() { context.workspaceRoot = folder.path(); }

  // Returns nothing because ASSERT_TRUE needs a void function. A failed assertion leaves only this
  // helper; the test that called it goes on.
  void write(std::string_view path, std::string_view text = "x") const {
    ASSERT_TRUE(fs::makePathRecursive(*paths::parent(folder.path(path))));
    folder.write(path, text);
  }
  std::string run(const ToolDef& tool, std::string_view arguments) {
    // Arguments that parse refuses answer with the error's text, so a table can hold refusals and
    // results side by side.
    auto request = tool.parse(context, arguments);
    return request ? (*request)->run(context).value().text : request.error().text;
  }
  std::string grep(std::string_view arguments) { return run(toolRows::grepFiles, arguments); }
  std::string glob(std::string_view arguments) { return run(toolRows::globFiles, arguments); }

  TestFolder folder;
  ToolContext context;
};

TEST_F(Search, GrepShowsLinesFilesAndCounts) {
  write("a.txt", "one\nneedle\tx\nthree\n");
  write("b/c.md", "Needle needle\r\n");
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"pattern":"needle"})",
       "[grep] 2 matches for needle\n - a.txt:2: needle\tx\n - b/c.md:1: Needle needle\n"},
      {R"({"pattern":"needle","context_lines":1,"path":"a.txt"})",
       "[grep] 1 matches for needle\n   a.txt:1- one\n - a.txt:2: needle\tx\n   a.txt:3- three\n"},
      {R"({"pattern":"NEEDLE","case_insensitive":true,"mode":"files_with_matches"})",
       "[grep] 2 files with matches for NEEDLE\n - a.txt\n - b/c.md\n"},
      {R"({"pattern":"needle","mode":"count"})", "[grep] count 2 matching lines in 2 files for needle\n"},
      {R"({"pattern":"needle","include":"*.md"})",
       "[grep] 1 matches for needle\n - b/c.md:1: Needle needle\n"},
      {R"({"pattern":"needle","include":"b/*"})",
       "[grep] 1 matches for needle\n - b/c.md:1: Needle needle\n"},
      {R"({"pattern":"needle","head_limit":1})",
       "[grep] 1 matches for needle (showing 1-1 of 2)\n - a.txt:2: needle\tx\n... more matches available; "
       "use offset "
       "1 to continue\n"},
      {R"({"pattern":"needle","offset":5})", "[grep] no matches for needle at offset 5 (2 total matches)\n"},
      {R"({"pattern":"needle\n","path":"a.txt","include":""})",
       "[grep] 1 matches for needle\n - a.txt:2: needle\tx\n"},
      {R"({"pattern":"needle","include":"*.{js,md}, ./x/*.h"})",
       "[grep] 1 matches for needle\n - b/c.md:1: Needle needle\n"},
      {R"({"pattern":"e\nt"})",
       "grep_files field \"pattern\" must be one line; search for one line of the text"},
      {R"({"pattern":"x","path":"none"})", "Unable to resolve grep search root: none (FileNotFound)"},
  };
  for (const auto& [arguments, answer] : cases) EXPECT_EQ(grep(arguments), answer) << arguments;
}

TEST_F(Search, GrepLeavesOutWhatIsNoText) {
  // The length is given because a plain literal would end at its zero byte: six letters, a line
  // break and the zero make 8.
  write("nul", std::string("needle\n\0", 8));
  // A byte that isn't valid UTF-8 doesn't make a file binary; this one is still listed below.
  write("latin", "needle\n\xff\n");
  TestFolder elsewhere;
  elsewhere.write("f", "needle");
  // This link leads out of the workspace, so its target must not turn up although it holds the
  // word.
  ASSERT_TRUE(native::makeLink(elsewhere.path("f"), folder.folder(), "out"));
  write("real", "needle");
  // A link to a file within the workspace is searched and listed under its own name.
  ASSERT_TRUE(native::makeLink("real", folder.folder(), "inside"));
  EXPECT_EQ(grep(R"({"pattern":"needle","mode":"files_with_matches"})"),
            "[grep] 3 files with matches for needle\n - inside\n - latin\n - real\n"
            "... left out 1 binary file; name one in path to search it\n");
  // Naming the file in path overrides the rule about binary files.
  EXPECT_THAT(grep(R"({"pattern":"needle","path":"nul"})"), HasSubstr("nul:1: needle"));
}

TEST_F(Search, GrepKnowsOtherLettersAndShowsThemAsTheyAre) {
  // The second line's literal is split after \x9c because the B and E that follow would be read as
  // more hex digits of the escape. It ends in U+200C, which is invisible, and an exclamation mark.
  write("a",
        "\xd0\x9e\xd1\x88\xd0\xb8\xd0\xb1\xd0\xba\xd0\xb0\n\xc3\x9c"
        "BER\xe2\x80\x8c!\n");
  // The pattern differs from the file in the case of its first and third letters, once in each
  // direction, so both sides have to be folded.
  EXPECT_THAT(grep(R"({"pattern":"\u043e\u0448\u0418\u0431","case_insensitive":true})"),
              HasSubstr(" - a:1: "));
  // Folding is for the comparison only: the line comes back with its capital letters and with the
  // invisible character unchanged.
  EXPECT_THAT(grep(R"({"pattern":"\u00fcber","case_insensitive":true})"), HasSubstr(" - a:2: \xc3\x9c"
                                                                                    "BER\xe2\x80\x8c!\n"));
}

TEST_F(Search, GrepShowsTheMatchOfALongLine) {
  // A single line of 10,006 bytes with the match in the middle. Showing only the start of the line
  // would hide the match, so the excerpt has to move to it.
  write("a", std::string(5000, 'x') + "needle" + std::string(5000, 'y'));
  const std::string found = grep(R"({"pattern":"needle"})");
  EXPECT_THAT(found, HasSubstr("a:1: ...xxx"));
  EXPECT_THAT(found, HasSubstr("xneedley"));
  // The bound covers the whole answer, the heading included.
  EXPECT_LT(found.size(), 2100u);
}

TEST_F(Search, GrepShowsNothingThatRulesDeny) {
  write("secrets/key", "needle");
  write("a", "needle");
  // The name of this link isn't denied, only its target is. A check of the name alone would show
  // the secret line under "b".
  ASSERT_TRUE(native::makeLink("secrets/key", folder.folder(), "b"));
  // The rule is given full paths, so it compares with the full path of the folder.
  context.maySearch = [&](std::string_view path) { return !path.starts_with(folder.path("secrets")); };
  const std::string note = "... left out files that permission rules keep from being read\n";
  EXPECT_EQ(grep(R"({"pattern":"needle"})"), "[grep] 1 matches for needle\n - a:1: needle\n" + note);
  // Unlike the rule about binary files, this one holds even when path names the file itself.
  EXPECT_EQ(grep(R"({"pattern":"needle","path":"secrets/key"})"), "[grep] no matches for needle\n" + note);
}

TEST_F(Search, GrepStopsAt2000MatchesInOrder) {
  std::string thousand;
  for (int i = 0; i < 1000; ++i) thousand += "needle\n";
  // Names of three digits make the order by name the same as the order by number. Together the
  // files hold 100 times 1000, or 100,000, matching lines.
  for (int i = 0; i < 100; ++i) write(fmt::format("{:03}", i), thousand);
  EXPECT_THAT(grep(R"({"pattern":"needle","mode":"files_with_matches"})"),
              StartsWith("[grep] 100 files with matches for needle\n - 000\n - 001\n"));
  // The limit of 2000 is for matches shown as lines; counts and lists of files go through
  // everything.
  EXPECT_THAT(grep(R"({"pattern":"needle","mode":"count"})"),
              HasSubstr("count 100000 matching lines in 100 files"));
  EXPECT_THAT(grep(R"({"pattern":"needle","offset":1999})"),
              HasSubstr("(showing 2000-2000 of 2000)\n - 001:1000: "));
}

TEST_F(Search, LinesOfAnyLength) {
  // Longer than the buffer, the text across the seam of two reads, more lines behind it.
  for (const std::size_t before : {10u, 262'140u, 262'142u, 300'000u, 600'000u}) {
    // The short line after the long one shows that line numbers stay right, and "last" has no line
    // break at its end.
    write("f", "first\n" + std::string(before, 'x') + "needle" + std::string(before, 'y') + "\nneedle\nlast");
    // With 262,140 or 262,142 bytes before it, the word in this file lies across the 256 KiB mark:
    // it starts 4 or 2 bytes ahead of it.
    write("g", std::string(before, 'x') + "needle");
    const auto found = grep(R"({"pattern":"needle"})");
    EXPECT_THAT(found, HasSubstr("xneedley")) << before;
    EXPECT_THAT(found, HasSubstr("\n - f:3: needle\n - g:1: ")) << before;
  }
  // The token is cancelled before the scan begins. The file does hold "last", so a scan that
  // ignored the token would succeed.
  CancelSource cancel;
  cancel.cancel();
  EXPECT_EQ(grepScan::scanFile(folder.path("f"), {.pattern = "last", .control = {.cancel = cancel.token()}})
                .error(),
            Error::Cancelled);
}

// Takes std::string::find as the measure: for the same part and start, LiteralSearch must give the
// same place, or npos.
TEST(Literal, FindsWhatAPlainSearchFinds) {
  std::string text;
  // The remainder by 7 picks one of the seven characters. Squares repeat modulo 97, so the text
  // repeats every 97 characters and a part turns up many times; the result then depends on where
  // the search starts.
  for (int i = 0; i < 4000; ++i) text += "abcAB \n"[i * i * 7 % 97 % 7];
  for (std::size_t start = 0; start < 60; ++start) {
    // Length 0 counts too: an empty part is found right where the search starts. From 3990 only 10
    // characters are left, so longer parts can't be found.
    for (std::size_t length = 0; length < 20; ++length) {
      const std::string part = text.substr(start * 50, length);
      const LiteralSearch search(part, false);
      for (std::size_t from : {0u, 1u, 17u, 2500u, 3990u})
        EXPECT_EQ(search.find(text, from), text.find(part, from));
    }
  }
  EXPECT_EQ(LiteralSearch("HELLO", true).find("say hello"), 4u);
  // Both letters take two bytes in UTF-8, so folding only ASCII would miss this.
  EXPECT_EQ(LiteralSearch("É", true).find("é"), 0u);
}

TEST_F(Search, GlobFindsByNameAndByPath) {
  for (const char* path : {"a.rs", "src/b.rs", "src/x/c.rs", "src/mod.rs", ".github/w/a.yml", "b.yml"})
    write(path);
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"pattern":"*.rs"})",
       "[glob] 4 matches for *.rs\n - a.rs\n - src/b.rs\n - src/mod.rs\n - src/x/c.rs\n"},
      {R"({"pattern":"src/*.rs"})", "[glob] 2 matches for src/*.rs\n - src/b.rs\n - src/mod.rs\n"},
      {R"({"pattern":"src/c.rs"})", "[glob] no matches for src/c.rs\n"},
      {R"({"pattern":"{a,mod}.rs"})", "[glob] 2 matches for {a,mod}.rs\n - a.rs\n - src/mod.rs\n"},
      {R"({"pattern":"**/x/*.rs"})", "[glob] 1 matches for **/x/*.rs\n - src/x/c.rs\n"},
      {R"({"pattern":"*/mod.rs"})", "[glob] 1 matches for */mod.rs\n - src/mod.rs\n"},
      {R"({"pattern":"./*.yml"})", "[glob] 1 matches for ./*.yml\n - b.yml\n"},
      {R"({"pattern":".github/**/*.yml"})", "[glob] 1 matches for .github/**/*.yml\n - .github/w/a.yml\n"},
      {R"({"pattern":"*.yml","path":".github"})", "[glob] 1 matches for *.yml\n - .github/w/a.yml\n"},
      {R"({"pattern":"**/.github/w/*"})", "[glob] 1 matches for **/.github/w/*\n - .github/w/a.yml\n"},
      {R"({"pattern":"x/*.rs","path":"src"})", "[glob] 1 matches for x/*.rs\n - src/x/c.rs\n"},
      {R"({"pattern":"a.rs/*"})", "[glob] no matches for a.rs/*\n"},
      {R"({"pattern":"*.rs","mode":"count"})", "[glob] count 4 matches for *.rs\n"},
      {R"({"pattern":"*.rs","path":"src/b.rs"})", "[glob] 1 matches for *.rs\n - src/b.rs\n"},
      {R"({"pattern":"**/"})", "[glob] no matches for **/\n"},
      {R"({"pattern":"missing/*.rs"})", "[glob] no matches for missing/*.rs\n"},
      {R"({"pattern":"../a*.rs","path":"src"})", "[glob] 1 matches for ../a*.rs\n - a.rs\n"},
      {R"({"pattern":"/proc/self/mem/*"})", "[glob] no matches for /proc/self/mem/*\n"},
  };
  for (const auto& [arguments, answer] : cases) EXPECT_EQ(glob(arguments), answer) << arguments;
  // A line break in a name would split its row in two, and \xff isn't valid UTF-8; both are shown
  // as escapes. The valid characters of the next name stay as they are.
  write("bad\xff\n.c");
  write("caf\xc3\xa9\xe2\x80\x8c.c");
  EXPECT_EQ(glob(R"({"pattern":"*.c"})"),
            "[glob] 2 matches for *.c\n - bad\\xff\\x0a.c\n - caf\xc3\xa9\xe2\x80\x8c.c\n");
  // Each question mark stands for a character, not a byte: é takes two bytes and U+200C three, yet
  // two marks are enough.
  EXPECT_THAT(glob(R"({"pattern":"caf??.c"})"), HasSubstr("1 matches"));
  // Stays in force for the rest of the test. Of the four .rs files only the first two in order are
  // listed.
  context.limits.listEntries = 2;
  EXPECT_THAT(glob(R"({"pattern":"*.rs"})"), EndsWith(" - src/b.rs\n... truncated to first 2 matches\n"));
  // The folder is no git repository, so there are no ignore rules to hide node_modules. It is
  // skipped by name, and the answer says so even without a match.
  write("node_modules/x.rs");
  EXPECT_THAT(
      glob(R"({"pattern":"*.none"})"),
      HasSubstr(
          "... skipped 1 entry named node_modules outside a git repository; pass path to search one\n"));
}

TEST_F(Search, TellsWhatGitHides) {
  // HEAD, objects and refs together are what git takes for a repository. The loop and the next
  // write set up the same in lib, a second repository inside the first.
  write(".git/HEAD", "ref: refs/heads/main\n");
  for (const char* name : {".git/objects", ".git/refs", "lib/.git/objects", "lib/.git/refs"})
    ASSERT_TRUE(fs::makePathRecursive(folder.path(name)));
  write("lib/.git/HEAD", "ref: refs/heads/main\n");
  write("lib/code", "needle");
  write(".gitignore", ".env\n");
  write(".env", "needle");
  // An ignored file is found when the pattern is its exact name. The wildcard below matches the
  // same name, but only gets the note that files were left out.
  EXPECT_EQ(glob(R"({"pattern":".env"})"),
            "[glob] 1 matches for .env\n - .env\n... left out 1 other repository here: lib; pass path to "
            "search one\n");
  EXPECT_THAT(glob(R"({"pattern":"*.env"})"), HasSubstr("left out files that git ignores"));
  EXPECT_THAT(grep(R"({"pattern":"needle"})"), HasSubstr("other repository here: lib"));
  // Given as path, the inner repository is searched like any other folder.
  EXPECT_THAT(grep(R"({"pattern":"needle","path":"lib"})"), HasSubstr("lib/code:1"));
}

TEST_F(Search, FolderTreeMapsAndCounts) {
  const auto tree = [&](std::string_view arguments) { return run(toolRows::folderTree, arguments); };
  for (const char* path : {"a/b/c/d", "a/b/e", "a.txt", "z", ".github/x"}) write(path);
  // The number after a folder counts the files at any depth below it: b/ has 2, d and e, though d
  // lies a level deeper. Depth is 2 when not given. The hidden .github is neither shown nor
  // counted.
  EXPECT_EQ(tree("{}"), "[tree] . (4 files, depth 2)\na/ (2)\n  b/ (2)\na.txt\nz\n");
  // A depth that is too large is lowered to 8 without an error, and the heading tells the depth
  // used.
  EXPECT_EQ(tree(R"({"path":"a/b","depth":100})"), "[tree] a/b (2 files, depth 8)\nc/ (1)\n  d\ne\n");
  EXPECT_EQ(tree(R"({"path":".github"})"), "[tree] .github (1 files, depth 2)\nx\n");
  // Depth 0 and a number written as text are refused, not corrected. The path is escaped in the
  // answer, so "<no>" can't pass for markup.
  const std::pair<std::string_view, std::string_view> mistakes[] = {
      {R"({"depth":0})", "folder_tree field \"depth\" must be at least 1"},
      {R"({"depth":"3"})", "folder_tree field \"depth\" must be an integer"},
      {R"({"path":"z"})", "folder_tree: z is not a folder."},
      {R"({"path":"<no>"})", "folder_tree: no file or folder at &lt;no&gt;. Check the path with glob_files."},
      {R"({"path":"/etc"})",
       "folder_tree reads only inside the workspace, and /etc is outside it. Use read_file for files "
       "elsewhere."},
  };
  for (const auto& [arguments, text] : mistakes) EXPECT_EQ(tree(arguments), text);

  // Of 30 files in one folder the first 25 are listed, 00 to 24, and the other 5 are only counted.
  for (int i = 0; i < 30; ++i) write(fmt::format("many/{:02}", i));
  EXPECT_THAT(tree(R"({"path":"many"})"), EndsWith("24\n... 5 more files\n"));
  // The folders 000 to 399 take up all 400 rows, and the note about the cut comes right after the
  // last.
  for (int i = 0; i < 400; ++i) write(fmt::format("wide/{:03}/f", i));
  EXPECT_THAT(tree(R"({"path":"wide","depth":1})"),
              EndsWith("399/ (1)\n... cut at 400 rows; pass a folder in path or a smaller depth\n"));
}

// A repository may come from anybody.
TEST(RepositoryFiles, DamagedOnesDoNoHarm) {
  // An index of version 2 with one entry. The numbers are written as bytes, highest first, and
  // need the explicit length because of their zeros. The entry has 62 fixed bytes before its path.
  std::string index = "DIRC" + std::string("\0\0\0\2\0\0\0\1", 8) + std::string(62, '\0') + "a/b";
  // 62 bytes, the 3 of the path and 7 zeros make 72, as entries are filled up to a multiple of 8.
  // The last 20 bytes stand where the checksum goes.
  index += std::string(7 + 20, '\0');
  // The undamaged seed has to parse, or the damaged copies might try nothing but the early
  // refusals.
  ASSERT_TRUE(git::Index::parse(index, false));
  test::fuzz({index}, [](std::string_view bytes) {
    const auto read = git::Index::parse(std::string(bytes), false);
    if (read) (void)read->tracksBelow("a");
  });
  // The results of this and the next run are dropped: the test is that each call comes back,
  // whatever the bytes. The seed mixes quotes, a continued line, a comment and an include.
  test::fuzz({"[a \"b\"]\n\tc = \"d\" \\\n e # f\n[include]path=~/x\n"},
             [](std::string_view bytes) { (void)gitConfig::parse(bytes); });
  // The flag depends on the length of the input, so inputs of odd and even length try both of its
  // values. The rules cover **, negation, an escaped space and a class within brackets.
  test::fuzz({"/a/**/b*\n!*.[ch]\nx\\ \n[[:alpha:]-z]?/\n"}, [](std::string_view bytes) {
    (void)ignore::RuleSet("", bytes, bytes.size() % 2 == 0).match("a/x/y/bc.h", true);
  });
}

}  // namespace
}  // namespace tarv
