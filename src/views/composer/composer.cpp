#include "src/views/composer/composer.h"

#include "native/paths.h"
#include "src/store/db.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/composer/completion.h"
#include "src/views/option_picker.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using Cx = TarvApp::Cx;

namespace {

constexpr float column = 720;

// A pill with a cross that takes it away.
Element removable(const Id& id, const char* icon_name, const std::string& label, Color color, Fill fill,
                  std::function<void(TarvApp&)> remove, Cx& cx) {
  Box out(id);
  out.row().height(26).fixed().max_width(260).padding({0, 5, 0, 9}).gap(5).align(Align::center).pill();
  out.fill(fill).color(color).font_size(12);
  if (icon_name) out.child(icon(icon_name, 13, color));
  return out.child(Box().shrink(1).min_width(0).one_line().child(label))
      .child(Box("remove-" + id)
                 .size(16)
                 .fixed()
                 .center()
                 .pill()
                 .cursor(Cursor::pointer)
                 .hover_style({.fill = theme_of(cx).overlay_2})
                 .on_click(cx.listener(std::move(remove)))
                 .child(icon("close", 9, color)));
}

const char* icon_of(const std::string& path) {
  switch (words::media_kind_of_path(path)) {
    case words::MediaKind::image:
      return "image";
    case words::MediaKind::video:
      return "play";
    case words::MediaKind::other:
      break;
  }
  return "paperclip";
}

Element chips(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out;
  out.row().wrap().gap(6);
  for (std::size_t i = 0; i < app.composer.tags.size(); i++) {
    const std::string& tag = app.composer.tags[i];
    const bool is_mode = tag.starts_with('/');
    out.child(removable(
        Id("ctag", i), nullptr, tag, is_mode ? theme.accent : theme.text_2,
        is_mode ? theme.accent.with_alpha(0.13F) : theme.overlay_1,
        [tag](TarvApp& app) { std::erase(app.composer.tags, tag); }, cx));
  }
  for (std::size_t i = 0; i < app.composer.attachments.size(); i++) {
    const std::string& path = app.composer.attachments[i];
    out.child(removable(
        Id("att", i), icon_of(path), std::string(paths::name(path)), theme.text_2, theme.overlay_1,
        [path](TarvApp& app) { std::erase(app.composer.attachments, path); }, cx));
  }
  return out;
}

// What waits for the end of the running turn.
Element queued_row(const app::TaskState& task, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::size_t more = task.queued.size() - 1;
  Box out("queued");
  out.row().fixed().padding_x(10).gap(8).align(Align::center).font_size(12).color(theme.text_4);
  out.child(icon("clock", 12, theme.text_4));
  out.child(Box().fill_rest().one_line().child(task.queued.front().text));
  if (more > 0) out.child(Box().fixed().child("+" + std::to_string(more)));
  return out.child(icon_button("clear-queue", "close", 12, cx).on_click(cx.listener([](TarvApp& app) {
    app::TaskState* task = app.work.active_thread();
    if (task && !task->queued.empty()) task->queued.pop_front();
  })));
}

bool can_send(const TarvApp& app) {
  return !trim_white_space(app.composer.input.read().content()).empty() || !app.composer.attachments.empty();
}

void send_or_stop(TarvApp& app, Cx& cx) {
  if (can_send(app)) return app.send_message(std::string(app.composer.input.read().content()), cx);
  const app::TaskState* task = app.work.active_thread();
  if (task && task->running) app.stop_task(cx);
}

Element send_button(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const app::TaskState* task = app.work.active_thread();
  const bool sends = can_send(app);
  const bool stops = task && task->running && !sends;
  Box out(stops ? "stop" : "send");
  out.size(30).fixed().margin_left(6).center().pill().on_click(cx.listener(send_or_stop));
  if (!sends && !stops) return out.fill(theme.overlay_1).child(icon("send", 16, theme.text_5));
  out.fill(theme.accent_2).cursor(Cursor::pointer).hover_style({.opacity = 0.88F});
  return out.child(stops ? Box().size(11).corner_radius(3).fill(theme.on_accent)
                         : icon("send", 16, theme.on_accent));
}

// Short texts stand in one row with the buttons, where there is room for both.
bool is_compact(const TarvApp& app, const Window& window) {
  constexpr std::size_t widest = 32;
  if (window.size().width < 960) return false;
  const auto wanted = db::get_pref("compact_composer");
  if (wanted && wanted->boolean() == false) return false;
  const std::string& text = app.composer.input.read().content();
  return app.composer.tags.empty() && app.composer.attachments.empty() && text.size() <= widest &&
         !text.contains('\n');
}

Element footer(TarvApp& app, bool compact, bool upwards, Cx& cx) {
  Box out;
  out.row().fixed().align(Align::center).gap(2).margin_left(-8);
  out.child(icon_button("attach", "plus", 17, cx).on_click(cx.listener(&TarvApp::pick_attachments)));
  if (compact) {
    out.child(Box().fill_rest().padding_x(6).child(ChildView(app.composer.input)));
  } else {
    if (auto mode = option_picker(app, "mode", cx, upwards)) out.child(*mode);
    out.child(Box().fill_rest());
  }
  for (const char* option : {"model", "thought_level"}) {
    if (auto picker = option_picker(app, option, cx, upwards)) out.child(*picker);
  }
  return out.child(send_button(app, cx));
}

}  // namespace

Element composer(TarvApp& app, Window& window, bool upwards, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool compact = is_compact(app, window);
  Box box("composer");
  box.gap(10).padding({compact ? 8.0F : 12.0F, 10, 8, 15}).corner_radius(24);
  box.fill(theme.surface_4).border(1, theme.overlay_1).cursor(Cursor::text);
  box.on_press([focus = app.composer.input.read().focus_handle()](MouseEvent&, Window& window) {
    window.focus(focus);
  });
  box.on_files_dropped(
      cx.listener([](TarvApp& app, FilesEvent& event, Window&, Cx& cx) { app.attach(event.paths, cx); }));
  if (const std::vector<Completion> entries = completions(app, window); !entries.empty()) {
    box.key_context("Picker");
    hear_completion_keys(box, entries, cx);
    box.child(completion_menu(app, entries, window, upwards, cx));
  }
  if (!app.composer.tags.empty() || !app.composer.attachments.empty()) box.child(chips(app, cx));
  if (!compact) box.child(Box().min_height(22).padding({0, 6, 0, 0}).child(ChildView(app.composer.input)));
  box.child(footer(app, compact, upwards, cx));

  Box out;
  out.fixed().width(percent(100)).max_width(column).center_x().gap(6);
  const app::TaskState* task = app.work.active_thread();
  if (task && !task->queued.empty()) out.child(queued_row(*task, cx));
  return out.child(box);
}

}  // namespace tarv::views
