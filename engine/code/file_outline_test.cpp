/*
 * Checks the answers of file_outline, from JSON arguments to the finished list. Each test writes
 * files into the fixture's folder and gives their names to outline(), which runs the tool's parser
 * and request. One test goes through several languages and odd inputs, the other stands on both
 * sides of the entry limit. The numbers in the list are those of the file's lines, blank ones
 * included.
 */
#include <fmt/format.h>

#include "engine/code/testing.h"

namespace tarv::code_tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

struct FileOutline : ToolTest {
  std::string outline(std::string_view path) {
    // The doubled braces are how fmt writes a single one. The path goes in as it is, so it must
    // need no escaping in JSON.
    return run(parseFileOutline, fmt::format(R"({{"path":"{}"}})", path));
  }
};

TEST_F(FileOutline, ListsWhatAFileDefines) {
  // The tab stands for four columns, so both methods get the same two spaces.
  folder.write("a&b.py",
               "\n\nclass Invoice(Base):\n\n    def total(self):\n        return 1\n\tdef __repr__(self):\n");
  EXPECT_EQ(outline("a&b.py"),
            "[outline] a&amp;b.py (python, 7 lines, 3 symbols)\n"
            "     3: class Invoice(Base):\n     5:   def total(self):\n"
            "     7:   def __repr__(self):\n");
  folder.write("a.md", "# Title\n```sh\n# no heading\n```\n## Usage\n");
  EXPECT_EQ(outline("a.md"),
            "[outline] a.md (markdown, 5 lines, 2 symbols)\n     1: # Title\n     5: ## Usage\n");
  // The brace of main comes after a blank line, and the last line has no end but counts as the
  // sixth.
  folder.write("a.c", "int main(void)\r\n\r\n{\r\n}\r\nstruct a {\r\n};");
  EXPECT_EQ(outline("a.c"),
            "[outline] a.c (c-family, 6 lines, 2 symbols)\n     1: int main(void)\n     5: struct a\n");
  folder.write("Makefile", "");
  EXPECT_EQ(outline("Makefile"),
            "[outline] Makefile (generic, 0 lines, 0 symbols)\n"
            "No functions, types, or headings found. Use read_file to read it.\n");
  EXPECT_EQ(outline(" "), "file_outline field \"path\" must name a file");
  EXPECT_EQ(outline("."), "file_outline: . is a folder, not a file.");
}

TEST_F(FileOutline, IsCutAfter400Entries) {
  std::string text;
  for (int i = 0; i < 400; ++i) text += "def a():\n";
  folder.write("a.py", text);
  EXPECT_THAT(outline("a.py"), StartsWith("[outline] a.py (python, 400 lines, 400 symbols)\n"));
  EXPECT_THAT(outline("a.py"), EndsWith("   400: def a():\n"));
  folder.write("a.py", text + "def b():\n");
  EXPECT_THAT(outline("a.py"), HasSubstr("(python, 401 lines, 400+ symbols)\n"));
  EXPECT_THAT(outline("a.py"),
              EndsWith("   400: def a():\n... cut at 400 symbols; read_file with start_line shows "
                       "the rest of the file.\n"));
}

}  // namespace
}  // namespace tarv::code_tools
