// What the agent asks before it goes on.
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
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
  // The ids are copied, as `request` and `option` are references that may be gone by the time of
  // the click.
  return cx.listener(
      [id = request.id, choice = option.id](TarvApp& app, Cx& cx) { app.answer_permission(id, choice, cx); });
}

std::string heading(const std::string& kind) {
  static constexpr std::pair<std::string_view, const char*> headings[] = {
      {"edit", "Allow Tarv to edit this file?"},
      {"fetch", "Allow Tarv to open this link?"},
      {"delete", "Allow Tarv to delete this?"},
      {"execute", "Allow Tarv to run this command?"}};
  // Matches the whole kind; one that isn't in the table gets the general question below.
  for (const auto& [each, text] : headings) {
    if (each == kind) return tr(text);
  }
  return tr("Allow Tarv to use this tool?");
}

// Numbered options, and a text field for an answer in one's own words. The option names show as
// they come, while permission_card passes them through tr.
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

// The engine writes for terminals and logs: here is what people need of it.
struct Asked {
  std::vector<std::string> what;  // the command, the path, the arguments
  std::string note;               // a warning
};

// A tool's arguments one below the other; any other text as it is.
std::string readable(const std::string& text) {
  const auto arguments = json::parse(text);
  // Text that is no JSON object comes back unchanged, and so does a JSON array or number.
  if (!arguments || !arguments->object()) return text;
  std::string out;
  for (const json::Member& each : *arguments->object()) {
    // Strings go in without their quotes, other values as JSON: {"path": "a.txt", "limit": 5}
    // gives "path: a.txt" and, on the next line, "limit: 5".
    const std::string* words = each.value.string();
    out += (out.empty() ? "" : "\n") + each.key + ": " + (words ? *words : json::toText(each.value));
  }
  return out;
}

Asked read(const PermissionRequest& request) {
  constexpr std::string_view command = "shell.run ";
  Asked out;
  const auto add = [&](std::string text) {
    // Drops what an earlier entry already holds, so the order of the calls to `add` matters: a
    // subject within the title isn't shown twice, but a longer text after a shorter one is still
    // added.
    const auto holds = [&](const std::string& shown) { return shown.contains(text); };
    if (!text.empty() && std::ranges::none_of(out.what, holds)) out.what.push_back(std::move(text));
  };
  std::string title = request.title, text = request.text;
  if (title.ends_with(')') && title.contains(" (")) {
    const std::size_t note = title.rfind(" (");
    // Cuts the last bracketed part off the title: in "shell.run ls (network)" the bracket's space
    // is at 12 of 22, so the 7 characters from 14 on, "network", become the note and "shell.run
    // ls" stays.
    out.note = title.substr(note + 2, title.size() - note - 3);
    title.resize(note);
  }
  // Its first line names start-up files.
  if (text.starts_with("# shell.run "))
    text.erase(0, text.find('\n') == std::string::npos ? text.size() : text.find('\n') + 1);
  // A title that ends with the subject is left out, because the subject gets its own entry next; a
  // subject of one character is too weak a match to count.
  if (!title.starts_with(command) && !(request.subject.size() > 1 && title.ends_with(request.subject)))
    add(title);
  add(request.subject);
  // An empty subject matches too and erases nothing. With the subject cut off, arguments that
  // follow it can be read as JSON.
  if (text.starts_with(request.subject)) text.erase(0, request.subject.size());
  add(readable(std::string(trim_white_space(text))));
  return out;
}

}  // namespace

Element permission_card(const TarvApp& app, const PermissionRequest& request, Cx& cx) {
  if (request.is_question) return question(app, request, cx);
  const Theme& theme = theme_of(cx);
  // Everything that is known of the call: nobody should allow what they can't see.
  const Asked asked = read(request);
  Element detail =
      indented(theme).gap(6).font_family(Family::mono).font_size(12).line_height(19).color(theme.text_2);
  // A box for each entry, so that the gap sets the command, the path and the arguments apart.
  for (const std::string& text : asked.what) detail.child(Box().child(text));
  if (!asked.note.empty())
    detail.child(
        Box("perm-note").font_family(Family::sans).font_size(12.5F).color(theme.danger).child(asked.note));
  Box options;
  options.row().wrap().gap(6);
  for (std::size_t i = 0; i < request.options.size(); i++) {
    const PermissionOption& option = request.options[i];
    options.child(
        button(Id("perm-" + option.id), tr(option.name), i == 0, cx).on_click(answer(request, option, cx)));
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
