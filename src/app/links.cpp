// Links in what the agent writes.
#include "src/app/app.h"
#include "src/project/preview.h"
#include "src/text/display.h"
#include "src/text/i18n.h"

namespace tarv::app {

// The link is resolved in the background against the folder that is active at the moment of the
// click, so switching tasks meanwhile does not change what it points to. The result comes back
// through weak.update, where follow acts on it.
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
      // A picture or video opens over the window as a list of one, hence index 0.
      if (words::media_kind_of_path(found.target) != words::MediaKind::other)
        return open_media({found.target}, 0, cx);
      return open_file_in_panel(found.target, cx);
    case Kind::missing_file:
      return show_notice(i18n::tr_args("{file} is not in this project", {{"file", found.target}}), cx);
    case Kind::reveal:
      // The path is copied into the job because found is only a reference and the job may run
      // after it is gone. The result is dropped, so a failed reveal stays silent.
      cx.app().executor().in_background([path = found.target] { (void)system::reveal_file(path); });
  }
}

}  // namespace tarv::app
