#include "src/launch/launch.h"

#include "native/folders.h"
#include "native/paths.h"
#include "src/ui/action_table.h"
#include "src/ui/qt/qt.h"
#include "src/ui/theme.h"
#include "src/views/main_window.h"

namespace tarv {

namespace {

constexpr const char* website = "https://tarv.example";

int openDesktop(int argumentCount, char** arguments) {
  ui::QtSession session(argumentCount, arguments);
  const auto text = ui::make_qt_text();
  const std::string program(native::ownExecutable());
  const auto platform = ui::make_qt_platform(std::string(*paths::parent(program)) + "/share", *text);
  ui::App app(*platform, *text);
  app.set_global(theme::build_palette(theme::theme_named("dark")));
  ui::install_actions(app, website);
  const auto state = app::TarvApp::create(app, views::main_window);
  const auto window =
      ui::open_window(app, {.title = "Tarv", .size = {1280, 820}, .min_size = {820, 540}}, state);
  return session.run(app);
}

}  // namespace

}  // namespace tarv

int tarvOpenDesktop(int argumentCount, char** arguments) {
  return tarv::openDesktop(argumentCount, arguments);
}
