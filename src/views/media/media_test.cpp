/*
 * Drives the main window to check how attachments and the files named in a reply are shown and
 * opened. The steps find elements by ids such as "um-0-0", which the views build from a message's
 * and a picture's index, so both have to change together.
 */
#include "src/views/media/media.h"

#include "src/app/testing.h"
#include "src/views/main_window.h"

namespace tarv::views {
namespace {

using testing::HasSubstr;

class Media : public app::DesktopTest {
 protected:
  // One byte is enough for a file to be shown, while reply_media turns down empty ones.
  std::string file(const std::string& name) {
    EXPECT_TRUE(fs::writeFile(fs::here, folder.path("work/" + name), "x"));
    return folder.path("work/" + name);
  }
};

TEST_F(Media, ThePicturesOfAMessageOpenLarge) {
  start(main_window);
  test.run_until_idle();
  const std::vector<std::string> paths{file("a.png"), file("b.jpg"), file("notes.txt")};
  update([&](app::TarvApp& self, app::TarvApp::Cx& cx) { self.attach(paths, cx); });
  test.click("att-1");
  EXPECT_EQ(test.text("mv-title"), "b.jpg");
  EXPECT_FALSE(test.has("mv-next")) << "an attachment shows alone";
  test.press("escape");
  test.type("x");
  EXPECT_EQ(app().composer.input.read().content(), "x");

  update([&](app::TarvApp& self, app::TarvApp::Cx& cx) {
    app::TaskState& task = *self.work.active_thread();
    task.items.emplace_back(
        app::UserMessage{.text = "Look", .message = {.text = "Look", .attachments = paths}});
    cx.notify();
  });
  test.click("um-0-0");
  // Three paths were sent, but notes.txt isn't counted.
  EXPECT_EQ(test.text("mv-count"), "1 / 2");
  // From the first picture "left" goes round to the last, and "next" from there to the first.
  test.press("left");
  EXPECT_EQ(test.text("mv-title"), "b.jpg");
  test.click("mv-next");
  EXPECT_EQ(test.text("mv-title"), "a.png");
  test.click("mv-content");
  EXPECT_TRUE(test.has("media-viewer")) << "a click on the picture closes nothing";
  test.click("mv-close");
  EXPECT_FALSE(test.has("media-viewer"));
}

TEST_F(Media, RepliesShowFilesOfTheProjectAlone) {
  start(main_window);
  file("plot.png");
  // The file exists, so it can't be left out merely for being missing.
  ASSERT_TRUE(fs::writeFile(fs::here, folder.path("secret.png"), "x"));
  send("Draw");
  engine().say(
      "Here:\n\n![A plot](plot.png)\n\nplot.png\n\n[movie](gone.mp4)\n\n![x](../secret.png)\n\n"
      "![y](https://example.com/z.png)\n\nDone.");
  engine().finish();
  test.run_until_idle();
  std::size_t shown = 0;
  const std::string tree = test.tree();
  for (std::size_t at = 0; (at = tree.find("reply-media", at)) != std::string::npos; at++) shown++;
  // Both are plot.png, as a picture and as a bare path.
  EXPECT_EQ(shown, 2U) << tree;
}

}  // namespace
}  // namespace tarv::views
