// Pictures and files that go with the next message.
#include "native/paths.h"
#include "src/text/display.h"
#include "src/ui/widgets.h"
#include "src/views/composer/pickers.h"
#include "src/views/media/media.h"
#include "src/views/menus.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using Cx = TarvApp::Cx;

namespace {

// With six attachments, four get a tile of their own and the last tile reads "+2".
constexpr std::size_t most_shown = 4;

// The handler runs long after the draw, so it holds a copy of the path. It removes by value rather
// than by index, since indexes shift when an earlier attachment goes. A path that is listed twice
// loses both entries, and one that is already gone changes nothing.
auto remove(const std::string& path, Cx& cx) {
  return own_click(cx, [path](TarvApp& app, Cx&) { std::erase(app.composer.attachments, path); });
}

Element thumbnail(const std::string& path, std::size_t index, Cx& cx) {
  // The group carries the index, so hovering over one picture reveals that picture's remove button
  // and not those of its neighbours.
  const std::string group = Id("att-g", index);
  return Box(Id("att", index))
      .size(44)
      .fixed()
      .corner_radius(10)
      .clip()
      .fill(theme_of(cx).surface_3)
      .cursor(Cursor::pointer)
      .hover_group(group)
      .on_click(cx.listener([path](TarvApp& app, Cx& cx) { app.open_media({path}, 0, cx); }))
      .child(media_face(path, 14, cx))
      .child(Box(Id("remove-att", index))
                 .absolute()
                 .top(2)
                 .right(2)
                 .size(16)
                 .center()
                 .corner_radius(8)
                 .fill(Color{0, 0, 0, 0.65F})
                 .hidden()
                 .group_hover_style(group, {.hidden = false})
                 .on_click(remove(path, cx))
                 .child(icon("close", 8, Color{0, 0, 1, 1})));
}

// The name shrinks and stays on one line while the button is fixed, so a long name cannot push the
// button out of the 260 wide chip. The ids are the same as in thumbnail(), which is possible
// because an index gets either a chip or a thumbnail.
Element file_chip(const std::string& path, std::size_t index, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(Id("att", index))
      .row()
      .height(28)
      .fixed()
      .max_width(260)
      .padding({0, 5, 0, 8})
      .gap(5)
      .align(Align::center)
      .corner_radius(8)
      .fill(theme.overlay_1)
      .color(theme.text_2)
      .font_size(12)
      .child(icon("paperclip", 12, theme.text_4))
      .child(Box().shrink(1).min_width(0).one_line().child(paths::name(path)))
      .child(Box(Id("remove-att", index))
                 .size(18)
                 .fixed()
                 .center()
                 .corner_radius(6)
                 .cursor(Cursor::pointer)
                 .hover_style({.fill = theme.overlay_2})
                 .on_click(remove(path, cx))
                 .child(icon("close", 9, theme.text_4)));
}

}  // namespace

// Without attachments the result is empty, and composer() then leaves out the whole row. Tiles
// follow the order of the attachments.
std::vector<Element> attachment_tiles(const TarvApp& app, Cx& cx) {
  const std::vector<std::string>& paths = app.composer.attachments;
  std::vector<Element> out;
  for (std::size_t i = 0; i < std::min(most_shown, paths.size()); i++) {
    // The kind is judged from the path. What is not a known kind of media gets a chip with its
    // name, the rest a small picture that opens the media view.
    const bool is_file = words::media_kind_of_path(paths[i]) == words::MediaKind::other;
    out.push_back(is_file ? file_chip(paths[i], i, cx) : thumbnail(paths[i], i, cx));
  }
  if (paths.size() > most_shown) {
    out.push_back(Box("att-more")
                      .row()
                      .height(28)
                      .fixed()
                      .padding_x(9)
                      .center()
                      .corner_radius(8)
                      .fill(theme_of(cx).overlay_1)
                      .font_size(12)
                      .color(theme_of(cx).text_2)
                      .child("+" + std::to_string(paths.size() - most_shown)));
  }
  return out;
}

}  // namespace tarv::views
