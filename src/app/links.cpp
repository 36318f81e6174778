// Links in what the agent writes, and the panel's tabs.
#include "src/app/app.h"
#include "src/project/preview.h"
#include "src/text/display.h"
#include "src/text/i18n.h"

namespace tarv::app {

void TarvApp::open_link(const std::string& link, Cx& cx) {
  ui::start_task(cx,
                 [&app = cx.app(), weak = cx.weak(), link, folder = work.active_folder()]() -> ui::Task<> {
                   const auto resolve = [link, folder] { return preview::resolve_link(link, folder); };
                   const preview::LinkTarget found = co_await ui::run_in_background(app, resolve);
                   weak.update(app, [&](TarvApp& self, Cx& cx) { self.follow(found, cx); });
                 })
      .detach();
}

void TarvApp::follow(const preview::LinkTarget& found, Cx& cx) {
  using Kind = preview::LinkTarget::Kind;
  switch (found.kind) {
    case Kind::nothing:
      return;
    case Kind::address:
      return cx.app().platform().open_url(found.target);
    case Kind::file:
      // LATER: the panel's Files tab shows it. Until then the system does.
      return cx.app().platform().open_url(words::file_url(found.target));
    case Kind::missing_file:
      return show_notice(i18n::tr_args("{file} is not in this project", {{"file", found.target}}), cx);
    case Kind::reveal:
      cx.app().executor().in_background([path = found.target] { (void)system::reveal_file(path); });
  }
}

void TarvApp::open_right_panel_tab(const PanelTab& tab, Cx& cx) {
  if (std::ranges::find(panel.tabs, tab) == panel.tabs.end()) panel.tabs.push_back(tab);
  panel.tab = tab;
  if (!panel.open) toggle_right_panel(cx);
  if (tab.kind == PanelTab::Kind::review) sync_project_state(cx);
  if (tab.kind == PanelTab::Kind::folios) refresh_folios(cx);
  cx.notify();
}

void TarvApp::toggle_right_panel(Cx& cx) {
  panel.open = !panel.open;
  panel.slide = Slide{cx.app().now(), panel.open};
  if (panel.open) sync_project_state(cx);
  cx.notify();
}

}  // namespace tarv::app
