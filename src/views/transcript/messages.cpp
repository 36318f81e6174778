// What was said: prompts and replies.
#include "engine/base/text/text.h"
#include "src/store/db.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
#include "src/views/markdown/markdown.h"
#include "src/views/media/media.h"
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;

namespace {

// Shared by the text bubble and the wrapped file tiles above it, so that both end at the same
// width.
constexpr float bubble_width = 520;

Element file_tile(const std::string& path, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box()
      .row()
      .fixed()
      .align(Align::center)
      .gap(6)
      .padding({8, 12, 8, 12})
      .corner_radius(14)
      .fill(theme.surface_3)
      .font_size(12.5F)
      .color(theme.text_2)
      .child(icon("file", 13, theme.text_4))
      .child(Text(path.substr(path.rfind('/') + 1)).no_wrap());
}

// The buttons below a message; they take their place always, so that nothing moves.
Element actions(const std::string& group) {
  // `group` must be the name that the message's row gave to hover_group; otherwise the buttons
  // stay hidden.
  return Box().row().gap(2).padding({2, 0, 0, 0}).hidden().group_hover_style(group, {.hidden = false});
}

constexpr std::string_view followups = "[[followups:";

// A reply may end in "[[followups: Run it | Explain it]]"; while it arrives, in the start of that.
struct Reply {
  // A view into the message's text, not a copy: the message must outlive the Reply. The
  // suggestions are copies.
  std::string_view text;
  std::vector<std::string> suggestions;
};
Reply read_reply(std::string_view text) {
  // The text before `end` without white space at its end. For "Done.\n\n[[followups: A]]" `end` is
  // 7; the search goes back from 6, finds the period at 4 and keeps 5 characters. Nothing but
  // white space gives npos + 1 = 0, an empty text. Callers handle an `end` of 0 themselves, since
  // character 0 would be looked at here.
  const auto until = [&](std::size_t end) {
    return text.substr(0, text.find_last_not_of(" \t\r\n", end == 0 ? 0 : end - 1) + 1);
  };
  const std::size_t start = text.find(followups);
  if (start == std::string_view::npos) {
    const std::size_t line = text.rfind('\n') + 1;
    // The last line without its indent. On a blank line the search gives npos, which min turns
    // into the size, so `last` is empty and substr does not throw.
    const std::string_view last = text.substr(std::min(text.size(), text.find_first_not_of(" \t", line)));
    // A last line such as "[[fol" may be the marker still arriving, so it is held back and does
    // not flash up in the reply.
    if (!last.empty() && followups.starts_with(last)) return {line == 0 ? "" : until(line), {}};
    return {text, {}};
  }
  Reply out{start == 0 ? "" : until(start), {}};
  std::string_view inside = text.substr(start + followups.size());
  // While "]]" has not arrived, find gives npos and substr takes all the rest.
  inside = inside.substr(0, inside.find("]]"));
  // The length is in bytes, not characters. Longer items are dropped, not cut, and dropped ones do
  // not count towards the three.
  constexpr std::size_t longest = 79, most = 3;
  // For " Run it | Explain it" the first item ends at the bar, 8, and `at` becomes 9; the second
  // ends at the size, 20, and `at` becomes 21, which ends the loop.
  for (std::size_t at = 0; at <= inside.size() && out.suggestions.size() < most;) {
    const std::size_t end = std::min(inside.size(), inside.find('|', at));
    std::string_view item = trim_white_space(inside.substr(at, end - at));
    while (item.starts_with('"')) item.remove_prefix(1);
    while (item.ends_with('"')) item.remove_suffix(1);
    if (!item.empty() && item.size() <= longest && !text::equalsIgnoreCase(item, "none"))
      out.suggestions.emplace_back(item);
    at = end + 1;
  }
  return out;
}

Element suggestion(const Id& id, const std::string& text, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(id)
      .padding({5, 10, 5, 10})
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .fill(theme.overlay_1)
      .font_size(12.5F)
      .color(theme.text_2)
      .hover_style({.fill = theme.overlay_2, .color = theme.text})
      .on_click(cx.listener([text](TarvApp& app, Cx& cx) { app.send_apart({.text = text}, cx); }))
      .child(text);
}

// Looks only at items before the given one; for item 0, or if there is no prompt, it returns null.
// The pointer goes into `task.items`, so handlers must copy what they need.
const app::UserMessage* prompt_before(const app::TaskState& task, std::size_t item) {
  while (item-- > 0) {
    if (const auto* prompt = std::get_if<app::UserMessage>(&task.items[item])) return prompt;
  }
  return nullptr;
}

}  // namespace

Element user_row(const RowPlace& place, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The row must have an item, and that item must be a UserMessage, or std::get below throws.
  const std::size_t index = place.row.items.front();
  const app::Message prompt = app::written_message(std::get<app::UserMessage>(place.task.items[index]));
  const std::string group = Id("u", index);
  Box out;
  out.align(Align::end).gap(6).hover_group(group);
  std::vector<std::string> media;
  Box files;
  files.row().wrap().justify(Justify::end).gap(6).max_width(bubble_width);
  for (const std::string& path : prompt.attachments) {
    const bool is_file = words::media_kind_of_path(path) == words::MediaKind::other;
    // The cast makes both branches void, as push_back is; the conditional would not compile
    // otherwise.
    is_file ? (void)files.child(file_tile(path, cx)) : media.push_back(path);
  }
  if (!media.empty()) out.child(message_media(media, index, cx));
  // Fewer media than attachments means that at least one tile was added to `files`.
  if (media.size() < prompt.attachments.size()) out.child(files);
  // The tags are put before the text for display only; the copy button below takes the text
  // without them.
  std::string shown;
  for (const std::string& tag : prompt.tags) shown += tag + " ";
  shown += prompt.text;
  if (!shown.empty()) {
    out.child(Box(Id("message", index))
                  .max_width(bubble_width)
                  .padding({8, 14, 8, 14})
                  .corner_radius(20)
                  .fill(theme.surface_3)
                  .child(markdown::render(
                      shown, {.theme = theme, .keeps_lines = true, .open_link = link_opener(cx)})));
  }
  return out.child(
      actions(group)
          .margin_bottom(-10)
          .child(message_button(Id("ue", index), "edit-msg", cx)
                     .on_click(cx.listener([prompt](TarvApp& app, Cx& cx) { app.edit_again(prompt, cx); })))
          .child(message_button(Id("uc", index), "copy", cx).on_click(copy_text_on_click(prompt.text))));
}

// A missing or unknown setting gives sans.
Family reply_family() {
  const std::string chosen = db::preferences().text("reply_font").value_or("");
  return chosen == "mono" ? Family::mono : chosen == "system" ? Family::system : Family::sans;
}

Element reply_row(const RowPlace& place, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::size_t index = place.row.items.front();
  const Reply reply = read_reply(std::get<app::AgentMessage>(place.task.items[index]).text);
  const std::string group = Id("a", index);
  // Only the last item of a running task can still grow: of 5 items that is index 4.
  const bool arriving = place.task.running && index + 1 == place.task.items.size();
  const auto media = [&](const std::string& target) { return reply_media(target, place.task.folder, cx); };
  Box out(Id("message", index));
  out.hover_group(group).child(markdown::render(reply.text, {.theme = theme,
                                                             .family = reply_family(),
                                                             .arriving = arriving,
                                                             .open_link = link_opener(cx),
                                                             .media = media}));
  if (!place.row.is_last) return out;

  // Away from the end `prompt` is null, which leaves out both the suggestions and the retry
  // button; copying remains.
  const app::UserMessage* prompt = place.is_end ? prompt_before(place.task, index) : nullptr;
  if (prompt && !reply.suggestions.empty()) {
    Box chips;
    chips.row().wrap().gap(6).padding({10, 0, 0, 0});
    for (std::size_t i = 0; i < reply.suggestions.size(); i++)
      chips.child(suggestion(Id(Id("fu", index), i), reply.suggestions[i], cx));
    out.child(std::move(chips));
  }
  Element buttons = actions(group).margin_left(-5.0F);
  // Copies the text as read_reply left it, without the suggestions' marker.
  buttons.child(
      message_button(Id("ac", index), "copy", cx).on_click(copy_text_on_click(std::string(reply.text))));
  if (prompt) {
    // The prompt is copied into the handler, because the pointer may not hold until the click.
    buttons.child(message_button(Id("ar", index), "retry", cx)
                      .on_click(cx.listener([again = app::written_message(*prompt)](TarvApp& app, Cx& cx) {
                        app.send_apart(again, cx);
                      })));
  }
  return out.child(buttons);
}

}  // namespace tarv::views
