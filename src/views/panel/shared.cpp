/*
 * Builds the small pieces that the panel's tabs have in common: a centred text for a tab without
 * content, a line of coloured code, and a path split for display.
 */
#include "src/views/panel/parts.h"

namespace tarv::views {

using namespace ui;

Element empty_tab(const std::string& id, const std::string& text, Cx& cx) {
  const Element label =
      Box().font_size(12.5F).text_align(TextAlign::center).color(theme_of(cx).text_4).child(text);
  return Box().fill_rest().center().padding_x(24).child(entrance(id, label, 4));
}

Element code_line(const std::string& text, const std::vector<syntax::Token>& tokens, const Theme& theme) {
  std::vector<TextRun> runs;
  // Runs carry a length but no position, so a token left out would shift the colours behind it.
  for (const syntax::Token& token : tokens)
    runs.push_back({.length = token.length, .color = syntax::token_color(token.kind, theme)});
  return StyledText(text, std::move(runs)).no_wrap();
}

std::pair<std::string, std::string> name_and_folder(std::string_view path) {
  const std::size_t slash = path.rfind('/');
  // The last slash splits: "a/b/c.cpp" gives "c.cpp" and "a/b". Without one the folder is empty.
  if (slash == path.npos) return {std::string(path), ""};
  return {std::string(path.substr(slash + 1)), std::string(path.substr(0, slash))};
}

}  // namespace tarv::views
