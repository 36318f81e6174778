/*
 * Draws the open task's conversation as a list whose blocks are built on demand. `transcript`
 * makes an outline of the latest turns, and `add_rows` and `add_state` turn it into entries with a
 * key, a gap and a build function. `tell_list` then compares the keys with those kept in
 * `app.chat`, so the list's scroll state survives from one drawing to the next. Only after that
 * may `show_found` scroll to an index, since the index counts the new entries. The build functions
 * run later and are handed the task anew.
 */
#include "src/views/transcript/transcript.h"

#include "src/text/i18n.h"
#include "src/views/transcript/parts.h"
#include "src/views/transcript/tool_words.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using app::TaskState;
using i18n::tr;
using i18n::tr_args;

namespace {

// This is both the number of turns shown at first and the step by which "show earlier" adds more.
constexpr std::size_t turns_at_once = app::ChatState::turns_at_once;

// A block of the list. It is built when it comes into sight.
struct Entry {
  // Names the block from one drawing to the next. It must be unique in the list and stay the same
  // while the block lives, because `tell_list` compares keys to see what came and went.
  std::string key;
  float space = 0;  // above it
  // Gets the app and the task as arguments because it runs after `transcript` has returned, when
  // the task may have changed.
  std::function<Element(const TarvApp&, const TaskState&, Cx&)> build;
  bool is_new = false;  // comes in from below
};

Element show_earlier(const TaskState& task, std::size_t hidden, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The button promises no more than there is: with 12 at once and 18 hidden it says 12, and with
  // 6 hidden it says 6.
  const std::string count = std::to_string(std::min(hidden, turns_at_once));
  return Box()
      .align(Align::center)
      .padding({0, 0, 14, 0})
      .child(Box("show-earlier")
                 .row()
                 .height(28)
                 .padding_x(12)
                 .center()
                 .corner_radius(14)
                 .cursor(Cursor::pointer)
                 .font_size(12.5F)
                 .color(theme.text_2)
                 .fill(theme.overlay_1)
                 .hover_style({.fill = theme.overlay_2, .color = theme.text})
                 .on_click(cx.listener([id = task.id](TarvApp& app) {
                   // A task without an entry is already showing the default, so that number goes
                   // in first and the step is added to it: 12 becomes 24. Starting from 0, the
                   // first click would change nothing.
                   app.chat.shown_turns.try_emplace(id, turns_at_once).first->second += turns_at_once;
                 }))
                 .child(tr_args("Show {n} earlier messages", {{"n", count}})));
}

Element work_row(const TarvApp& app, const TaskState& task, const Row& fold, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // Built from the first item of the fold, so the row stays open while more work is added behind
  // it.
  const std::string key = Id("wk-" + task.id, fold.items.front());
  const bool open = app.chat.expanded.contains(key);
  Element header = opener(key, cx);
  header.font_size(13)
      .line_height(21)
      .color(theme.text_2)
      .hover_style({.color = theme.text})
      .child(fold.seconds == 0 ? tr("Worked")
                               : tr_args("Worked for {n}", {{"n", duration_text(fold.seconds)}}))
      .child(chevron(open, theme));
  Box out;
  out.child(header);
  if (!open) return out;
  Element work = indented(theme).margin_top(8);
  if (fold.work.empty())
    work.font_size(12.5F).color(theme.text_4).child(tr("No tool calls or thinking recorded for this reply"));
  std::string_view above;
  for (const Row& row : fold.work) {
    const std::string_view role = role_of(task, row);
    // No gap above the first row, 6 between two tool rows, which read as one group, and 12
    // otherwise.
    const float space = above.empty() ? 0 : above == "tool" && role == "tool" ? 6 : 12;
    work.child(Box().padding({space, 0, 0, 0}).child(row_element(app, {.task = task, .row = row}, cx)));
    above = role;
  }
  return out.child(work);
}

Element recovery(const std::string& text, Cx& cx) {
  static constexpr Color amber{0.11F, 0.85F, 0.5F, 1};
  return Box()
      .row()
      .align(Align::center)
      .gap(8)
      .font_size(12.5F)
      .color(amber)
      .child(icon("alert", 13, amber).fixed())
      .child(text)
      .child(Box().color(theme_of(cx).text_4).child(tr("Press stop to cancel")));
}

// The prefix keeps rows of different kinds apart when they start at the same item. `items` must
// not be empty.
std::string key_of(const Row& row) {
  const char* kind = row.kind == Row::Kind::work ? "work-" : row.kind == Row::Kind::undo ? "undo-" : "item-";
  return kind + std::to_string(row.items.front());
}

// Whether nothing follows but what the turn changed.
bool is_last(const Outline& outline, const Row& row) {
  const Row* last = &outline.rows.back();
  return &row == last || (last->kind == Row::Kind::undo && &row == last - 1);
}

// Adds one entry for each outline row, after one for "earlier" if turns are hidden. `show_found`
// relies on exactly this layout.
void add_rows(const TaskState& task, const std::shared_ptr<const Outline>& outline, std::vector<Entry>& out) {
  if (outline->hidden > 0)
    out.push_back({.key = "earlier", .build = [outline](const TarvApp&, const TaskState& task, Cx& cx) {
                     return show_earlier(task, outline->hidden, cx);
                   }});
  std::string_view above;
  for (const Row& row : outline->rows) {
    const bool is_work = row.kind == Row::Kind::work;
    const std::string_view role = is_work ? "tool" : role_of(task, row);
    float space = space_between(above, role);
    // A work row has its own gaps, 14 below a prompt and 12 below anything else. As the first row
    // it keeps what `space_between` gave.
    if (is_work && !above.empty()) space = above == "user" ? 14 : 12;
    above = role;
    const bool is_end = is_last(*outline, row);
    // The function holds `row` by reference, and the captured `outline` is what keeps that row
    // alive. Only items of the running turn slide in, so opening an old task does not set its
    // whole history moving.
    out.push_back({.key = key_of(row),
                   .space = space,
                   .build =
                       [outline, &row, is_end](const TarvApp& app, const TaskState& task, Cx& cx) {
                         return row.kind == Row::Kind::work
                                    ? work_row(app, task, row, cx)
                                    : row_element(app, {.task = task, .row = row, .is_end = is_end}, cx);
                       },
                   .is_new = task.running && !is_work && row.items.front() >= task.turn_start});
  }
}

// What stands below the conversation: that it is loading, at work, in trouble, or waiting for an answer.
void add_state(const TaskState& task, std::vector<Entry>& out) {
  if (!task.loaded && !task.fresh)
    out.push_back({"loading", 12, [](const TarvApp&, const TaskState&, Cx& cx) {
                     return spinner_row("load-task", tr("Opening task"), cx);
                   }});
  // While a permission is asked for, the task waits for the user, so the card takes the place of
  // the spinner.
  if (task.running && task.permissions.empty())
    out.push_back({"live", 12, [](const TarvApp&, const TaskState& task, Cx& cx) {
                     return spinner_row("work-live", live_label(task), cx);
                   }});
  if (task.running && task.recovery)
    out.push_back({"recovery", 8, [](const TarvApp&, const TaskState& task, Cx& cx) {
                     // The recovery may be over by the time this is built, so an empty text stands
                     // in for it.
                     return recovery(task.recovery.value_or(""), cx);
                   }});
  if (!task.permissions.empty())
    out.push_back({"card", 16, [](const TarvApp& app, const TaskState& task, Cx& cx) {
                     // The request may have been answered since the entry was made, and `front`
                     // needs at least one. Requests are shown one at a time, the first one first.
                     return task.permissions.empty() ? Box()
                                                     : permission_card(app, task.permissions.front(), cx);
                   }});
}

// The list learns what came and went, so that what is being read stays where it is.
void tell_list(app::ChatState& chat, const std::string& task, const std::vector<Entry>& entries) {
  std::vector<std::string> keys;
  for (const Entry& entry : entries) keys.push_back(entry.key);
  // Stores the new task id and compares the old one in a single step. Another task shares no rows
  // with this one, so the list is replaced as a whole and starts at its end.
  if (std::exchange(chat.rows_of, task) != task) {
    // Must run before `row_keys` is overwritten, because its old size says how many rows to take
    // out.
    chat.rows.splice(0, chat.row_keys.size(), keys.size());
    chat.row_keys = std::move(keys);
    return chat.show_end();
  }
  update_blocks(chat.rows, chat.row_keys, std::move(keys));
}

// A work row is searched through its inner rows, so a match inside a closed fold still leads to
// that fold.
bool holds(const Row& row, std::size_t item) {
  if (row.kind == Row::Kind::work)
    return std::ranges::any_of(row.work, [&](const Row& inner) { return holds(inner, item); });
  return std::ranges::find(row.items, item) != row.items.end();
}

// The find bar has gone to a message that may not be built yet.
void show_found(const TarvApp& app, const Outline& outline) {
  // The wish is used up here, so later drawings do not pull the reader back to the match. Without
  // a found item the flag is left alone.
  if (!app.find.item || !std::exchange(*app.find.wants_row, false)) return;
  const auto row =
      std::ranges::find_if(outline.rows, [&](const Row& row) { return holds(row, *app.find.item); });
  // The "earlier" entry stands before the rows and moves each of them down by one.
  const auto index = static_cast<std::size_t>(row - outline.rows.begin()) + (outline.hidden > 0 ? 1 : 0);
  if (row != outline.rows.end()) app.chat.scroll.scroll_to_item(index);
}

}  // namespace

Element transcript(TarvApp& app, Cx& cx) {
  const TaskState* task = app.work.active_thread();
  if (!task) return Box("transcript");
  const auto shown = app.chat.shown_turns.find(task->id);
  const std::size_t turns = shown == app.chat.shown_turns.end() ? turns_at_once : shown->second;
  // Shared, because the function given to `BlockList` uses the entries after this one has
  // returned.
  auto entries = std::make_shared<std::vector<Entry>>();
  const auto outline = std::make_shared<const Outline>(outline_of(*task, turns));
  add_rows(*task, outline, *entries);
  add_state(*task, *entries);
  tell_list(app.chat, task->id, *entries);
  show_found(app, *outline);

  return BlockList(
      "transcript", app.chat.rows,
      [entries, id = task->id, weak = cx.weak()](std::size_t index, Window& window) {
        const Entry& entry = (*entries)[index];
        Element content = Box();
        // The app or the task may be gone when a block is built. Then the update or the lookup
        // fails and the block stays an empty box.
        weak.update(window.app(), [&](TarvApp& app, Cx& cx) {
          if (const TaskState* task = app.work.task(id)) content = entry.build(app, *task, cx);
        });
        if (entry.is_new) content = entrance("ap-" + id + entry.key, content);
        // The first block gets 24 above it whatever its own gap, and the last gets 36 below; a
        // single block has both.
        const float top = index == 0 ? 24 : entry.space;
        const float bottom = index + 1 == entries->size() ? 36 : 0;
        return Box()
            .padding({top, 0, bottom, 0})
            .child(Box().width(percent(100)).max_width(720).center_x().padding_x(28).child(content));
      });
}

}  // namespace tarv::views
