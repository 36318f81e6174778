// gallery: shows every widget; gallery pictures: files, drawings and characters.
// gallery --pictures FOLDER: draws them there, without a display.
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "engine/base/files/test_folder.h"
#include "src/ui/action_table.h"
#include "src/ui/qt/qt.h"
#include "src/ui/test_app.h"
#include "tests/ui/gallery_view.h"
#include "tests/ui/pictures_view.h"
#include "tests/ui/task_view.h"

using namespace tarv;
using namespace tarv::ui;

namespace {

constexpr float width = 1440, height = 900;

// Plays one long session and saves a picture at certain points. State carries over from step to
// step, so moving or dropping a step changes the later pictures too.
void draw_pictures(const std::string& folder) {
  std::filesystem::create_directories(folder);
  TestApp test(make_qt_text());
  Surface surface(*test.text_system, TARV_ASSETS);
  install_actions(test.app, "https://tarv.example");
  const auto gallery = Gallery::create(test.app);
  test.open(gallery, width, height);
  // Draws a fresh frame first unless at_once is set, which keeps the frame that is already there.
  const auto save = [&](const char* name, float scale, bool at_once = false) {
    if (!at_once) test.draw();
    surface.resize({width, height}, scale);
    const Rect all{0, 0, width, height};
    surface.paint(test.window->scene(), {&all, 1});
    const std::string path = folder + "/" + name + ".png";
    if (!surface.save(path)) std::fprintf(stderr, "%s can't be written\n", path.c_str());
  };
  test.advance(400);
  // The selection starts at "the" and ends in the second line, so it crosses both the emoji and
  // the line break.
  gallery.read().notes.update(test.app, [](TextInput& text, Context<TextInput>& cx) {
    text.set_text(
        "Make the tests faster 🚀\nand keep them honest: what fails must say why, in a line that people can "
        "read.",
        cx);
    text.move_to(5, cx);
    text.select_to(30, cx);
  });
  gallery.read().secret.update(
      test.app, [](TextInput& text, Context<TextInput>& cx) { text.set_text("a secret key", cx); });
  test.wheel("rows", {0, -9});
  test.hover("row-12");
  save("dark", 1);
  // Picks the first project in the menu, which is open from the start and stays open after a
  // choice. The click on "chip-project" further down closes it.
  test.click("project-0");
  test.click("theme-7");
  test.window->focus(gallery.read().line.read().focus_handle());
  test.hover("secondary");
  test.advance(700);
  save("light", 1);
  save("light-double", 2);
  test.click("chip-project");
  // The slider was given the id "gallery", which ends the name of its track. Pressing and
  // releasing at the same point, 115 right of the centre, is a click there without a drag.
  const Point track = test.find("effort-track-gallery").bounds.center();
  test.press_at({track.x + 115, track.y});
  test.release_at({track.x + 115, track.y});
  test.click("theme-5");
  test.advance(1400);
  save("plum-double", 2);
  test.open(TaskView::create(test.app), width, height);
  for (const char* name : {"dark", "light"}) {
    test.app.set_global(theme::build_palette(theme::theme_named(name)));
    save((std::string("task-") + name).c_str(), 1);
    save((std::string("task-") + name + "-double").c_str(), 2);
  }
  const TestFolder samples;
  write_samples(*test.text_system, TARV_ASSETS, samples.path());
  test.platform.image_reader = make_qt_images();
  test.platform.assets_folder = samples.path();
  // Each pass opens a new view, so its SVG drawings start over as well. The first pass is light at
  // scale 1 and also saves the page before any time has passed; the second is dark at scale 2.
  for (const float scale : {1.0F, 2.0F}) {
    test.platform.scale = scale;
    test.app.set_global(theme::build_palette(theme::theme_named(scale == 1 ? "light" : "dark")));
    test.open(PicturesView::create(test.app, samples.path()), width, height);
    if (scale == 1) save("pictures-waiting", scale, true);
    test.advance(500);
    save(scale == 1 ? "pictures-light" : "pictures-dark-double", scale);
  }
}

}  // namespace

int main(int argc, char** argv) {
  const bool pictures = argc == 3 && std::string_view(argv[1]) == "--pictures";
  // Has to be set before the QtSession below, as Qt chooses its platform plugin when the
  // application object is made.
  if (pictures) setenv("QT_QPA_PLATFORM", "offscreen", 1);
  QtSession session(argc, argv);
  if (pictures) {
    draw_pictures(argv[2]);
    return 0;
  }
  const auto text = make_qt_text();
  const TestFolder samples;
  const bool shows_pictures = argc == 2 && std::string_view(argv[1]) == "pictures";
  if (shows_pictures) write_samples(*text, TARV_ASSETS, samples.path());
  // The samples folder can take the place of the assets because write_samples links the icon and
  // character folders into it.
  const auto platform = make_qt_platform(shows_pictures ? samples.path() : TARV_ASSETS, *text);
  App app(*platform, *text);
  app.set_global(theme::build_palette(theme::theme_named(platform->is_dark() ? "dark" : "light")));
  install_actions(app, "https://tarv.example");
  Window window(app, {.title = "Gallery", .size = {width, height}});
  if (shows_pictures) {
    window.set_root(PicturesView::create(app, samples.path()));
  } else {
    window.set_root(Gallery::create(app));
  }
  return session.run(app);
}
