/*
 * Builds aligned columns of plain or styled text. table makes the cells fit to be shown, puts the
 * titles above them as a dim row, measures each column and lets writeRow pad the cells. The cells
 * are sanitized before they are measured because an escaped control character takes more columns
 * than the raw one.
 */
#include "engine/terminal/table.h"

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text_width.h"

namespace tarv::terminal {
namespace {

void writeRow(std::string& out, const std::vector<Column>& columns, const std::vector<std::size_t>& widths,
              const Row& row, bool colors) {
  std::size_t owed = 0;  // blanks, written only when something follows
  for (std::size_t i = 0; i < row.size(); ++i) {
    const std::size_t padding = widths[i] - text::displayWidth(row[i].text);
    // In a first column of 9 a text of 4 owes 5 blanks; the gap adds 2, and a "5" aligned right in
    // a column of 2 adds 1, so 8 blanks precede it.
    owed += (i ? 2 : 0) + (columns[i].alignRight ? padding : 0);
    if (!row[i].text.empty()) {
      out.append(owed, ' ').append(styled(row[i].text, row[i].style, colors));
      owed = 0;
    }
    if (!columns[i].alignRight) owed += padding;
  }
  out += '\n';
}

}  // namespace

std::string styled(std::string_view text, Style style, bool colors) {
  // Indexed by Style, so the order must be that of its enumerators.
  constexpr std::string_view codes[] = {"", "\x1b[1m", "\x1b[2m", "\x1b[32m", "\x1b[33m"};
  if (!colors || style == Style::plain) return std::string(text);
  return std::string(codes[static_cast<std::size_t>(style)]).append(text).append("\x1b[0m");
}

// A row may have fewer cells than there are columns, but not more, as the widths are indexed by
// cell.
std::string table(const std::vector<Column>& columns, std::vector<Row> rows, bool colors) {
  for (Row& row : rows) {
    for (Cell& cell : row) cell.text = text::sanitized(cell.text);
  }
  Row titles;
  for (const Column& column : columns) titles.emplace_back(std::string(column.title), Style::dim);
  rows.insert(rows.begin(), std::move(titles));

  std::vector<std::size_t> widths(columns.size());
  for (const Row& row : rows) {
    for (std::size_t i = 0; i < row.size(); ++i)
      widths[i] = std::max(widths[i], text::displayWidth(row[i].text));
  }
  std::string out;
  for (const Row& row : rows) writeRow(out, columns, widths, row, colors);
  return out;
}

std::string hintLine(std::string_view label, std::string_view command) {
  constexpr std::size_t labelWidth = 18;
  std::string line(label);
  // Pads a short label and cuts a longer one to 18 bytes.
  line.resize(labelWidth, ' ');
  return line.append(command) + "\n";
}

}  // namespace tarv::terminal
