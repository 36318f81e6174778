/*
 * Turns a link or a file's name that makes up a whole line into a button with icon, title and
 * optional subtitle. `chip_of` decides whether a line qualifies, `link_chip` tells files from web
 * addresses, and both kinds end in `draw`. A click hands the target to the look's `open_link`;
 * files are marked there by the prefix "tarv-file:".
 */
#include "src/views/markdown/chips.h"

#include "src/text/display.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/markdown/links.h"

namespace tarv::markdown {

using namespace ui;

namespace {

// `title` and `subtitle` are what is shown; `target` is what a click opens.
struct Chip {
  Id id;
  const char* icon;
  std::string title, subtitle, target;
};

// A site's own icon is never fetched: that would tell the site of every reply that names it.
Element draw(Chip chip, const Look& look) {
  const Color color = link_color(look.theme);
  Box out(std::move(chip.id));
  // The click handler takes over the target and a copy of `open_link`, since it runs after both
  // `chip` and this call are gone. Without an `open_link` a click does nothing.
  out.row()
      .align(Align::center)
      .gap(8)
      .max_width(460)
      .height(30)
      .padding_x(10)
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .fill(color.with_alpha(0.08F))
      .hover_style({.fill = color.with_alpha(0.15F)})
      .on_click([target = std::move(chip.target), open = look.open_link](MouseEvent&, Window& window) {
        if (open) open(target, window);
      })
      .child(icon(chip.icon, 13, color).fixed())
      .child(Box().min_width(0).one_line().font_size(13).font_weight(500).color(color).child(chip.title));
  if (!chip.subtitle.empty())
    out.child(Box().min_width(0).one_line().font_size(12).color(look.theme.text_4).child(chip.subtitle));
  return Box().row().child(std::move(out));
}

// Without a separator `npos + 1` wraps to 0 and the whole path is the name. "src/main.cpp" gives
// "main.cpp", and a path ending in a slash gives an empty name.
std::string name_of(std::string_view path) {
  return std::string(path.substr(path.find_last_of("/\\") + 1));
}

// "src/main.cpp", but no "3.14" and no "a.b()".
bool is_file_name(std::string_view text) {
  constexpr std::size_t longest = 200, longest_ending = 6;
  if (text.empty() || text.size() > longest || text.contains(' ') || text.contains("://")) return false;
  const std::string name = name_of(text);
  const std::size_t dot = name.rfind('.');
  // A dot at the start is no ending, so ".gitignore" is refused. Where `char` is signed, bytes
  // beyond ASCII are negative: they pass as a first letter and never reach `isalnum`, which isn't
  // defined for them.
  if (dot == std::string::npos || dot == 0 || (name[0] >= 0 && name[0] != '_' && !std::isalnum(name[0])))
    return false;
  const std::string_view ending = std::string_view(name).substr(dot + 1);
  const auto is_plain = [](unsigned char c) { return std::isalnum(c) != 0; };
  const auto is_digit = [](unsigned char c) { return std::isdigit(c) != 0; };
  // "3.14" fails because its ending is all digits, "a.b()" because brackets are not plain;
  // "song.mp3" passes.
  return !ending.empty() && ending.size() <= longest_ending && std::ranges::all_of(ending, is_plain) &&
         !std::ranges::all_of(ending, is_digit);
}

}  // namespace

Color link_color(const Theme& theme) {
  return theme.is_dark() ? rgb(0x8CBAFF) : rgb(0x1758B7);
}

// An empty label means that the file's name is the title. With a different label the name moves to
// the subtitle, and a label equal to the name isn't shown twice.
Element file_chip(const std::string& path, const std::string& label, const Look& look) {
  const std::string name = name_of(path);
  return draw({.id = Id("file", std::hash<std::string>()(path)),
               .icon = "file",
               .title = label.empty() ? name : label,
               .subtitle = label.empty() || label == name ? "" : name,
               .target = "tarv-file:" + path},
              look);
}

Element link_chip(const std::string& target, const std::string& label, const Look& look) {
  if (const std::string path = words::file_url_to_path(target); !path.empty())
    return file_chip(path, label == target || label == path ? "" : label, look);
  if (!target.contains(':') && !target.starts_with("www."))
    return file_chip(target, label == target ? "" : label, look);
  const std::string shown = host_label(target);
  const std::size_t slash = shown.find('/');
  const std::string host = shown.substr(0, slash);
  // With a label of its own the chip shows label and host. Without one, a shown address of "a.b/c"
  // is split into the title "a.b" and the subtitle "/c".
  const bool has_label = !label.empty() && label != target && label != shown;
  return draw({.id = Id("chip", std::hash<std::string>()(target)),
               .icon = "globe",
               .title = has_label ? label : host,
               .subtitle = has_label                    ? host
                           : slash == std::string::npos ? ""
                                                        : shown.substr(slash),
               .target = target},
              look);
}

// A single code span qualifies if it looks like a file's name. Otherwise all spans must carry the
// same link, so a link with a bold word in it still counts and its texts are joined. Links that
// begin with "#" get no chip.
std::optional<Element> chip_of(const std::vector<Span>& line, const Look& look) {
  if (line.empty()) return std::nullopt;
  const std::string text(trim_white_space(line[0].text));
  if (line.size() == 1 && line[0].code && !line[0].link && is_file_name(text))
    return file_chip(text, "", look);
  const auto is_same_link = [&](const Span& span) { return span.link == line[0].link; };
  if (!line[0].link || line[0].link->empty() || line[0].link->starts_with('#') ||
      !std::ranges::all_of(line, is_same_link))
    return std::nullopt;
  std::string label;
  for (const Span& span : line) label += span.text;
  return link_chip(*line[0].link, std::string(trim_white_space(label)), look);
}

}  // namespace tarv::markdown
