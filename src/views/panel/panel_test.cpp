/*
 * Drives the right panel through the whole main window, with a real git project, clicks on named
 * elements and messages told in the agent's place. The fixture commits a small project before the
 * window starts, so each test begins with nothing changed. Work in the background and animations
 * only move on when a test lets them, hence the calls to settle between a click and what it should
 * bring about. The tests at the end need no window: they check how folios are parsed, turned into
 * pages and exported.
 */
#include <unistd.h>

#include "engine/base/system/process.h"
#include "src/app/testing.h"
#include "src/store/folio_content.h"
#include "src/views/main_window.h"
#include "src/views/panel/folio_page.h"

namespace tarv::views {
namespace {

using app::PanelTab;
using app::TarvApp;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Kind = PanelTab::Kind;
using Cx = TarvApp::Cx;

class Panel : public app::DesktopTest {
 protected:
  Panel() {
    const auto work = fs::openDir(folder.folder(), "work");
    EXPECT_TRUE(fs::writeFile(*work, "main.cpp", "int main() {\n\treturn 1;\n}\n"));
    EXPECT_TRUE(fs::writeFile(*work, "notes.txt", "old\n"));
    EXPECT_TRUE(fs::makeDir(*work, "src"));
    EXPECT_TRUE(fs::writeFile(*work, "src/deep.h", "int deep;\n"));
    // The commit gives the review something to compare with; without it, there would be no earlier
    // state to return to.
    git({"init", "-q", "-b", "main"});
    git({"add", "-A"});
    git({"-c", "user.name=Ada", "-c", "user.email=ada@example.org", "commit", "-q", "-m", "First"});
    start(main_window);
    test.run_until_idle();
  }
  void git(std::vector<std::string> arguments) {
    process::RunOptions options;
    options.arguments = std::move(arguments);
    options.arguments.insert(options.arguments.begin(), "git");
    options.folder = folder.path("work");
    const auto result = process::run(options);
    // A fatal assertion needs a function that returns nothing, and it ends only this helper, not
    // the test that called it.
    ASSERT_TRUE(result && result->succeeded()) << (result ? result->errorOutput : "");
  }
  void write(const char* name, std::string_view text) { folder.write(std::string("work/") + name, text); }
  std::string read(const char* name) { return folder.read(std::string("work/") + name); }
  void open(Kind kind) {
    update([&](TarvApp& self, Cx& cx) { self.open_right_panel_tab({kind}, cx); });
    settle();
  }
  void settle() {
    // Several rounds, since finished work may start more, such as a refresh after a save. Each
    // step of 300 is longer than the panel's slide of 220 ms.
    for (int i = 0; i < 3; i++) {
      test.run_until_idle();
      test.advance(300);
    }
  }
};

TEST_F(Panel, ShowsWhatTheTaskHasChangedAndTakesItBackOnlyWhenAsked) {
  // Makes four kinds of change: two edited files, one that git knows only by intent, and one in a
  // new folder that it doesn't know at all.
  write("main.cpp", "int main() {\n\treturn 0;\n}\n");
  write("notes.txt", "new\n");
  write("added.txt", "only git add -N knows it\n");
  git({"add", "-N", "added.txt"});
  ASSERT_TRUE(fs::makeDir(folder.folder(), "work/fresh"));
  write("fresh/a.txt", "a\n");
  send("Mend it");
  // The agent tells of main.cpp alone, so the other three of the four files can only come from
  // git.
  engine().tell(
      R"({"sessionUpdate":"tool_call","toolCallId":"1","kind":"edit","status":"completed","title":"Edit",
    "content":[{"type":"diff","path":"main.cpp","oldText":"return 1;\n","newText":"return 0;\n"}]})");
  open(Kind::review);
  EXPECT_THAT(test.texts(), HasSubstr("4 files edited"));
  EXPECT_EQ(test.text("rt-t-0"), "Review 4");

  test.click("rfh-0");
  settle();
  EXPECT_THAT(test.text("right-files"), HasSubstr("return 0;"));
  // The agent's diff holds just the changed line, so this one must have been read from elsewhere.
  EXPECT_THAT(test.text("right-files"), HasSubstr("int main() {")) << "with the lines around it";

  test.click("rv-undo");
  settle();
  EXPECT_EQ(test.text("rv-undo"), "Undo?");
  EXPECT_EQ(read("notes.txt"), "new\n");
  // Changed between the question and the answer. Undoing must then leave the file alone, or it
  // would destroy what the user wrote.
  write("notes.txt", "written by the user meanwhile\n");
  test.click("rv-undo");
  settle();
  EXPECT_EQ(read("main.cpp"), "int main() {\n\treturn 1;\n}\n");
  EXPECT_EQ(read("notes.txt"), "written by the user meanwhile\n");
  // The last commit has no earlier content for this file, so it stays as it is.
  EXPECT_EQ(read("added.txt"), "only git add -N knows it\n");
  EXPECT_THAT(test.texts(), HasSubstr("notes.txt has changed meanwhile and was kept."));
}

TEST_F(Panel, LeavesTheConversationItsRoom) {
  open(Kind::review);
  // Wider than a small window can give, so that the limit applies at 1000 but not at 1600.
  update([](TarvApp& self, Cx&) { self.panel.width = 900; });
  const auto widths = [&](float window) {
    test.window->resized({window, 600});
    test.draw();
    return std::pair(test.find("right-panel").bounds.width, test.find("composer").bounds.width);
  };
  EXPECT_EQ(widths(1600).first, 900);
  EXPECT_GE(widths(1000).second, 300);
  // A header too wide for the panel would push the button out of the window.
  EXPECT_LE(test.find("ib-rt-close").bounds.x, 1000);
}

TEST_F(Panel, TakesTheSidebarsPlaceInANarrowWindow) {
  test.window->resized({820, 540});
  open(Kind::review);
  EXPECT_FALSE(test.has("sidebar"));
  test.click("ib-expand");
  settle();
  // In a narrow window the two exclude each other, so expanding the sidebar hides the panel. Once
  // there is room for both, both show.
  EXPECT_TRUE(test.has("sidebar"));
  EXPECT_FALSE(test.has("right-panel"));
  test.click("ib-tb-panel");
  settle();
  test.window->resized({1280, 800});
  settle();
  EXPECT_TRUE(test.has("sidebar"));
  EXPECT_TRUE(test.has("right-panel"));
}

TEST_F(Panel, CountsChangesInTheTitleBar) {
  EXPECT_FALSE(test.has("tb-changes"));
  EXPECT_FALSE(test.has("tb-preview"));
  send("Mend it");
  engine().tell(
      R"({"sessionUpdate":"tool_call","toolCallId":"1","kind":"edit","status":"completed","title":"Edit",
    "content":[{"type":"diff","path":"main.cpp","oldText":"a\nb\n","newText":"c\n"}]})");
  write("index.html", "<h1>Hello</h1>");
  // Committing everything leaves git without a difference, so the counts can only come from the
  // agent's diff: two old lines against one new give +1 -2.
  git({"add", "-A"});
  git({"-c", "user.name=Ada", "-c", "user.email=ada@example.org", "commit", "-q", "-m", "Second"});
  update([](TarvApp& self, Cx& cx) { self.sync_project_state(cx); });
  settle();
  EXPECT_EQ(test.text("tb-changes"), "1 +1 -2") << "git knows of nothing any more";
  test.click("tb-preview");
  settle();
  EXPECT_THAT(test.text("pv-recent"), HasSubstr("index.html"));
}

TEST_F(Panel, FindsAndOpensTheProjectsFiles) {
  open(Kind::files);
  // The content of a folder is listed only once it has been opened.
  EXPECT_FALSE(test.has("ft-" + folder.path("work/src/deep.h")));
  test.click("ft-" + folder.path("work/src"));
  settle();
  EXPECT_TRUE(test.has("ft-" + folder.path("work/src/deep.h")));
  test.click("ft-" + folder.path("work/main.cpp"));
  settle();
  // The file has a tab before "return", which is shown as spaces after the line's number.
  EXPECT_THAT(test.text("fv-list"), HasSubstr("2     return 1;"));
  test.click("ib-fv-back");
  update([](TarvApp& self, Cx& cx) {
    // Capitals must find "deep.h" as well, so the search ignores case.
    self.panel.files.search.update(
        cx, [](ui::TextInput& input, const ui::TextInput::Cx& cx) { input.set_text("DEEP", cx); });
  });
  settle();
  EXPECT_EQ(test.text("file-tree"), "deep.h src") << "also in folders that nobody has opened";
}

TEST_F(Panel, KnowsTheAddressesOfTheTasksServers) {
  send("Start it");
  engine().tell(
      R"({"sessionUpdate":"tool_call","toolCallId":"1","kind":"execute","status":"in_progress","title":"Run",
    "rawInput":{"command":"npm run dev"},
    "content":[{"type":"content","content":{"type":"text","text":"ready on http://127.0.0.1:5173/ and localhost:1 "}}]})");
  open(Kind::browser);
  EXPECT_EQ(test.text("pv-recent"), "Recent localhost:5173");
  test.click("pv-pre-0");
  EXPECT_THAT(test.platform.urls, ElementsAre("http://localhost:5173"));
}

TEST_F(Panel, KeepsWhatIsBeingWrittenIntoAFolio) {
  open(Kind::folios);
  test.click("fl-new-empty");
  settle();
  EXPECT_THAT(test.text("fl-body"), HasSubstr("Write specs, tables, or docs here."));
  test.click("ib-fl-edit");
  // Leaves unsaved text in Notes, which everything up to the save must preserve.
  update([](TarvApp& self, Cx& cx) {
    self.panel.folios.editor.update(
        cx, [](ui::TextInput& input, const ui::TextInput::Cx& cx) { input.set_text("Mine", cx); });
  });
  // Goes straight to the store, as a change from outside the panel would. The empty id makes a new
  // folio, named "plan" after its title.
  EXPECT_TRUE(folios::save_folio(app().panel.folios.set, "", "Plan", "markdown", "By the agent"));
  update([](TarvApp& self, Cx& cx) { self.refresh_folios(cx); });
  settle();
  test.click("fl-tab-plan");
  // Plan is selected, but edit refuses to open it, returns to Notes and leaves the text as it was.
  test.click("ib-fl-edit");
  EXPECT_THAT(test.texts(), HasSubstr("Save or cancel your changes to Notes first."));
  EXPECT_EQ(app().panel.folios.editor.read().content(), "Mine");
  test.click("fl-save-edit");
  settle();
  EXPECT_EQ(test.text("fl-body"), "Mine");
  // The save must go to the folio that was opened for editing, not to the one clicked last.
  EXPECT_EQ(folios::find_folio(app().panel.folios.set, "plan")->content, "By the agent");

  test.click("ib-fl-del");
  settle();
  EXPECT_EQ(app().panel.folios.list.size(), 2u) << "the first click asks";
  test.click("ib-fl-del");
  settle();
  // Saving had selected Notes, so that is the one deleted and Plan remains.
  EXPECT_EQ(app().panel.folios.list.size(), 1u);

  // The first message opens a session, and the folios made before it must be found under that
  // session's set.
  send("Begin");
  settle();
  EXPECT_EQ(app().panel.folios.list.size(), 1u) << "what was written before the task goes with it";
  EXPECT_EQ(app().panel.folios.set, app().work.open_session);
}

TEST_F(Panel, CountsWhatIsStillToDo) {
  send("Go");
  engine().tell(R"({"sessionUpdate":"plan","entries":[{"content":"Read","status":"completed"},
    {"content":"Mend","status":"in_progress"},{"content":"Test","status":"pending"}]})");
  // The tool call itself is completed, yet its text says that scout works on, so scout counts as
  // working until the agent has finished.
  engine().tell(R"({"sessionUpdate":"tool_call","toolCallId":"1","kind":"other","status":"completed",
    "title":"Subagent","rawInput":{"request":{"agent":"scout","message":"Look around\nwell"}},
    "content":[{"type":"content","content":{"type":"text","text":"Sent to scout, which works on it now"}}]})");
  open(Kind::tasks);
  EXPECT_THAT(test.text("right-tasks"), HasSubstr("1 of 3"));
  EXPECT_THAT(test.text("right-tasks"), HasSubstr("scout Working Look around"));
  // One of three entries is completed, so the tab counts the two left.
  EXPECT_THAT(test.text("rt-t-1"), "Tasks 2");
  engine().finish();
  settle();
  EXPECT_THAT(test.text("right-tasks"), HasSubstr("scout Done"));
}

TEST(Folios, AreReadByTheirKind) {
  using folios::parse_table;
  const folios::Table table{{"name", "qty"}, {{"a, b", "3"}, {"pear", ""}}};
  // A comma within quotes doesn't split the cell, the blank line is skipped, and the comma at the
  // end of "pear," gives an empty cell.
  EXPECT_EQ(parse_table("name,qty\n\"a, b\",3\n\npear,\n"), table);
  // The same table from JSON: the number 3 becomes text, null an empty cell, and the 7, which is
  // no object, is left out.
  EXPECT_EQ(parse_table(R"([{"name":"a, b","qty":3},{"name":"pear","qty":null},7])"), table);
  // Only the first "---" splits. The others are a table's rule, the underline of a heading and a
  // line within a code fence.
  EXPECT_THAT(folios::split_slides("# A\n---\n| a |\n| --- |\n\nTitle\n-----\n```\n---\n```\n"),
              ElementsAre("# A", "| a |\n| --- |\n\nTitle\n-----\n```\n---\n```"));
  // "abc" is no number, so that point is dropped, while 1e3 is read as 1000.
  EXPECT_THAT(folios::parse_chart("\"Q1\",10\nQ2,abc\nQ3, 1e3"),
              ElementsAre(folios::ChartPoint{"Q1", 10}, folios::ChartPoint{"Q3", 1000}));
}

TEST(Folios, ArePagesThatReachNothing) {
  const std::string page =
      folio_page({.title = "<x>", .kind = "html", .content = "<!-- <head --><script>\"a\"</script>"});
  // A policy in a page governs only what follows it, so it must stand before the folio's content.
  // The "<head" in the comment would mislead code that looks for that word to place it.
  EXPECT_LT(page.find("Content-Security-Policy"), page.find("script&gt;"));
  // Quotes and angle brackets are escaped, so the content can't end the attribute and land in the
  // outer page.
  EXPECT_THAT(page, HasSubstr("<iframe sandbox=\"allow-scripts\" srcdoc=\"&lt;!--"));
  EXPECT_THAT(folio_page({.title = "t", .kind = "diagram", .content = "<script>"}),
              Not(HasSubstr("<script")));
  EXPECT_THAT(folio_page({.title = "t", .kind = "presentation", .content = "# A <b>\n---\nB"}),
              HasSubstr("<h1>A &lt;b&gt;</h1>"));
}

TEST(Folios, AreExportedIntoTheProjectAndNowhereElse) {
  const TestFolder folder;
  const Folio folio{.id = "sales", .title = "Sales", .kind = "chart", .content = "a,1"};
  // The file is named after the id, and its ending after the kind: a chart becomes .json even
  // though this content is comma-separated.
  EXPECT_EQ(export_folio(folio, folder.path()).value(), folder.path(".tarv-folios/sales.json"));
  EXPECT_EQ(folder.read(".tarv-folios/sales.json"), "a,1");

  const TestFolder hostile;
  // The folder for exports is here a link out of the project, and following it would write into
  // /tmp, so the export must fail.
  ASSERT_EQ(symlink("/tmp", hostile.path(".tarv-folios").c_str()), 0);
  EXPECT_FALSE(export_folio(folio, hostile.path()));
}

}  // namespace
}  // namespace tarv::views
