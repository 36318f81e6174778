// Aligned columns for the terminal, and lines that name a command to go on with.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv::terminal {

struct Column {
  std::string_view title;
  bool alignRight = false;
};

enum class Style : std::uint8_t { plain, bold, dim, green, yellow };
std::string styled(std::string_view text, Style style, bool colors);

struct Cell {
  Cell(std::string shown = {}, Style look = Style::plain) : text(std::move(shown)), style(look) {}

  std::string text;
  Style style;
};
using Row = std::vector<Cell>;

// One line for each row, below the titles; a row without cells is an empty line. The cells are texts from
// outside: they are made fit to be shown.
std::string table(const std::vector<Column>& columns, std::vector<Row> rows, bool colors = false);

// "Running now       tarv sessions --live"
std::string hintLine(std::string_view label, std::string_view command);

}  // namespace tarv::terminal
