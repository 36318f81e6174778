/*
 * Drives read_file, write_file and edit_file calls through dispatchCall against a temporary
 * folder, and checks both the text of the answer and what is on disk afterwards. The fixture's
 * run() grants the right to change files without approval, so its callers vary only the tool and
 * the arguments. One test calls dispatchCall without that right, and the last one aims at a second
 * folder by many spellings of its path.
 */
#include "engine/tools/dispatch.h"

#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

using testing::HasSubstr;

class Dispatch : public testing::Test {
 protected:
  // The context knows just these three tools, so a call by another name gets the answer for
  // unsupported tools.
  static constexpr ToolDef tools_[] = {toolRows::readFile, toolRows::writeFile, toolRows::editFile};

  Dispatch() {
    context.workspaceRoot = folder.path();
    context.tools = tools_;
  }

  // Takes the value without a check, because mistakes in a call must come back as an output too,
  // not as an Error.
  ToolRunResult run(std::string name, std::string arguments) {
    return tools::dispatchCall(context,
                               {.id = "1", .name = std::move(name), .arguments = std::move(arguments)},
                               {.withoutApproval = true})
        .value();
  }

  TestFolder folder;
  ToolContext context;
};

TEST_F(Dispatch, ReadsEditsAndWrites) {
  folder.write("a.txt", "one\ntwo\n", 0755);
  EXPECT_EQ(run("read_file", R"({"path":"a.txt"})").output.text,
            "<path>a.txt</path>\n<content>\n1\tone\n2\ttwo\n</content>");
  auto edited = run("edit_file", R"({"path":"a.txt","old_string":"two","new_string":"three"})");
  // Four bytes for "one" and its line break and six for "three" and its own make the 10.
  EXPECT_EQ(edited.output.text, "edited a.txt (10 bytes)");
  EXPECT_EQ(folder.read("a.txt"), "one\nthree\n");
  // The file began with mode 0755, and an edit must not lose it.
  EXPECT_EQ(fs::statPath(folder.folder(), "a.txt")->mode, 0755u);
  EXPECT_EQ(edited.file->additions, 1u);

  // Neither b nor b/c exists yet, so the write has to make both folders. The same call again finds
  // equal content and must say so.
  EXPECT_EQ(run("write_file", R"({"path":"b/c/d.txt","content":"new"})").output.text,
            "wrote b/c/d.txt (3 bytes)");
  EXPECT_EQ(folder.read("b/c/d.txt"), "new");
  EXPECT_EQ(run("write_file", R"({"path":"b/c/d.txt","content":"new"})").output.text,
            "No changes to b/c/d.txt; it already contains the requested content");
}

TEST_F(Dispatch, UnknownToolsAndMistakesAreAnswered) {
  const auto unknown = run("<x>", "{}");
  // The name comes from the model, so its angle brackets are escaped before it goes into the text.
  EXPECT_EQ(unknown.output.text, "Unsupported tool: &lt;x&gt;");
  EXPECT_TRUE(unknown.output.failed);
  EXPECT_FALSE(unknown.ran);
  EXPECT_EQ(run("read_file", "[1]").output.text, "read_file arguments must be an object");
  // A path of blanks alone counts as empty.
  EXPECT_EQ(run("read_file", R"({"path":" "})").output.text, "read_file field \"path\" must not be empty");
  EXPECT_THAT(run("edit_file", R"({"path":"no","old_string":"a","new_string":"b"})").output.text,
              HasSubstr("file_not_found"));
}

TEST_F(Dispatch, ChangesNeedARight) {
  const ToolCall call{.id = "1", .name = "write_file", .arguments = R"({"path":"a","content":"x"})"};
  // The default authority has neither an approved change nor withoutApproval. The refusal is still
  // an output that the model can read, and the file must not appear.
  EXPECT_EQ(tools::dispatchCall(context, call)->output.text,
            "file mutation execution requires prepared approval");
  EXPECT_FALSE(fs::exists(folder.folder(), "a"));
}

TEST_F(Dispatch, WithoutApprovalNothingIsWrittenElsewhere) {
  TestFolder elsewhere, added;
  context.addedFolders = {added.path()};
  // Both permitted folders get a link that leads out, since a path can begin inside and still end
  // elsewhere.
  ASSERT_TRUE(native::makeLink(elsewhere.path(), folder.folder(), "link"));
  ASSERT_TRUE(native::makeLink(elsewhere.path(), added.folder(), "link"));
  const std::string name = std::string(paths::name(elsewhere.path()));
  const std::string spellings[] = {
      elsewhere.path("f"),
      "../" + name + "/f",
      "./x/../../" + name + "/f",
      "link/f",
      folder.path("link/f"),
      added.path("link/f"),
      "//" + elsewhere.path("f"),
      "/proc/self/root" + elsewhere.path("f"),
      added.path("../" + name + "/f"),
  };
  for (const std::string& path : spellings) {
    const auto result = run("write_file", R"({"content":"x","path":")" + path + "\"}");
    EXPECT_TRUE(result.output.failed) << path;
    // The disk is checked as well, because a failed output alone would not prove that nothing was
    // written.
    EXPECT_FALSE(fs::exists(elsewhere.folder(), "f")) << path;
  }
  // The counterpart: an added folder is open to writing, so the refusals above are not simply due
  // to paths outside the workspace root.
  EXPECT_FALSE(run("write_file", R"({"content":"x","path":")" + added.path("f") + "\"}").output.failed);
  EXPECT_EQ(added.read("f"), "x");
}

}  // namespace
}  // namespace tarv
