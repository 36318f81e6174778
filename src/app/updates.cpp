// A newer version of Tarv: looked for, offered, put in place.
#include "src/app/app.h"
#include "src/store/db.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {
constexpr double quiet_start_ms = 8000;
}

void TarvApp::check_for_updates(bool quiet, Cx& cx) {
  using Kind = UpdateState::Kind;
  // Neither a running check nor an installation is disturbed, as the result would overwrite its
  // state.
  if (window.update.kind == Kind::checking || window.update.kind == Kind::installing) return;
  if (!quiet) window.update = {Kind::checking};
  cx.notify();
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), quiet]() -> ui::Task<> {
    // Lets the start of the application pass before the network is used.
    if (quiet) co_await ui::wait_ms(app, quiet_start_ms);
    const auto check = [] { return updates::check_for_update(); };
    const Outcome<std::optional<updates::UpdateInfo>> found = co_await ui::run_in_background(app, check);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      if (found && *found) {
        self.window.update = {Kind::available, **found};
      } else if (quiet) {
        // A quiet check speaks up only for a new version; "up to date" and failures just clear the
        // state.
        self.window.update = {};
      } else {
        self.window.update =
            found ? UpdateState{Kind::up_to_date} : UpdateState{Kind::failed, {}, found.error()};
      }
      cx.notify();
    });
  }).detach();
}

void TarvApp::install_update(Cx& cx) {
  using Kind = UpdateState::Kind;
  // Only an offered version can be installed, so a second click during the installation does
  // nothing.
  if (window.update.kind != Kind::available) return;
  const updates::UpdateInfo info = window.update.info;
  window.update.kind = Kind::installing;
  // Shared by the window's state, through which it can be cancelled, and the job, which keeps it
  // alive even if that state is replaced.
  window.update.cancel = std::make_shared<CancelSource>();
  cx.notify();
  ui::start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), info, source = window.update.cancel]() -> ui::Task<> {
        const auto install = [info, source] { return updates::install_update(info, source->token()); };
        const Outcome<> installed = co_await ui::run_in_background(app, install);
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          // After a failure the version's details are dropped, so installing again takes a new
          // check first.
          self.window.update =
              installed ? UpdateState{Kind::ready, info} : UpdateState{Kind::failed, {}, installed.error()};
          cx.notify();
        });
      })
      .detach();
}

// The new program is there already: a restart can wait for the tasks that work.
void TarvApp::restart(Cx& cx) {
  // Quitting would end the engines in the middle of their work, so one running task is enough to
  // refuse.
  if (std::ranges::any_of(work.tasks, [](const auto& entry) { return entry.second.running; }))
    return show_notice(i18n::tr("A task is still running. Restart when it has finished."), cx);
  // Has to be arranged before quit, while the program can still do so.
  updates::restart_after_exit();
  cx.app().quit();
}

}  // namespace tarv::app
