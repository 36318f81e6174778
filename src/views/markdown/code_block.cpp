/*
 * Draws a block of code under a header with its language and a copy button. The code is split into
 * coloured runs line by line, and the runs are kept in a cache because the block is built again
 * with each frame. Language, text and two theme colours decide whether a cached result still fits.
 */
#include "src/text/highlight.h"
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/markdown/markdown.h"

namespace tarv::markdown {

using namespace ui;

namespace {

using Runs = std::vector<TextRun>;

// `state` passes from line to line, so what one line leaves open can colour the next. Neighbouring
// tokens of the same colour become one run, which keeps the list short.
Runs highlight(const std::string& language, std::string_view code, const Theme& theme) {
  const syntax::Language kind = syntax::language_of(language);
  syntax::LineState state;
  Runs out;
  const auto add = [&](std::size_t length, syntax::TokenKind token) {
    const Color color = syntax::token_color(token, theme);
    if (!out.empty() && out.back().color == color) {
      out.back().length += length;
    } else {
      out.push_back({.length = length, .color = color});
    }
  };
  // Line breaks are counted as runs of one byte, or the colours after them would shift. "a\nb" is
  // read as bytes 0 to 1, the break, then 2 to 3; `at` becomes 4 and ends the loop.
  for (std::size_t at = 0; at <= code.size();) {
    const std::size_t end = std::min(code.size(), code.find('\n', at));
    for (const syntax::Token& token : syntax::highlight(code.substr(at, end - at), kind, state))
      add(token.length, token.kind);
    if (end < code.size()) add(1, syntax::TokenKind::plain);
    at = end + 1;
  }
  return out;
}

// The same blocks are drawn with every frame. Views run on one thread.
const Runs& highlighted(const std::string& language, const std::string& code, const Theme& theme) {
  struct Entry {
    std::string language, code;
    Color plain, keyword;
    Runs runs;
  };
  static std::unordered_map<std::size_t, Entry> cache;
  const Color plain = syntax::token_color(syntax::TokenKind::plain, theme);
  const Color keyword = syntax::token_color(syntax::TokenKind::keyword, theme);
  const std::hash<std::string> hash;
  // Clearing comes before the lookup, so the entry returned by this call survives it. The
  // reference holds until a later call clears the cache or refills the entry; callers should use
  // it at once.
  if (cache.size() >= 128) cache.clear();
  Entry& entry = cache[hash(code) * 31 + hash(language)];
  // The key is only a hash, so text and language are compared in full. The two colours stand for
  // the theme: if either changes, the runs are computed again.
  if (entry.code != code || entry.language != language || entry.plain != plain || entry.keyword != keyword)
    entry = {language, code, plain, keyword, highlight(language, code, theme)};
  return entry.runs;
}

}  // namespace

Element code_block(const std::string& language, const std::string& code, const Theme& theme) {
  // The id is derived from the code, so it stays the same across frames while the text does.
  const Id id("cp-code", std::hash<std::string>()(code));
  Box copy(id);
  copy.row()
      .align(Align::center)
      .gap(4)
      .height(22)
      .padding_x(6)
      .corner_radius(6)
      .cursor(Cursor::pointer)
      .font_size(11)
      .color(theme.text_5)
      .hover_style({.fill = theme.overlay_1, .color = theme.text})
      .on_click(copy_text_on_click(code))
      .child(icon("copy", 11, theme.text_5))
      .child(i18n::tr("Copy"));
  Box header;
  header.row()
      .align(Align::center)
      .justify(Justify::between)
      .height(30)
      .padding({0, 8, 0, 14})
      .font_size(11.5F)
      .color(theme.text_5)
      .child(language.empty() ? "text" : language)
      .child(std::move(copy));
  Box body;
  body.padding({0, 14, 13, 14})
      .font_family(Family::mono)
      .font_size(12.5F)
      .line_height(20)
      .color(theme.text_2);
  // Empty code gets no text element and never reaches the cache.
  if (!code.empty()) body.child(StyledText(code, highlighted(language, code, theme)));
  return Box().corner_radius(14).fill(theme.surface_1).clip().child(std::move(header)).child(std::move(body));
}

}  // namespace tarv::markdown
