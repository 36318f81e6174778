/*
 * Lays out the page that stands in for a conversation before there is one: a headline, the
 * composer, and something to begin with. With no projects yet, two cards to open or create one
 * stand above the composer; otherwise task suggestions stand below it. A click on a suggestion
 * writes its prompt into the composer, and "More ideas" moves a counter in `app.window` that
 * chooses which ones are drawn next.
 */
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/ui/sprite.h"
#include "src/ui/theme_choice.h"
#include "src/ui/widgets.h"
#include "src/views/composer/composer.h"
#include "src/views/composer/ideas.h"
#include "src/views/headline.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

constexpr float widest = 664;
constexpr std::size_t ideas_at_once = 3;

// As large as fits on one line, with the character beside it.
Element headline(const std::string& text, bool compact, Window& window) {
  // Without the character, the compact layout needs just 24 beside the text; otherwise the
  // character's 150 and 36 of spacing are taken off.
  constexpr float character = 150;
  const float margin = compact ? 24 : 128, beside = compact ? 24 : character + 36;
  const float smallest = compact ? 24 : 26, largest = compact ? 29 : 38;
  const float width = std::min(widest, window.size().width - 2 * margin) - beside;
  // Estimates a character as 0.54 of the font size. In a window 1000 wide, not compact, `width` is
  // min(664, 744) - 186 = 478; 30 characters give 478 / 16.2, about 29.5. A longer text stops at
  // `smallest`, even if it then needs more than one line.
  const float size =
      std::clamp(width / (static_cast<float>(words::count_chars(text)) * 0.54F), smallest, largest);
  Box out;
  out.row().fixed().align(Align::end).gap(12).padding_x(12);
  out.child(Box("headline")
                .fill_rest()
                .padding({0, 0, 10, 0})
                .font_size(size)
                .line_height(size + 12)
                .font_weight(700)
                .child(headline_text(text, size)));
  if (!compact)
    out.child(
        Sprite({.id = "home-tarv", .key = "tarv-wave", .size = character, .then = "tarv-idle"}, window));
  return out;
}

// Both cards fill the rest of their row, so they share its width. `act` is the method of the app
// that a click calls.
Element project_card(const char* id, const char* icon_name, const std::string& title, const std::string& text,
                     void (TarvApp::*act)(Cx&), Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(id)
      .fill_rest()
      .padding(16)
      .corner_radius(20)
      .fill(theme.surface_4)
      .cursor(Cursor::pointer)
      .hover_style({.fill = theme.surface_3})
      .on_click(cx.listener(act))
      .child(icon(icon_name, 24, theme.text_2))
      .child(Box().padding({14, 0, 2, 0}).font_size(14.5F).font_weight(600).child(title))
      .child(Box().font_size(12.5F).color(theme.text_4).child(text));
}

// The idea goes to the composer, below what is there; the user sends it.
Element idea(const project::TaskSuggestion& suggestion, std::size_t index, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The prompt is copied into the closure, because `suggestion` belongs to a vector that is gone
  // once `ideas` returns, long before a click.
  const auto take = [prompt = suggestion.prompt](TarvApp& app, Cx& cx) {
    const std::string& text = app.composer.input.read().content();
    app.set_composer_text(text.empty() ? prompt : text + "\n" + prompt, cx);
    app.window.refocus_composer = true;
    cx.notify();
  };
  // The id comes from the place in the list, not from the idea, so the three places keep their ids
  // when "More ideas" changes what they show.
  return Box(Id("greet-sugg", index))
      .fixed()
      .padding({6, 12, 6, 12})
      .corner_radius(10)
      .cursor(Cursor::pointer)
      .one_line()
      .font_size(13.5F)
      .color(theme.text_4)
      .hover_style({.fill = theme.overlay_1, .color = theme.text})
      .on_click(cx.listener(take))
      .child(suggestion.title);
}

Element ideas(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out;
  out.fixed().gap(2).padding_x(4);
  const std::vector<project::TaskSuggestion> all = task_ideas(app);
  // The counter grows without a limit and the modulo wraps it: with 8 ideas and a counter of 6,
  // the places show 6, 7 and 0. `all` must hold at least one idea, and with fewer than three some
  // appear twice.
  for (std::size_t i = 0; i < ideas_at_once; i++)
    out.child(idea(all[(app.window.ideas + i) % all.size()], i, cx));
  return out.child(Box("more-ideas")
                       .fixed()
                       .align_self(Align::start)
                       .padding({6, 12, 6, 12})
                       .corner_radius(10)
                       .cursor(Cursor::pointer)
                       .font_size(13.5F)
                       .font_weight(600)
                       .color(theme.text_2)
                       .hover_style({.color = theme.text})
                       .on_click(cx.listener([](TarvApp& app) { app.window.ideas += ideas_at_once; }))
                       .child(tr("More ideas")));
}

}  // namespace

Element welcome(TarvApp& app, Window& window, Cx& cx) {
  // Only the height decides this; the headline's font size then adapts to the width.
  const bool compact = window.size().height < 620;
  Box content;
  content.fixed().width(percent(100)).max_width(widest).center_x().gap(compact ? 7 : 13);
  const bool first_start = app.work.projects.empty();
  // The preference hides the headline alone; cards, composer and ideas stay.
  if (theme::show_task_title(db::preferences()))
    content.child(headline(first_start ? tr("What shall we make?") : greeting(app), compact, window));
  if (first_start) {
    content.child(Box()
                      .row()
                      .fixed()
                      .gap(10)
                      .child(project_card("np-open", "folder-open", tr("Open project"),
                                          tr("Work on code you have"), &TarvApp::pick_folder, cx))
                      .child(project_card("np-new", "folder-add", tr("New project"),
                                          tr("Start from an empty folder"), &TarvApp::new_project, cx)));
  }
  content.child(composer(app, window, false, cx));
  if (!first_start) content.child(ideas(app, cx));
  // The greeting's number is part of the entrance's id, so another greeting enters under an id of
  // its own.
  return Box("welcome-scroll")
      .scroll_y()
      .padding({compact ? 12.0F : 66.0F, 28, 24, 28})
      .child(entrance("welcome-in-" + std::to_string(app.window.greeting), content, 8));
}

}  // namespace tarv::views
