/*
 * Builds the text of a document in memory and touches no file. The kind picks the way: a list of
 * values becomes bars in an SVG, slides become one HTML page that carries its own style and
 * script, a 3D kind without content gets a cube, and other kinds pass their content on. Titles,
 * labels and slide text are escaped on their way into SVG or HTML, whereas content that is passed
 * on whole stays as it came.
 */
#include "src/tools/document_writer.h"

#include <fmt/format.h>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "native/std.h"
#include "src/ui/unicode.h"

namespace tarv::app_tools {
namespace {

using ui::trim_white_space;

// A missing member or one that isn't an array counts as empty. The result refers into `input` or
// to the static array, so it needs no copy but must not outlive `input`.
const json::Array& items_of(const json::Value& input, std::string_view key) {
  static const json::Array none;
  const json::Value* list = input.find(key);
  return list && list->array() ? *list->array() : none;
}

// Eight corners and six faces of four. OBJ counts corners from 1, and each face lists its own
// counter-clockwise as seen from outside, which makes it face outwards.
std::string cube(std::string_view title) {
  return fmt::format(
      "# {}\no Mesh\nv -1 -1 1\nv 1 -1 1\nv 1 1 1\nv -1 1 1\nv -1 -1 -1\nv 1 -1 -1\nv 1 1 -1\nv -1 1 -1\n"
      "f 1 2 3 4\nf 5 8 7 6\nf 1 5 6 2\nf 2 6 7 3\nf 3 7 8 4\nf 5 1 4 8\n",
      title);
}

// Puts `text` in as it is, so the caller must escape it.
std::string centred_text(int x, int y, std::string_view fill, std::string_view text) {
  return fmt::format(R"(<text x="{}" y="{}" text-anchor="middle" fill="{}" font-size="12">{}</text>)", x, y,
                     fill, text);
}

std::string chart(std::string_view title, const json::Array& items) {
  struct Bar {
    std::string label;
    double value;
  };
  std::vector<Bar> bars;
  // Starting at 1 avoids a division by zero when all values are 0. Smaller values are measured
  // against 1 as well: a lone 0.5 fills half the height.
  double largest = 1;
  for (const json::Value& item : items) {
    const json::Value* number = item.find("value");
    // A missing value or one that isn't a number counts as 0, and so does a negative one, since a
    // bar can't have a negative height.
    const double value = std::max(number ? number->real().value_or(0) : 0, 0.0);
    largest = std::max(largest, value);
    bars.push_back({std::string(json::textMember(item, "label")), value});
  }
  // Up to six bars are 90 wide, ten are 54, and from 22 on they stay at 24. The inner max keeps an
  // empty list from dividing by zero.
  const int width = std::clamp(540 / std::max(static_cast<int>(bars.size()), 1), 24, 90);
  std::string svg = fmt::format(
      R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 340" width="640" height="340">)"
      R"(<rect width="100%" height="100%" fill="#111216" rx="12"/><text x="32" y="36" fill="#f4f4f5" )"
      R"(font-family="system-ui" font-size="18" font-weight="600">{}</text>)",
      xml::escaped(title));
  int x = 60;
  for (const Bar& bar : bars) {
    // In SVG y grows downwards, so bars hang from `top` to the base line at 260. With values 50
    // and 100 the heights are 100 and 200 and the tops 160 and 60.
    const int height = static_cast<int>(bar.value / largest * 200), top = 260 - height,
              centre = x + width / 2;
    svg += fmt::format(R"(<rect x="{}" y="{}" width="{}" height="{}" rx="6" fill="#3b82f6"/>)", x, top, width,
                       height);
    svg += centred_text(centre, top - 6, "#e4e4e7", fmt::format("{:.1f}", bar.value));
    svg += centred_text(centre, 284, "#a1a1aa", xml::escaped(bar.label));
    x += width + 16;
  }
  return svg + "</svg>";
}

std::string slide(std::string_view title, std::string_view body) {
  return fmt::format(R"(<section class="slide"><h1>{}</h1>{}</section>)", xml::escaped(title), body);
}

std::vector<std::string> slides_of(const json::Array& items) {
  std::vector<std::string> slides;
  for (const json::Value& item : items) {
    std::string body = xml::escaped(json::textMember(item, "body"));
    // Done after the escaping, which would otherwise spoil the tags. The step of 5 is the length
    // of "<br/>" and moves past what was just put in.
    for (std::size_t at = 0; (at = body.find('\n', at)) != body.npos; at += 5) body.replace(at, 1, "<br/>");
    slides.push_back(slide(json::textMember(item, "title"), "<p>" + body + "</p>"));
  }
  return slides;
}

// Slides stand between lines of three hyphens; the first line of each is its title.
std::vector<std::string> slides_of(std::string_view content) {
  std::vector<std::string> slides;
  constexpr std::string_view separator = "\n---";
  while (!content.empty()) {
    // Without another separator `find` gives npos, and the minimum makes the rest the last piece.
    // "# One\nx\n---\nTwo" gives "# One\nx" and then "\nTwo".
    const std::size_t end = std::min(content.find(separator), content.size());
    std::string_view piece = trim_white_space(content.substr(0, end));
    // Capped, because removing more than there is would be undefined. The content gets shorter in
    // each round, so the loop ends.
    content.remove_prefix(std::min(end + separator.size(), content.size()));
    if (piece.empty()) continue;
    // Takes the first line off `piece`; what remains becomes the paragraphs.
    std::string_view title = text::next(piece, '\n');
    // "# One" becomes "One". A line of hashes alone gives npos, which substr would throw on
    // without the minimum.
    title = trim_white_space(title.substr(std::min(title.find_first_not_of('#'), title.size())));
    std::string body;
    while (!piece.empty()) body += "<p>" + xml::escaped(trim_white_space(text::next(piece, '\n'))) + "</p>";
    slides.push_back(slide(title, body));
  }
  return slides;
}

constexpr std::string_view style =
    "body{margin:0;font-family:system-ui,-apple-system,sans-serif;background:#0e0f12;color:#f4f4f5;display:"
    "grid;"
    "place-items:center;min-height:100vh}"
    ".slide{display:none;max-width:860px;width:90vw;padding:48px;border-radius:16px;background:#17191f;"
    "border:1px solid "
    "#2a2d36}"
    ".slide.active{display:block}h1{font-size:2.2rem;margin:0 0 1rem}"
    "p{font-size:1.15rem;line-height:1.65;color:#d4d4d8}"
    ".hud{position:fixed;bottom:20px;right:24px;font-size:13px;color:#a1a1aa}";

// The length is added before the remainder because JavaScript's % keeps the minus sign: of three
// slides, going back from the first gives (-1 + 3) % 3 = 2, the last. It needs at least one slide,
// which `deck` sees to.
constexpr std::string_view script = R"(
const slides = [...document.querySelectorAll('.slide')];
let current = 0;
function show(n) {
  current = (n + slides.length) % slides.length;
  slides.forEach((slide, i) => slide.classList.toggle('active', i === current));
  document.getElementById('hud').textContent = `${current + 1} / ${slides.length} (←/→)`;
}
addEventListener('keydown', e => {
  if (e.key === 'ArrowRight' || e.key === ' ') show(current + 1);
  if (e.key === 'ArrowLeft') show(current - 1);
});
show(0);
)";

// The list of slides wins over the content, and if neither gives any, the title makes a single
// one. The script comes last in the page, since it looks up the slides and the counter as soon as
// it runs.
std::string deck(std::string_view title, std::string_view content, const json::Array& items) {
  std::vector<std::string> slides = slides_of(items);
  if (slides.empty()) slides = slides_of(content);
  if (slides.empty()) slides.push_back(slide(title, ""));
  std::string page = fmt::format(
      R"(<!doctype html><html lang="en"><head><meta charset="utf-8"><title>{}</title><style>{}</style></head><body>)",
      xml::escaped(title), style);
  for (const std::string& section : slides) page += section + "\n";
  return page + R"(<div class="hud" id="hud"></div><script>)" + std::string(script) +
         "</script></body></html>";
}

}  // namespace

std::string document_text(std::string_view kind, std::string_view title, std::string_view content,
                          const json::Value& input) {
  // Serves only to judge the content; what is returned keeps its outer white space. The kind must
  // be in lower case. For a chart, content that doesn't begin with "<svg" is ignored and the bars
  // are drawn from `data`.
  const std::string_view begun = trim_white_space(content);
  if (kind == "3d" || kind == "obj") return begun.empty() ? cube(title) : std::string(content);
  if (kind == "svg" || kind == "chart")
    return begun.starts_with("<svg") ? std::string(content) : chart(title, items_of(input, "data"));
  if (kind == "slides" || kind == "presentation") return deck(title, content, items_of(input, "slides"));
  return std::string(content);
}

}  // namespace tarv::app_tools
