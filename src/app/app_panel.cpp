// The panel on the right: its tabs, and the files and addresses that are opened from all over the window.
#include "native/paths.h"
#include "src/app/app.h"
#include "src/text/display.h"
#include "src/text/i18n.h"

namespace tarv::app {
namespace {

constexpr std::size_t most_lines = 2000;

OpenFile read_file(const std::string& path) {
  OpenFile file{.path = path};
  // An image is only marked as one and its content is not read as text.
  if (words::media_kind_of_path(path) == words::MediaKind::image) {
    file.is_image = true;
    return file;
  }
  const project::TextPreview preview = project::read_text_preview(path);
  file.lines = project::source_lines(preview.text, syntax::language_of(paths::name(path)), most_lines);
  file.note = preview.problem;
  // A file of exactly 2000 lines is marked as well, since its count looks the same as one cut at
  // the limit. The note takes the place of any reading problem.
  if (preview.truncated || file.lines.size() == most_lines) file.note = i18n::tr("Preview truncated");
  return file;
}

}  // namespace

void TarvApp::open_right_panel_tab(const PanelTab& tab, Cx& cx) {
  // An equal tab is used again rather than added twice, so the search below finds it in either
  // case.
  if (std::ranges::find(panel.tabs, tab) == panel.tabs.end()) panel.tabs.push_back(tab);
  panel.tab = tab;
  panel.tab_scroll.scroll_to_item(
      static_cast<std::size_t>(std::ranges::find(panel.tabs, tab) - panel.tabs.begin()));
  if (!panel.open) toggle_right_panel(cx);
  // Opening a closed panel has already asked for this. The project's generation counter lets only
  // the later read take effect.
  if (tab.kind == PanelTab::Kind::review) sync_project_state(cx);
  if (tab.kind == PanelTab::Kind::folios) refresh_folios(cx);
  cx.notify();
}

void TarvApp::toggle_right_panel(Cx& cx) {
  panel.open = !panel.open;
  // The slide keeps its starting time and its direction, here already the new state.
  panel.slide = Slide{cx.app().now(), panel.open};
  if (panel.open) {
    sync_project_state(cx);
    refresh_folios(cx);
  }
  cx.notify();
}

void TarvApp::open_file_in_panel(const std::string& path, Cx& cx) {
  open_right_panel_tab({PanelTab::Kind::files}, cx);
  // If a second file is opened while the first is still being read, the first finds a higher
  // number when it returns and is dropped, whichever read ends first.
  const std::uint64_t loading = ++panel.files.loading;
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), path, loading]() -> ui::Task<> {
    const auto read = [path] { return std::make_shared<OpenFile>(read_file(path)); };
    std::shared_ptr<OpenFile> file = co_await ui::run_in_background(app, read);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      if (self.panel.files.loading != loading) return;
      self.panel.files.file = std::move(file);
      cx.notify();
    });
  }).detach();
}

void TarvApp::open_preview_address(const std::string& text, Cx& cx) {
  const std::string address = preview::normalize_address(text);
  // Text that gives no address is ignored, and the earlier preview address stays.
  if (address.empty()) return;
  panel.preview_url = address;
  cx.app().platform().open_url(address);
  cx.notify();
}

}  // namespace tarv::app
