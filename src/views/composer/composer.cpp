/*
 * Builds the composer from the app's state at each draw: a plan strip and queued messages above,
 * the box with tags, attachments, text and buttons, and chips below. The handlers change that
 * state, and the next draw shows the result. Short texts share one row with the buttons, others
 * get a row of their own. The send button and its handler both decide by can_send(), so that what
 * the button shows is what a click does.
 */
#include "src/views/composer/composer.h"

#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/composer/completion.h"
#include "src/views/composer/pickers.h"
#include "src/views/option_picker.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

constexpr float column = 720;

// Tags with "/" are modes and get the accent colour, while others, such as "$" for skills, stay
// neutral. The remove handler copies the tag and erases by value, as the index may be out of date
// by the time of the click.
Element tag_pills(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out;
  out.row().wrap().gap(6);
  for (std::size_t i = 0; i < app.composer.tags.size(); i++) {
    const std::string& tag = app.composer.tags[i];
    const bool is_mode = tag.starts_with('/');
    const Color color = is_mode ? theme.accent : theme.text_2;
    out.child(
        Box(Id("ctag", i))
            .row()
            .height(24)
            .fixed()
            .padding({0, 5, 0, 9})
            .gap(5)
            .align(Align::center)
            .pill()
            .fill(is_mode ? theme.accent.with_alpha(0.13F) : theme.overlay_1)
            .color(color)
            .font_family(Family::mono)
            .font_size(11.5F)
            .font_weight(500)
            .child(Text(tag).no_wrap())
            .child(Box(Id("rm-ctag", i))
                       .size(15)
                       .fixed()
                       .center()
                       .pill()
                       .cursor(Cursor::pointer)
                       .hover_style({.fill = theme.overlay_2})
                       .on_click(cx.listener([tag](TarvApp& app) { std::erase(app.composer.tags, tag); }))
                       .child(icon("close", 8, color))));
  }
  return out;
}

// What waits for the end of the running turn.
Element queued_row(const app::TaskState& task, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The queue must not be empty here, or the subtraction would wrap round and front() would have
  // nothing to give; composer() tests that. With three waiting, the row shows the first text and
  // "+2".
  const std::size_t more = task.queued.size() - 1;
  Box out("queued");
  out.row().fixed().padding_x(10).gap(8).align(Align::center).font_size(12).color(theme.text_4);
  out.child(icon("clock", 12, theme.text_4));
  out.child(Box().fill_rest().one_line().child(task.queued.front().text));
  if (more > 0) out.child(Box().fixed().child("+" + std::to_string(more)));
  return out.child(icon_button("clear-queue", "close", 12, cx).on_click(cx.listener([](TarvApp& app) {
    app::TaskState* task = app.work.active_thread();
    // Takes away the message that the row shows, not the whole queue, and the next one then moves
    // up. The task is looked up anew and tested, because the queue may have emptied since the
    // draw.
    if (task && !task->queued.empty()) task->queued.pop_front();
  })));
}

// Text made of blanks does not count, but an attachment is enough without any text.
bool can_send(const TarvApp& app) {
  return !trim_white_space(app.composer.input.read().content()).empty() || !app.composer.attachments.empty();
}

// Sending comes before stopping: with something written, a click during a running turn hands the
// message to send_message(), and the turn goes on. With nothing to send and nothing running, this
// does nothing.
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
  // The id changes with the role, so tests can tell which of the two the button is.
  Box out(stops ? "stop" : "send");
  out.size(30).fixed().margin_left(6).center().pill().on_click(cx.listener(send_or_stop));
  // The idle button keeps its handler, which finds nothing to do in this state.
  if (!sends && !stops) return out.fill(theme.overlay_1).child(icon("send", 16, theme.text_5));
  out.fill(theme.accent_2).cursor(Cursor::pointer).hover_style({.opacity = 0.88F});
  return out.child(stops ? Box().size(11).corner_radius(3).fill(theme.on_accent)
                         : icon("send", 16, theme.on_accent));
}

// Short texts stand in one row with the buttons, where there is room for both.
bool is_compact(const TarvApp& app, const Window& window) {
  // Counted in bytes, so letters that take more than one byte reach the limit sooner. A text of 32
  // bytes still fits, one of 33 does not.
  constexpr std::size_t widest = 32;
  if (window.size().width < 960) return false;
  const auto wanted = db::get_pref("compact_composer");
  // Only a stored false forbids the single row; without the preference it is allowed.
  if (wanted && wanted->boolean() == false) return false;
  const std::string& text = app.composer.input.read().content();
  // Tags and attachments have rows of their own above the text, so with them the box is tall
  // anyway.
  return app.composer.tags.empty() && app.composer.attachments.empty() && !text.contains('\n') &&
         text.size() <= widest;
}

// Until there is a model, what is missing for one.
std::optional<Element> connect_pill(const TarvApp& app, Cx& cx) {
  if (!app.engines.provider_missing) return std::nullopt;
  const Theme& theme = theme_of(cx);
  return Box("connect-provider-pill")
      .row()
      .height(28)
      .fixed()
      .padding_x(10)
      .gap(5)
      .align(Align::center)
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .fill(theme.overlay_1)
      .hover_style({.fill = theme.overlay_2})
      .font_size(12.5F)
      .color(theme.text)
      .on_click(
          cx.listener([](TarvApp& app, Cx& cx) { app.open_settings(app::SettingsPage::providers, cx); }))
      .child(icon("plug", 13, theme.accent))
      .child(Text(tr("Connect a provider")).no_wrap());
}

// `compact` must be the value that composer() used for the box. It decides which of the two places
// the input: here between the buttons, or there above them. If they disagreed, the input would
// appear twice or not at all.
Element footer(TarvApp& app, Window& window, bool compact, bool upwards, Cx& cx) {
  Box out;
  out.row().fixed().align(Align::center).gap(2).margin_left(-8);
  out.child(icon_button("attach", "plus", 17, cx).on_click(cx.listener(&TarvApp::pick_attachments)));
  if (compact) {
    out.child(Box().fill_rest().padding_x(6).child(ChildView(app.composer.input)));
  } else {
    if (auto mode = option_picker(app, "mode", cx, upwards)) out.child(*mode);
    // Takes the free width, so that the model and the send button stand at the right. In the
    // compact row the input does this.
    out.child(Box().fill_rest());
  }
  auto model = model_picker(app, window, upwards, cx);
  // The model picker comes first. The pill fills its place only while a provider is missing, so
  // there can be moments with neither.
  if (!model) model = connect_pill(app, cx);
  if (model) out.child(*model);
  if (auto context = context_pill(app, cx)) out.child(*context);
  return out.child(send_button(app, cx));
}

}  // namespace

Element composer(TarvApp& app, Window& window, bool upwards, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // Decided once for the whole draw. When the text grows past the limit the input moves to its own
  // row, but it is the same view, so its content stays.
  const bool compact = is_compact(app, window);
  Box box("composer");
  box.gap(10).padding({compact ? 8.0F : 12.0F, 10, 8, 15}).corner_radius(24);
  box.fill(theme.surface_4).border(1, theme.overlay_1).cursor(Cursor::text);
  // A press anywhere in the box, also on its padding, gives the text the keyboard.
  box.on_press([focus = app.composer.input.read().focus_handle()](MouseEvent&, Window& window) {
    window.focus(focus);
  });
  box.on_files_dropped(
      cx.listener([](TarvApp& app, FilesEvent& event, Window&, Cx& cx) { app.attach(event.paths, cx); }));
  // The test for entries guards both calls below, which cannot work with an empty list. The key
  // context is set only while there is a menu, so otherwise Enter and the arrows keep their usual
  // meaning. A trigger without matches, like "$20", therefore does not keep Enter from sending.
  if (const std::vector<Completion> entries = completions(app, window); !entries.empty()) {
    box.key_context("Picker");
    hear_completion_keys(box, entries, cx);
    box.child(completion_menu(app, entries, window, upwards, cx));
  }
  if (!app.composer.tags.empty()) box.child(tag_pills(app, cx));
  if (std::vector<Element> tiles = attachment_tiles(app, cx); !tiles.empty())
    box.child(Box().row().wrap().gap(8).align(Align::center).children(std::move(tiles)));
  if (!compact) box.child(Box().min_height(22).padding({0, 6, 0, 0}).child(ChildView(app.composer.input)));
  box.child(footer(app, window, compact, upwards, cx));

  Box out;
  out.fixed().width(percent(100)).max_width(column).center_x().gap(6);
  // Null while no task is active, and then there is no queue to show.
  const app::TaskState* task = app.work.active_thread();
  if (auto plan = plan_strip(app, cx)) out.child(*plan);
  if (task && !task->queued.empty()) out.child(queued_row(*task, cx));
  return out.child(box).child(context_chips(app, upwards, cx));
}

}  // namespace tarv::views
