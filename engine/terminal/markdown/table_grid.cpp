/*
 * Lays out a Markdown table with its columns aligned and a rule below the header. writeGrid sends
 * each line except the divider through readRow, which splits it at the pipes and lets the
 * InlineWriter style the cells. Only when all lines are read are the widths known, as the last row
 * can still widen a column; then header, rule and rows are written. isDivider and dividerFor let a
 * caller recognise the second line or make one up.
 */
#include "engine/terminal/markdown/table_grid.h"

#include "engine/base/text/text.h"
#include "engine/base/text/text_width.h"

namespace tarv::terminal {
namespace {

// left has to stay first: columns the divider does not cover, and those of the header, get the
// zero value.
enum class Align : std::uint8_t { left, right, center };

struct Cell {
  std::string text;
  std::size_t width = 0;
};
using Row = std::vector<Cell>;

std::vector<std::string_view> splitRow(std::string_view line) {
  line = text::trim(line, " \t");
  // The outer pipes are optional: "|a|b|" and "a | b" both give two cells. A last pipe behind a
  // backslash belongs to its cell.
  if (line.starts_with('|')) line.remove_prefix(1);
  if (line.ends_with('|') && !endsInBackslash(line.substr(0, line.size() - 1))) line.remove_suffix(1);
  std::vector<std::string_view> cells;
  std::size_t begin = 0;
  for (std::size_t at = line.find('|'); at != line.npos; at = line.find('|', at + 1)) {
    // The backslash stays in the cell, for the inline writer to resolve.
    if (endsInBackslash(line.substr(0, at))) continue;
    cells.push_back(text::trim(line.substr(begin, at - begin), " \t"));
    begin = at + 1;
  }
  cells.push_back(text::trim(line.substr(begin), " \t"));
  return cells;
}

std::vector<Align> alignments(std::string_view divider, std::size_t columns) {
  std::vector<Align> found;
  for (const std::string_view cell : splitRow(divider)) {
    const bool right = cell.ends_with(':');
    found.push_back(right && cell.starts_with(':') ? Align::center : right ? Align::right : Align::left);
  }
  // Columns beyond the divider are aligned left, and surplus cells of the divider are dropped.
  found.resize(columns);
  return found;
}

// The end of bold text within the cell must not end its own.
std::string inBold(std::string_view text) {
  constexpr std::string_view on = "\x1b[1m", off = "\x1b[22m";
  std::string out(on);
  // With <1> for on and <22> for off, "<1>x<22> y" becomes "<1><1>x<22><1> y<22>".
  for (std::size_t end = text.find(off); end != text.npos; end = text.find(off)) {
    out.append(text.substr(0, end + off.size())).append(on);
    text.remove_prefix(end + off.size());
  }
  return out.append(text).append(off);
}

Row readRow(std::string_view line, InlineWriter& writer) {
  Row row;
  for (const std::string_view source : splitRow(line)) {
    Cell& cell = row.emplace_back();
    writer.write(cell.text, source);
    // Measured after styling, because the signs of the markup are gone by then.
    cell.width = text::displayWidth(cell.text);
  }
  return row;
}

void writeRow(std::string& out, const Row& row, const std::vector<std::size_t>& widths,
              const std::vector<Align>& aligns, const Style& rule) {
  for (std::size_t i = 0; i < widths.size(); ++i) {
    if (i > 0) rule.write(out, " │ ");
    const Cell cell = i < row.size() ? row[i] : Cell();
    // Cannot wrap below zero, since widths holds the maximum over all rows. A short row is filled
    // up with empty cells.
    const std::size_t missing = widths[i] - cell.width;
    // With 3 blanks missing, a centred cell gets 1 before and 2 after it.
    const std::size_t before = aligns[i] == Align::right    ? missing
                               : aligns[i] == Align::center ? missing / 2
                                                            : 0;
    out.append(before, ' ').append(cell.text).append(missing - before, ' ');
  }
  // Blanks beyond the edge of the terminal would be empty lines.
  out.resize(out.find_last_not_of(' ') + 1);
  out += '\n';
}

void writeRule(std::string& out, const std::vector<std::size_t>& widths, const Style& rule) {
  std::string line;
  for (std::size_t i = 0; i < widths.size(); ++i) {
    // Three columns wide, like the " │ " between cells, so the crossings meet the bars.
    if (i > 0) line += "─┼─";
    for (std::size_t column = 0; column < widths[i]; ++column) line += "─";
  }
  rule.write(out, line);
  out += '\n';
}

}  // namespace

bool isDivider(std::string_view line) {
  // "---" alone is no divider: without a pipe it could be a rule.
  return line.find_first_not_of(" \t:-|") == line.npos && line.contains('|') && line.contains('-');
}

std::string dividerFor(std::string_view header) {
  std::string divider = "|";
  for (std::size_t i = splitRow(header).size(); i > 0; --i) divider += "---|";
  return divider;
}

// Needs at least two lines, as the header and the divider are read by index.
void writeGrid(std::string& out, const std::vector<std::string>& lines, InlineWriter& writer) {
  std::vector<Row> rows;
  std::vector<std::size_t> widths;
  for (std::size_t line = 0; line < lines.size(); ++line) {
    if (line == 1) continue;  // the divider
    const Row& row = rows.emplace_back(readRow(lines[line], writer));
    widths.resize(std::max(widths.size(), row.size()));
    for (std::size_t i = 0; i < row.size(); ++i) widths[i] = std::max(widths[i], row[i].width);
  }
  // Done after measuring; the added sequences take no columns.
  for (Cell& cell : rows[0]) cell.text = inBold(cell.text);
  const Style& rule = writer.style(ThemeSlot::rule);
  writeRow(out, rows[0], widths, std::vector<Align>(widths.size()), rule);
  writeRule(out, widths, rule);
  const auto aligns = alignments(lines[1], widths.size());
  for (const Row& row : std::span(rows).subspan(1)) writeRow(out, row, widths, aligns, rule);
}

}  // namespace tarv::terminal
