// How the lines of a MarkdownStream look.
#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/terminal/markdown/markdown_stream.h"

namespace tarv::terminal {
namespace {

// `close` undoes `open` in reverse order.
struct HeadingLook {
  std::string_view open, close;
  bool underlined;
};
// Indexed by level - 1. "\x1b[22m" ends both bold and faint, so the fourth look needs it only
// once.
constexpr HeadingLook headingLooks[] = {{"\x1b[1m\x1b[4m", "\x1b[24m\x1b[22m", true},
                                        {"\x1b[1m", "\x1b[22m", false},
                                        {"\x1b[4m", "\x1b[24m", true},
                                        {"\x1b[1m\x1b[2m", "\x1b[22m", false},
                                        {"\x1b[2m\x1b[4m", "\x1b[24m\x1b[22m", true},
                                        {"\x1b[2m", "\x1b[22m", false}};

// A backslash at the end of a line is a line break.
std::string_view withoutBreak(std::string_view line) {
  return endsInBackslash(line) ? line.substr(0, line.size() - 1) : line;
}

// Whether "[x]" begins the text of an item, and whether it is ticked.
std::optional<bool> readTaskBox(std::string_view text) {
  // Only a blank or the end may follow the box, so that "[x](target)" remains a link.
  if (text.size() > 3 && text[3] != ' ') return {};
  if (text.starts_with("[ ]")) return false;
  if (text.starts_with("[x]") || text.starts_with("[X]")) return true;
  return {};
}

std::string repeated(std::string_view text, std::size_t times) {
  std::string out;
  for (; times > 0; --times) out += text;
  return out;
}

}  // namespace

// Writes one line that belongs to no open block. Rules are tested before list items because
// Markdown reads "* * *" as a rule. items_ must already be cut down to the items that contain this
// line, since itemShift() is taken from the last one.
void MarkdownStream::writeLine(std::string& out, std::string_view line) {
  const Indent indent = indentOf(line);
  if (isRule(line)) {
    writeStyled(out, writer_.style(ThemeSlot::rule), repeated("─", 60));
  } else if (const auto heading = parseHeading(withoutBreak(line))) {
    writeHeading(out, *heading);
  } else if (const auto quote = parseQuote(line)) {
    // Set before the call, as writeQuoted reads its indent and depth from quote_.
    quote_ = {quote->indent + itemShift(), quote->depth};
    writeQuoted(out, quote->text);
    // Only plain text may go on in a next line without its ">".
    if (!isPlainText(quote->text)) quote_.reset();
  } else {
    // Written as spaces, so a tab in the source takes the columns that indentOf counted for it.
    out.append(indent.columns + itemShift(), ' ');
    if (const auto item = parseListItem(line)) {
      // Numbers up to 999 end in the same column.
      const std::size_t padding =
          item->number.empty() ? 0 : 4 - std::min<std::size_t>(item->number.size(), 4);
      // "1." gets 2 spaces, "12." gets 1 and "999." none; a longer number just sticks out.
      writeItem(out, *item, padding);
      // itemShift() is still that of the enclosing item here, so shifts add up. Below "1. a" the
      // source indents by 3, and with the shift of 2 the text stands in column 5, right under the
      // "a".
      items_.push_back({item->textColumn, itemShift() + padding});
    } else {
      writer_.write(out, withoutBreak(line.substr(indent.bytes)));
    }
  }
  out += '\n';
}

void MarkdownStream::writeHeading(std::string& out, const Heading& heading) {
  // The level must be 1 to 6, or this reads outside the table.
  const HeadingLook& look = headingLooks[heading.level - 1];
  const Style& style = writer_.style(ThemeSlot::heading);
  out.append(look.open).append(style.open);
  writer_.write(out, heading.text, {.style = style.open, .underlined = look.underlined, .heading = true});
  out.append(style.close).append(look.close);
}

void MarkdownStream::writeItem(std::string& out, const ListItem& item, std::size_t padding) {
  const Style& marker = writer_.style(ThemeSlot::listMarker);
  std::string_view text = withoutBreak(item.text);
  const auto ticked = readTaskBox(text);
  if (!item.number.empty()) {
    out.append(padding, ' ');
    writeStyled(out, marker, item.number);
    out += ' ';
  } else if (!ticked) {
    // A ticked or open box takes the place of the bullet.
    writeStyled(out, marker, "• ");
  }
  if (ticked) {
    *ticked ? writer_.style(ThemeSlot::taskCompleted).write(out, "✓") : writeDim(out, "☐");
    // The blank after the box stays and separates the text from the mark.
    text.remove_prefix(3);
  }
  writer_.write(out, text);
}

// quote_ must hold a value. The line feed is left to the caller.
void MarkdownStream::writeQuoted(std::string& out, std::string_view text) {
  out.append(quote_->indent, ' ');
  writeStyled(out, writer_.style(ThemeSlot::quote), repeated("│ ", quote_->depth));
  if (const auto heading = parseHeading(withoutBreak(text))) return writeHeading(out, *heading);
  if (const auto item = parseListItem(text)) {
    out.append(indentOf(text).columns, ' ');
    // Without padding and without an entry in items_: an item within a quote doesn't shift the
    // lines after it.
    return writeItem(out, *item, 0);
  }
  writer_.write(out, withoutBreak(text));
}

// The line goes out as it is, without inline formatting, so marks within code stay visible.
void MarkdownStream::writeCode(std::string& out, std::string_view line) {
  writeStyled(out, writer_.style(ThemeSlot::rule), "│ ");
  out.append(line).append("\n");
}

// A paragraph of their own, each indented by its number.
void MarkdownStream::writeNotes(std::string& out) {
  const auto listed = writer_.notes().listed();
  if (listed.empty()) return;
  // Fills up to two line feeds, which makes one empty line above the notes. lineFeeds_ is never
  // above 2, so the subtraction can't wrap.
  out.append(2 - lineFeeds_, '\n');
  for (const Footnotes::Note& note : listed) {
    const std::string label =
        note.number ? fmt::format("[{}] ", note.number) : fmt::format("[{}] ", note.label);
    writeDim(out, label);
    for (std::size_t i = 0; i < note.lines.size(); ++i) {
      // Further lines stand under the first one's text: 4 spaces for "[1] ".
      if (i > 0) out.append(label.size(), ' ');
      writer_.write(out, note.lines[i]);
      out += '\n';
    }
  }
  lineFeeds_ = 1;
}

void MarkdownStream::countLineFeeds(std::string_view written) {
  if (written.empty()) return;
  // If there are only line feeds, npos + 1 gives 0 and the earlier count is added: "a\n" counts 1,
  // and a following "\n" makes it 2.
  const std::size_t text = written.find_last_not_of('\n') + 1;
  lineFeeds_ = std::min<std::size_t>(written.size() - text + (text == 0 ? lineFeeds_ : 0), 2);
}

}  // namespace tarv::terminal
