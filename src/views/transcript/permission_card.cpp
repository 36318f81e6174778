// What the agent asks before it goes on.
#include "src/text/i18n.h"
#include "src/views/markdown/markdown.h"
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::PermissionOption;
using app::PermissionRequest;
using app::TarvApp;
using i18n::tr;

namespace {

// By the request's id: a click never answers the one that comes next.
auto answer(const PermissionRequest& request, const PermissionOption& option, Cx& cx) {
  return cx.listener(
      [id = request.id, choice = option.id](TarvApp& app, Cx& cx) { app.answer_permission(id, choice, cx); });
}

std::string heading(const std::string& kind) {
  static constexpr std::pair<std::string_view, const char*> headings[] = {
      {"edit", "Allow Tarv to edit this file?"},
      {"fetch", "Allow Tarv to open this link?"},
      {"delete", "Allow Tarv to delete this?"},
      {"execute", "Allow Tarv to run this command?"}};
  for (const auto& [each, text] : headings) {
    if (each == kind) return tr(text);
  }
  return tr("Allow Tarv to use this tool?");
}

Element question(const TarvApp& app, const PermissionRequest& request, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box answers;
  answers.gap(2);
  for (std::size_t i = 0; i < request.options.size(); i++) {
    const PermissionOption& option = request.options[i];
    answers.child(
        Box(Id("q-" + option.id))
            .row()
            .gap(10)
            .padding({7, 10, 7, 10})
            .corner_radius(9)
            .cursor(Cursor::pointer)
            .hover_style({.fill = theme.overlay_1})
            .on_click(answer(request, option, cx))
            .line_height(20)
            .child(Box().width(16).fixed().font_size(12).color(theme.text_4).child(std::to_string(i + 1)))
            .child(Box().fill_rest().font_size(13.5F).color(theme.text).child(option.name)));
  }
  return Box("permission")
      .gap(10)
      .child(markdown::render(request.title, {.theme = theme, .open_link = link_opener(cx)}))
      .child(answers)
      .child(text_field(app.composer.answer, cx));
}

}  // namespace

Element permission_card(const TarvApp& app, const PermissionRequest& request, Cx& cx) {
  if (request.is_question) return question(app, request, cx);
  const Theme& theme = theme_of(cx);
  // Everything that is known of the call: nobody should allow what they can't see.
  Element detail =
      indented(theme).gap(6).font_family(Family::mono).font_size(12).line_height(19).color(theme.text_2);
  std::vector<std::string> shown;
  for (const std::string& text : {request.title, request.subject, request.text}) {
    const bool is_known =
        std::ranges::any_of(shown, [&](const std::string& each) { return each.contains(text); });
    if (text.empty() || is_known) continue;
    shown.push_back(text);
    detail.child(Box().child(text));
  }
  Box options;
  options.row().wrap().gap(6);
  for (std::size_t i = 0; i < request.options.size(); i++) {
    const PermissionOption& option = request.options[i];
    options.child(
        button(Id("perm-" + option.id), option.name, i == 0, cx).on_click(answer(request, option, cx)));
  }
  return Box("permission")
      .gap(10)
      .child(Box()
                 .row()
                 .align(Align::center)
                 .gap(6)
                 .font_size(13.5F)
                 .child(icon("shield", 14, theme.text))
                 .child(heading(request.kind)))
      .child(detail)
      .child(options);
}

}  // namespace tarv::views
