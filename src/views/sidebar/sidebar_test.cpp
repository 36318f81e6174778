/*
 * Checks the sidebar through the main window, using one made-up project whose tasks are put
 * straight into the app's state. Most tests act with the mouse and keyboard and then compare
 * rows(), the tasks in view from top to bottom, so they cover order and visibility at once. A
 * project lists five tasks until more are asked for, so with six of them, one that leaves the list
 * lets the sixth appear.
 */
#include "src/app/testing.h"
#include "src/views/main_window.h"

namespace tarv::views {
namespace {

using app::TarvApp;
using testing::ElementsAre;
using testing::HasSubstr;
using Cx = TarvApp::Cx;

// Holds one project with the tasks a to f; b has a fork, b2. Ids and titles are fixed because the
// tests build element ids and searches from them.
class Sidebar : public app::DesktopTest {
 protected:
  Sidebar() {
    start(main_window);
    update([&](TarvApp& self, Cx& cx) {
      ProjectGroup project{.path = folder.path("work"), .name = "Work"};
      for (const char* id : {"a", "b", "c", "d", "e", "f"})
        project.threads.push_back(
            {.id = id, .title = std::string("Task ") + id, .workspace = folder.path("work")});
      // Index 1 is task b.
      project.threads[1].children.push_back(
          {.id = "b2", .title = "Another way", .workspace = folder.path("work")});
      self.work.projects = {project};
      cx.notify();
    });
  }
  // The tasks that show, from top to bottom.
  std::vector<std::string> rows() {
    // The map sorts by vertical position, so the result follows the screen and not the order of
    // the ids. Tasks that aren't drawn are left out.
    std::map<float, std::string> found;
    for (const char* id : {"a", "b", "c", "d", "e", "f"}) {
      if (test.has(std::string("t-") + id)) found[test.find(std::string("t-") + id).bounds.y] = id;
    }
    std::vector<std::string> out;
    for (const auto& [y, id] : found) out.push_back(id);
    return out;
  }
};

TEST_F(Sidebar, ListsFewTasksOfAProjectUntilAskedForMore) {
  EXPECT_THAT(rows(), ElementsAre("a", "b", "c", "d", "e"));
  EXPECT_TRUE(test.has("st-b2"));
  // Clicking this folds only the forks of b; the task itself stays.
  test.click("ts-b");
  EXPECT_FALSE(test.has("st-b2")) << "forks fold";
  test.click("more-" + folder.path("work"));
  EXPECT_THAT(rows(), ElementsAre("a", "b", "c", "d", "e", "f"));
  test.click("p-" + folder.path("work"));
  EXPECT_THAT(rows(), ElementsAre());
  // The folded state is stored by normalized path, so the expected path has to be normalized, too.
  EXPECT_THAT(db::pref_list("collapsed_projects"), ElementsAre(project::normalize_path(folder.path("work"))));
}

TEST_F(Sidebar, OffersANewVersion) {
  EXPECT_FALSE(test.has("update"));
  update([](TarvApp& self, Cx& cx) {
    // The state is set by hand, so no real check for updates is involved.
    self.window.update = {app::UpdateState::Kind::available, {.version = "9.1.0"}};
    cx.notify();
  });
  EXPECT_THAT(test.texts(), HasSubstr("Update to 9.1.0"));
  test.click("update");
  EXPECT_EQ(app().settings.page, app::SettingsPage::about);
}

TEST_F(Sidebar, FindsTasksByTitleAndByTheirForks) {
  test.click("search");
  test.type("TASK F");
  EXPECT_THAT(rows(), ElementsAre("f"));
  // Escape must also empty the search, or the next word would be added to "TASK F" and find
  // nothing.
  test.press("escape");
  test.click("search");
  test.type("another");
  // Only the fork b2 is titled "Another way", yet the row listed is its parent b.
  EXPECT_THAT(rows(), ElementsAre("b"));
  update([](TarvApp& self, Cx& cx) { self.open_settings(app::SettingsPage::general, cx); });
  // The shortcut has to leave the settings first, since their navigation covers the search.
  test.press("ctrl-k");
  EXPECT_FALSE(test.has("settings-navigation"));
  EXPECT_TRUE(test.has("search-box"));
}

TEST_F(Sidebar, PinsAndArchivesFromATasksMenu) {
  test.right_click("t-c");
  test.advance(300);
  test.click("tm-pin");
  // The pinned task moves to the front and the others keep their order; f is still the sixth and
  // stays out.
  EXPECT_THAT(rows(), ElementsAre("c", "a", "b", "d", "e"));
  test.right_click("t-a");
  test.advance(300);
  test.click("tm-archive");
  // With a archived, five tasks are left and f moves into view.
  EXPECT_THAT(rows(), ElementsAre("c", "b", "d", "e", "f"));
  test.click("show-archived");
  // This view holds the archived tasks alone, not all of them together.
  EXPECT_THAT(rows(), ElementsAre("a"));
}

TEST_F(Sidebar, AsksBeforeItDeletes) {
  test.hover("t-a");
  test.click("td-a");
  // The first click only changes the button's text to a question; the second one deletes.
  EXPECT_EQ(test.text("td-a"), "Delete?");
  EXPECT_THAT(rows(), ElementsAre("a", "b", "c", "d", "e"));
  test.click("td-a");
  EXPECT_THAT(rows(), ElementsAre("b", "c", "d", "e", "f"));
  test.right_click("t-b");
  test.advance(300);
  test.click("tm-delete");
  EXPECT_EQ(test.text("tm-delete"), "Delete?");
  test.click("tm-delete");
  EXPECT_THAT(rows(), ElementsAre("c", "d", "e", "f"));
}

TEST_F(Sidebar, RenamesAndRemovesAProject) {
  const std::string work = folder.path("work");
  test.right_click("p-" + work);
  test.advance(300);
  test.click("pm-rename");
  // Selects the old name so that typing replaces it.
  test.press("ctrl-a");
  test.type("Garden");
  test.click("pm-rename-save");
  EXPECT_THAT(test.text("p-" + work), HasSubstr("Garden"));
  test.right_click("p-" + work);
  test.advance(300);
  test.click("pm-hide");
  EXPECT_FALSE(test.has("p-" + work));
  // Hiding is remembered by the project's path, so the new name makes no difference.
  EXPECT_TRUE(project::is_project_hidden(work));
}

TEST_F(Sidebar, HidesAndLeavesItsButtonsInTheTitleBar) {
  // The button to expand is there only while the sidebar is hidden.
  EXPECT_FALSE(test.has("ib-expand"));
  test.click("ib-collapse");
  test.advance(300);
  EXPECT_FALSE(test.has("sidebar"));
  test.click("ib-expand");
  test.advance(300);
  EXPECT_TRUE(test.has("sidebar"));
}

}  // namespace
}  // namespace tarv::views
