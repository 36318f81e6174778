/*
 * Turns Markdown into a tree of interface elements. render parses the text into blocks and a
 * Renderer walks them: block picks the drawing for a kind, and quotes, lists, items, callouts and
 * footnotes lead back into the same walk. Paragraphs, headings and table cells end in text, which
 * joins their spans into one string with runs of looks and byte ranges for links. A text still
 * arriving is settled first, and the block it ends in is marked so that no chip or media replaces
 * it too early.
 */
#include "src/views/markdown/markdown.h"

#include "engine/base/files/files.h"
#include "engine/base/text/url.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
#include "src/views/markdown/chips.h"
#include "src/views/markdown/document.h"

namespace tarv::markdown {

using namespace ui;

namespace {

using Kind = Block::Kind;

// Asks only for an absolute path and a regular file; neither the ending nor the content is looked
// at.
bool is_picture_here(const std::string& path) {
  if (!path.starts_with('/')) return false;
  const auto file = fs::statTarget(fs::here, path);
  return file && file->kind == fs::FileKind::regular;
}

struct TextLook {
  float size, line_height;
  int weight = 400;
};

// Keeps references to the look and its theme, so both must outlive it. Click handlers run later
// and therefore copy what they need.
class Renderer {
 public:
  explicit Renderer(const Look& look, const Block* unfinished = nullptr)
      : look_(look), theme_(look.theme), unfinished_(unfinished) {}

  Element blocks(const std::vector<Block>& blocks, float gap) const {
    Box out;
    out.gap(gap);
    for (const Block& each : blocks) out.child(block(each));
    return out;
  }

 private:
  Element block(const Block& block) const {
    switch (block.kind) {
      case Kind::paragraph:
        // Compared by address, not by content: the blocks must be drawn from the very vector in
        // which render searched for the last one.
        if (&block != unfinished_) {
          if (auto shown = named_media(block.spans)) return *shown;
          if (auto chip = chip_of(block.spans, look_)) return *chip;
        }
        return text(block.spans, body());
      case Kind::heading:
        return heading(block);
      case Kind::code:
        return code_block(block.language, block.text, theme_);
      case Kind::math:
        return Box().padding_y(6).align(Align::center).font_size(look_.size + 2).italic().child(block.text);
      case Kind::image:
        return image(block);
      case Kind::rule:
        return Box().height(1).margin(6, 0, 6, 0).fill(theme_.overlay_1);
      case Kind::quote:
        return blocks(block.children, 8)
            .padding({0, 0, 0, 14})
            .border_left(2, theme_.overlay_2)
            .color(theme_.text_4);
      case Kind::callout:
        return callout(block);
      case Kind::footnote:
        return footnote(block);
      case Kind::list:
        return blocks(block.children, 4);
      case Kind::item:
        return item(block);
      case Kind::table:
        return table(block);
      case Kind::row:
      case Kind::cell:
        break;  // drawn by their table
    }
    return Box();
  }

  TextLook body() const { return {look_.size, look_.size * 1.62F}; }

  Element heading(const Block& block) const {
    // With a size of 14 the levels come out at 21, 18 and, from the third on, 15.
    const float more = block.level == 1 ? 7 : block.level == 2 ? 4 : 1;
    const float size = look_.size + more;
    return Box().padding({6, 0, 0, 0}).child(text(block.spans, {size, size + 8, 600}));
  }

  Element text(const std::vector<Span>& spans, const TextLook& look) const {
    std::string all;
    std::vector<TextRun> runs;
    // Grows together with targets, so the index that a click reports picks the target of the same
    // link.
    std::vector<Range> ranges;
    std::vector<std::string> targets;
    for (const Span& span : spans) {
      // An empty target gets no range and so cannot be clicked.
      if (span.link && !span.link->empty()) {
        ranges.push_back({all.size(), all.size() + span.text.size()});
        targets.push_back(*span.link);
      }
      all += span.text;
      runs.push_back(run(span, look));
    }
    Box out;
    out.text_align(TextAlign::reading);
    out.font_size(look.size).line_height(look.line_height).font_weight(look.weight);
    if (ranges.empty()) return out.child(StyledText(std::move(all), std::move(runs)));
    // Hashed before the text is moved away. The same text gives the same id on every draw.
    const Id id("md", std::hash<std::string>()(all));
    return out.child(InteractiveText(id, std::move(all), std::move(runs), std::move(ranges),
                                     [targets, open = look_.open_link](std::size_t index, Window& window) {
                                       if (open) open(targets[index], window);
                                     }));
  }

  // The order decides what wins: code replaces the whole font, so bold and italic are lost in it,
  // and the colour of a link comes last, over that of code and muted text.
  TextRun run(const Span& span, const TextLook& look) const {
    TextRun out;
    out.length = span.text.size();
    Font font;
    font.family = look_.family;
    font.size = look.size;
    font.weight = static_cast<std::uint16_t>(span.bold ? 600 : look.weight);
    font.italic = span.italic;
    if (span.code) {
      font = {.family = Family::mono, .size = look.size - 1};
      out.color = theme_.text_2;
      out.background = theme_.surface_3;
    }
    out.font = font;
    if (span.muted) out.color = theme_.text_4;
    if (span.link) out.color = link_color(theme_);
    out.underline = span.link.has_value();
    out.strikethrough = span.strike;
    return out;
  }

  Element callout(const Block& block) const {
    // On a light theme the third component falls by 0.2, for violet from 0.65 to 0.45; on a dark
    // one it stays.
    const float darker = theme_.is_dark() ? 0 : 0.2F;
    const Color violet{0.75F, 0.6F, 0.65F - darker, 1}, amber{0.11F, 0.85F, 0.55F - darker, 1},
        green{0.4F, 0.5F, 0.5F - darker, 1};
    const std::string& kind = block.text;
    // block.text is the lower-case kind that the reader stored; "caution" is the one that falls
    // through to the end.
    const auto [label, color] = kind == "note"        ? std::pair("Note", link_color(theme_))
                                : kind == "tip"       ? std::pair("Tip", green)
                                : kind == "important" ? std::pair("Important", violet)
                                : kind == "warning"   ? std::pair("Warning", amber)
                                                      : std::pair("Caution", theme_.danger);
    Box out;
    out.gap(6).padding({2, 0, 2, 14}).border_left(2, color);
    out.child(Box().font_size(look_.size - 1).font_weight(500).color(color).child(i18n::tr(label)));
    for (const Block& each : block.children) out.child(this->block(each));
    return out;
  }

  Element footnote(const Block& block) const {
    Look small = look_;
    // Paragraphs and lists in the note take their size from this copy: 12 for a text of 14.
    small.size -= 2;
    Box out;
    return out.row()
        .gap(8)
        .font_size(small.size)
        .line_height(small.size * 1.62F)
        .color(theme_.text_4)
        .child(Box().fixed().min_width(18).color(theme_.text_5).child(block.text + "."))
        .child(Renderer(small).blocks(block.children, 4).fill_rest());
  }

  // The marker's column is at least 18 wide and has the line height of body text, so the marker
  // stands level with the first line of a paragraph beside it.
  Element item(const Block& block) const {
    Box out;
    return out.row()
        .gap(8)
        .child(Box()
                   .fixed()
                   .min_width(18)
                   .font_size(look_.size)
                   .line_height(look_.size * 1.62F)
                   .color(theme_.text_4)
                   .child(block.text))
        .child(blocks(block.children, 4).fill_rest());
  }

  Element table(const Block& table) const {
    std::size_t columns = 1;
    // The widest row sets the number of columns; shorter rows are filled with empty cells below so
    // that the columns line up.
    for (const Block& row : table.children) columns = std::max(columns, row.children.size());
    Box out;
    out.gap(1).corner_radius(12).clip();
    const float size = look_.size - 1;
    for (const Block& row : table.children) {
      Box line;
      // The reader sets level to 1 on the rows of a table's head.
      line.row().fill(row.level ? theme_.surface_3 : theme_.surface_1);
      for (std::size_t i = 0; i < columns; i++) {
        Box cell;
        cell.fill_rest().padding({7, 10, 7, 10});
        if (i < row.children.size() && !row.children[i].spans.empty())
          cell.child(text(row.children[i].spans, {size, size * 1.5F}));
        line.child(std::move(cell));
      }
      out.child(std::move(line));
    }
    return out;
  }

  // A line that holds nothing but the name of a file, or a link to it.
  std::optional<Element> named_media(const std::vector<Span>& line) const {
    if (!look_.media || line.size() != 1) return std::nullopt;
    // The target of a link counts before its words.
    return look_.media(line[0].link.value_or(std::string(trim_white_space(line[0].text))));
  }

  // Only pictures of this machine show: one from the web would tell its owner who reads.
  Element image(const Block& block) const {
    if (auto shown = look_.media ? look_.media(block.text) : std::nullopt) return *shown;
    // An empty result means that the text is taken as a plain path, in which "%20" stands for a
    // space.
    std::string path = words::file_url_to_path(block.text);
    if (path.empty()) path = url::percentDecode(block.text);
    // spans.front() relies on the reader, which gives each image block one span: the alternative
    // text or else the address.
    if (!is_picture_here(path)) return link_chip(block.text, block.spans.front().text, look_);
    return Box().row().child(Box(Id("img", std::hash<std::string>()(path)))
                                 .max_width(300)
                                 .max_height(220)
                                 .corner_radius(14)
                                 .clip()
                                 .cursor(Cursor::pointer)
                                 .on_click([path, open = look_.open_link](MouseEvent&, Window& window) {
                                   if (open) open("tarv-file:" + path, window);
                                 })
                                 .child(Image(path)));
  }

  const Look& look_;
  const Theme& theme_;
  const Block* unfinished_ = nullptr;  // a paragraph that may go on: no chip yet
};

}  // namespace

Element render(std::string_view text, const Look& look) {
  const LineBreaks breaks = look.keeps_lines ? LineBreaks::kept : LineBreaks::joined;
  if (!look.arriving) return Renderer(look).blocks(parse(text, breaks), 9);
  const std::vector<Block> document = parse(settle(text));
  // Follows the last child at each level down to the block the text ends in. Renderer keeps the
  // pointer, so document must stay alive and unchanged until the elements are built.
  const Block* last = document.empty() ? nullptr : &document.back();
  while (last && !last->children.empty()) last = &last->children.back();
  return Renderer(look, last).blocks(document, 9);
}

}  // namespace tarv::markdown
