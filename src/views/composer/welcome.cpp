#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/composer/composer.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

constexpr float widest = 664;
constexpr std::size_t most_ideas = 3;

Element headline(const std::string& text, bool compact) {
  const float size = compact ? 26 : 34;
  return Box()
      .fixed()
      .padding({0, 12, 10, 12})
      .font_size(size)
      .line_height(size + 12)
      .font_weight(700)
      .child(text);
}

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
  const auto take = [prompt = suggestion.prompt](TarvApp& app, Cx& cx) {
    const std::string& text = app.composer.input.read().content();
    app.set_composer_text(text.empty() ? prompt : text + "\n" + prompt, cx);
    app.window.refocus_composer = true;
    cx.notify();
  };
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

}  // namespace

Element welcome(TarvApp& app, Window& window, Cx& cx) {
  const bool compact = window.size().height < 620;
  Box content;
  content.fixed().width(percent(100)).max_width(widest).center_x().gap(compact ? 7 : 13);
  if (app.work.projects.empty()) {
    content.child(headline(tr("What shall we make?"), compact));
    content.child(Box()
                      .row()
                      .fixed()
                      .gap(10)
                      .child(project_card("np-open", "folder-open", tr("Open project"),
                                          tr("Work on code you have"), &TarvApp::pick_folder, cx))
                      .child(project_card("np-new", "folder-add", tr("New project"),
                                          tr("Start from an empty folder"), &TarvApp::new_project, cx)));
  } else {
    content.child(headline(tr("What shall we work on?"), compact));
  }
  content.child(composer(app, window, false, cx));
  Box ideas;
  ideas.fixed().gap(2).padding_x(4);
  const auto& suggestions = app.project.suggestions;
  for (std::size_t i = 0; i < std::min(most_ideas, suggestions.size()); i++)
    ideas.child(idea(suggestions[i], i, cx));
  return Box("welcome-scroll")
      .scroll_y()
      .padding({compact ? 12.0F : 66.0F, 28, 24, 28})
      .child(content.child(ideas));
}

}  // namespace tarv::views
