/*
 * Checks the answers of diff_files, from JSON arguments to the finished diff or error. Each test
 * writes small files into the fixture's folder, then passes arguments through parseDiffFiles with
 * run(); diff() builds them for the common case of file "a" against a given text. Writing "a"
 * again within a test replaces what later calls compare. The expected texts hold the limits and
 * messages word for word, so changing either in the tool means changing them here.
 */
#include <fmt/format.h>

#include "engine/code/testing.h"

namespace tarv::code_tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

class DiffFiles : public ToolTest {
 protected:
  // The answer to {"path": "a", "text": text, "context_lines": context}.
  std::string diff(std::string_view text, int context = 3) {
    // Built by the JSON writer since the text has line breaks, which a JSON string must hold
    // escaped.
    std::string arguments;
    json::JsonWriter(arguments)
        .beginObject()
        .member("path", "a")
        .member("text", text)
        .member("context_lines", context)
        .endObject();
    return run(parseDiffFiles, arguments);
  }
};

TEST_F(DiffFiles, ShowsHunks) {
  folder.write("a", "1\n2\n3\n4\n5\n");
  EXPECT_EQ(diff("1\nx\n3\ny\n5\n"),
            "[diff] a -> (given text): 1 hunk, +2 -2 lines\n--- a\n+++ (given text)\n"
            "@@ -1,5 +1,5 @@\n 1\n-2\n+x\n 3\n-4\n+y\n 5\n");
  // Without context the unchanged 3 is left out and parts the changes into two hunks.
  EXPECT_THAT(diff("1\nx\n3\ny\n5\n", 0), HasSubstr("2 hunks, +2 -2 lines\n--- a\n+++ (given text)\n"
                                                    "@@ -2,1 +2,1 @@\n-2\n+x\n@@ -4,1 +4,1 @@\n-4\n+y\n"));
  // A side with no lines has the count 0 and so no 1 added to its index: +0,0.
  EXPECT_THAT(diff(""), HasSubstr("\n@@ -1,5 +0,0 @@\n-1\n"));
  EXPECT_THAT(diff("1\n2\n3\n4\nx\ny\n", 1), EndsWith("@@ -4,2 +4,3 @@\n 4\n-5\n+x\n+y\n"));
  folder.write("a", "");
  EXPECT_THAT(diff("x\ny"), EndsWith("\n@@ -0,0 +1,2 @@\n+x\n+y\n"));
}

TEST_F(DiffFiles, TellsWhatNoLineShows) {
  // The same two lines as in b, but with other line ends, and b lacks the last one.
  folder.write("a", "1\r\n2\r\n");
  folder.write("b", "1\n2");
  EXPECT_EQ(run(parseDiffFiles, R"({"path":"a","other_path":"a"})"), "[diff] a and a are identical\n");
  EXPECT_EQ(run(parseDiffFiles, R"({"path":"a","other_path":"b"})"),
            "[diff] a and b have the same lines; they differ only in line endings or a final newline\n");
}

TEST_F(DiffFiles, EndsAfter1500Lines) {
  std::string text;
  // The empty file makes each line an added one, so exactly 1500 are written; the "x" below is the
  // one too many.
  for (int i = 0; i < 1500; ++i) text += fmt::format("{}\n", i);
  folder.write("a", "");
  EXPECT_THAT(diff(text), EndsWith("\n+1499\n"));
  EXPECT_THAT(diff(text + "x"), EndsWith("\n+1499\n... diff cut at 1500 lines; diff a narrower part, such as "
                                         "with read_file ranges\n"));
}

TEST_F(DiffFiles, SaysWhatIsWrong) {
  folder.write("a", "x");
  // The byte 0xff occurs nowhere in UTF-8, and the & shows that the message escapes the name.
  folder.write("b&c", "\xff");
  // One byte more than the 4096 KiB that may be read.
  folder.write("big", std::string((4 << 20) + 1, 'x'));
  ASSERT_TRUE(fs::makeDir(folder.folder(), "src"));
  const std::pair<const char*, const char*> cases[] = {
      {R"({"path":"a"})",
       "diff_files needs exactly one of other_path (a second file) or text (content to compare the file "
       "with)"},
      {R"({"path":" ","text":""})", "diff_files field \"path\" must name a file"},
      {R"({"path":"a","text":"","context_lines":21})",
       "diff_files field \"context_lines\" must be from 0 to 20"},
      {R"({"path":"a","text":"","context_lines":"3"})",
       "diff_files field \"context_lines\" must be an integer"},
      {R"({"path":"src","text":""})", "diff_files: src is a folder, not a file."},
      {R"({"path":"a","other_path":"b&c"})", "diff_files: b&amp;c is not UTF-8 text."},
      {R"({"path":"a","other_path":"big"})",
       "diff_files: big is larger than 4096 KiB, the most it reads. Use read_file with start_line for part "
       "of "
       "it."},
      {R"({"path":"a","other_path":"none"})",
       "diff_files: no file or folder at none. Check the path with glob_files."},
      {R"({"path":"a","other_path":"/etc/passwd"})",
       "diff_files reads only inside the workspace, and /etc/passwd is outside it. Use read_file for files "
       "elsewhere."},
  };
  for (const auto& [arguments, answer] : cases) EXPECT_EQ(run(parseDiffFiles, arguments), answer);
}

}  // namespace
}  // namespace tarv::code_tools
