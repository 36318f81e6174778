#include "engine/terminal/table.h"

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text_width.h"

namespace tarv::terminal {
namespace {

using Row = std::vector<std::string>;

void writeRow(std::string& out, const std::vector<Column>& columns, const std::vector<std::size_t>& widths,
              const Row& row) {
  std::size_t owed = 0;  // blanks, written only when something follows
  for (std::size_t i = 0; i < row.size(); ++i) {
    const std::size_t padding = widths[i] - text::displayWidth(row[i]);
    owed += (i ? 2 : 0) + (columns[i].alignRight ? padding : 0);
    if (!row[i].empty()) {
      out.append(owed, ' ').append(row[i]);
      owed = 0;
    }
    if (!columns[i].alignRight) owed += padding;
  }
  out += '\n';
}

}  // namespace

std::string table(const std::vector<Column>& columns, const std::vector<Row>& rows) {
  std::vector<Row> lines(1);
  for (const Column& column : columns) lines[0].emplace_back(column.title);
  for (const Row& row : rows) {
    Row& line = lines.emplace_back();
    for (const std::string& cell : row) line.push_back(text::sanitized(cell));
  }
  std::vector<std::size_t> widths(columns.size());
  for (const Row& line : lines) {
    for (std::size_t i = 0; i < line.size(); ++i)
      widths[i] = std::max(widths[i], text::displayWidth(line[i]));
  }
  std::string out;
  for (const Row& line : lines) writeRow(out, columns, widths, line);
  return out;
}

std::string hintLine(std::string_view label, std::string_view command) {
  constexpr std::size_t labelWidth = 18;
  std::string line(label);
  line.resize(labelWidth, ' ');
  return line.append(command) + "\n";
}

}  // namespace tarv::terminal
