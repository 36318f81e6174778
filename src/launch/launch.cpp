/*
 * Sets up the desktop application, runs it until its window closes and takes it down again. The
 * application state gets the drawing function, a way to start engines and the tool runner; the
 * window then shows that state as its root. Preferences from the database steer language, theme,
 * motion and updates. The order of teardown matters: state, window and engines end while the
 * application exists, and the database closes last.
 */
#include "src/launch/launch.h"

#include <cstdio>

#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "engine/base/version.h"
#include "native/crash.h"
#include "native/folders.h"
#include "src/backdrop/sky.h"
#include "src/client/child.h"
#include "src/config/connections.h"
#include "src/config/engine_command.h"
#include "src/store/db.h"
#include "src/system/skills.h"
#include "src/system/updates.h"
#include "src/text/i18n.h"
#include "src/ui/action_table.h"
#include "src/ui/qt/qt.h"
#include "src/ui/theme_choice.h"
#include "src/views/main_window.h"

namespace tarv {

namespace {

ui::WindowOptions main_window_options() {
  const bool blur = db::preferences().flag("blur", false);
  return {.title = "Tarv",
          .size = {1280, 820},
          .min_size = {820, 540},
          .background = blur ? ui::Background::blurred : ui::Background::opaque};
}

std::expected<Engine, std::string> start_engine(EngineEvents events) {
  static std::once_flag repaired;
  // Each engine start passes through here, but the preparation runs once per process. Another
  // thread that starts an engine meanwhile waits until it is finished.
  std::call_once(repaired, [] {
    config::use_own_proxy();
    config::repair_connections();
  });  // before the first engine reads them
  return spawn_engine_child(config::engine_command(), std::move(events));
}

// For measuring how long a start takes.
void end_with_first_frame(ui::App& app, const ui::Window& window) {
  // Schedules itself again until a frame was drawn, then leaves through _Exit, which skips
  // destructors and so keeps the teardown out of the measured time. Both references must stay
  // valid until then.
  app.executor().after(1, [&] {
    if (window.frame() > 0) std::_Exit(0);
    end_with_first_frame(app, window);
  });
}

// For the next start, which tells the user.
void report_crashes() {
  const std::string folder = resolveHomeFolder(env::homeDir().value_or(""), {"crashes"});
  (void)fs::makePathRecursive(folder);
  native::reportCrashes(folder, "Tarv " + std::string(updates::desktop_version) + "\nlinux x86_64\n");
}

int open_desktop(int argument_count, char** arguments) {
  // Done before the home folder is used for crashes and preferences; a refusal ends the start with
  // status 1 and no window.
  if (const std::string_view refusal = home::useEnvironment(); !refusal.empty()) {
    std::fprintf(stderr, "tarv: %s\n", std::string(refusal).c_str());
    return 1;
  }
  report_crashes();
  ui::QtSession session(argument_count, arguments);
  const auto text = ui::make_qt_text();
  const std::string assets = std::string(*paths::parent(native::ownExecutable())) + "/share";
  const auto platform = ui::make_qt_platform(assets, *text);
  // Declared outside the block, so it outlives the application, which is destroyed at the block's
  // end and before db::close().
  int status = 0;
  {
    ui::App app(*platform, *text);
    Preferences& preferences = db::preferences();
    i18n::load_language(i18n::system_language(preferences.text("language")), assets);
    // Comes before the skies are painted, because they take their dark flag from the theme set
    // here.
    theme::apply_theme(preferences, app);
    // The first frame shows them: painted while the window opens.
    for (const int phase : {0, 1})
      app.executor().in_background(
          [phase, dark = ui::theme_of(app).is_dark()] { (void)backdrop::sky_image(phase, dark); });
    app.reduced_motion = preferences.flag("reduced_motion", false);
    const auto appearance = app.on_appearance_changed([&](ui::App& app) {
      if (theme::theme_choice(preferences) == "system") theme::apply_theme(preferences, app);
    });
    ui::install_actions(app, TARV_WEB_SITE);

    // Declared before the state that keeps a pointer to it, so it is destroyed later.
    app_tools::ToolRunner tools;
    auto state = app::TarvApp::create(
        app, {.draw = views::main_window, .start_engine = start_engine, .tools = &tools});
    auto window = std::make_unique<ui::Window>(app, main_window_options());
    window->set_root(state);
    // The command line may have begun tasks meanwhile.
    const auto activated = window->on_activation([&](ui::App& app) {
      // The callback also comes when the window loses its focus; only gaining it refreshes the
      // threads.
      if (window->platform().is_active())
        state.update(app, [](app::TarvApp& self, app::TarvApp::Cx& cx) { self.refresh_threads(cx); });
    });
    state.update(app, [&](app::TarvApp& self, app::TarvApp::Cx& cx) {
      if (preferences.flag("auto_update", true)) self.check_for_updates(true, cx);
    });
    app.executor().in_background([assets] { user_skills::install_builtin(assets); });
    if (env::get("TARV_BENCH")) end_with_first_frame(app, *window);
    status = session.run(app);  // until the window closes
    // Closed while application and window still exist. The window, which has the state as its
    // root, goes next, and then the handle held here.
    state.update(app, [](app::TarvApp& self, app::TarvApp::Cx& cx) { self.close(cx); });
    window = nullptr;
    state = {};
    shutdown_engines();  // nothing of theirs comes after this, when there is no application any more
  }
  db::close();
  return status;
}

}  // namespace

}  // namespace tarv

// The program finds this function by its plain name after loading the library, so name and
// signature must agree with what the caller expects.
int tarvOpenDesktop(int argumentCount, char** arguments) {
  return tarv::open_desktop(argumentCount, arguments);
}
