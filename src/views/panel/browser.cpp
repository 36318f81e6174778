// Addresses of what the task has built: they open in the system's browser.
#include "src/state/updates.h"
#include "src/text/i18n.h"
#include "src/views/panel/parts.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using app::ToolCallEntry;
using i18n::tr;

namespace {

// Scans the text once for each spelling of the local host, so the result is grouped by spelling
// and not by place in the text. Repeats are kept here; local_addresses drops them.
std::vector<std::string> addresses_in(std::string_view text) {
  std::vector<std::string> found;
  for (const std::string_view host : {"localhost:", "127.0.0.1:", "0.0.0.0:", "[::1]:"}) {
    for (std::size_t at = text.find(host); at != text.npos; at = text.find(host, at)) {
      // Stepping past the host first means the next search starts further on even when no digits
      // follow, so the loop ends.
      at += host.size();
      std::size_t end = at;
      while (end < text.size() && text::isDigit(text[end])) end++;
      if (end - at >= 2 && end - at <= 5)
        found.push_back("http://localhost:" + std::string(text.substr(at, end - at)));
    }
  }
  return found;
}

// A call's output is searched once for each state of it; views run on one thread.
const std::vector<std::string>& addresses_of(const std::string& task, const ToolCallEntry& call) {
  static std::unordered_map<std::string, std::pair<std::size_t, std::vector<std::string>>> cache;
  constexpr std::size_t most = 5000;
  // Clearing comes before the lookup, so the reference returned below is good at least until the
  // next call. Callers should use it at once and not keep it.
  if (cache.size() > most) cache.clear();
  auto& [size, found] = cache[task + "/" + call.id];
  // One is added so that a call with no text yet still differs from the zero of a fresh cache
  // entry and gets searched, since its subject may hold an address. The length stands for the
  // state of the text.
  const std::size_t now = call.text.size() + 1;
  if (std::exchange(size, now) != now) found = addresses_in(call.text + " " + app::tool_call_subject(call));
  return found;
}

Element address_row(const std::string& address, std::size_t at, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // Only the label loses its scheme; the click opens the whole address.
  std::string_view shown = address;
  for (const std::string_view scheme : {"http://", "file://"}) {
    if (shown.starts_with(scheme)) shown.remove_prefix(scheme.size());
  }
  return Box("pv-pre-" + std::to_string(at))
      .row()
      .height(28)
      .fixed()
      .padding_x(8)
      .align(Align::center)
      .corner_radius(8)
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .color(theme.text_2)
      .hover_style({.fill = theme.overlay_1, .color = theme.text})
      .on_click(cx.listener([address](TarvApp& app, Cx& cx) { app.open_preview_address(address, cx); }))
      .child(Box().fill_rest().one_line().child(shown));
}

}  // namespace

// The task's own address wins if it is set, even if it is empty. Otherwise the project's page
// counts, but only while the open project is the folder the task works in.
std::string preview_page(const TarvApp& app) {
  const app::TaskState* task = app.work.active_thread();
  if (!task) return {};
  return task->preview_url.value_or(app.project.folder == task->folder ? app.project.page : "");
}

std::vector<std::string> local_addresses(const TarvApp& app) {
  constexpr std::size_t enough = 5;
  std::vector<std::string> found;
  const app::TaskState* task = app.work.active_thread();
  if (!task) return found;
  const auto add = [&](const std::string& address) {
    if (std::ranges::find(found, address) == found.end()) found.push_back(address);
  };
  // Goes from the newest entry to the oldest, so the latest addresses stand first. The limit is
  // looked at between entries and not within one: with five found the walk goes on, with six it
  // stops, and a single call's addresses are added whole.
  for (std::size_t i = task->items.size(); i-- > 0 && found.size() <= enough;) {
    if (const auto* call = std::get_if<ToolCallEntry>(&task->items[i]))
      std::ranges::for_each(addresses_of(task->id, *call), add);
  }
  // The page comes last and passes through the same check, so it isn't listed twice if a call's
  // output named it already.
  if (const std::string page = preview_page(app); !page.empty()) add(page);
  return found;
}

Element browser_tab(TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::vector<std::string> addresses = local_addresses(app);
  // This only sets the colour of the button. A click hands over whatever the field holds at that
  // moment, read anew in the listener.
  const bool ready = !trim_white_space(app.panel.preview_address.read().content()).empty();
  Box open("pv-open");
  open.row().height(28).fixed().padding_x(8).corner_radius(9).align(Align::center).cursor(Cursor::pointer);
  open.font_size(12.5F).color(ready ? theme.text_2 : theme.text_5);
  open.hover_style({.fill = theme.overlay_1, .color = theme.text}).child(tr("Open"));
  open.on_click(cx.listener([](TarvApp& app, Cx& cx) {
    app.open_preview_address(app.panel.preview_address.read().content(), cx);
  }));
  Box out;
  out.fill_rest().child(Box()
                            .row()
                            .fixed()
                            .align(Align::center)
                            .gap(4)
                            .padding({0, 12, 8, 12})
                            .child(Box()
                                       .row()
                                       .fill_rest()
                                       .height(32)
                                       .padding_x(8)
                                       .gap(8)
                                       .align(Align::center)
                                       .font_size(12.5F)
                                       .child(icon("globe", 12, theme.text_5).fixed())
                                       .child(Box().fill_rest().child(ChildView(app.panel.preview_address))))
                            .child(open));
  if (addresses.empty()) return out.child(empty_tab("pv-empty", tr("No dev server detected yet"), cx));
  Box list("pv-recent");
  list.fill_rest().scroll_y().padding_x(12);
  list.child(Box().fixed().padding({0, 8, 4, 8}).font_size(11.5F).color(theme.text_5).child(tr("Recent")));
  for (std::size_t i = 0; i < addresses.size(); i++) list.child(address_row(addresses[i], i, cx));
  return out.child(list);
}

}  // namespace tarv::views
