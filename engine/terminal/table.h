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

// One line for each row, below the titles. The cells are texts from outside: they are made fit to be shown.
std::string table(const std::vector<Column>& columns, const std::vector<std::vector<std::string>>& rows);

// "Running now       tarv sessions --live"
std::string hintLine(std::string_view label, std::string_view command);

}  // namespace tarv::terminal
