// What folios hold, read for showing: tables, slides, charts.
#pragma once

#include "native/std.h"

namespace tarv::folios {

std::string_view kind_label(std::string_view kind);  // "Slides"; "Doc" for what has no label of its own

struct Table {
  std::vector<std::string> columns;
  std::vector<std::vector<std::string>> rows;  // as long as they are
  bool operator==(const Table&) const = default;
};
// JSON objects, or lines with commas or tabs.
Table parse_table(std::string_view text);

// Parted by lines that are exactly "---"; never empty.
std::vector<std::string> split_slides(std::string_view text);

struct ChartPoint {
  std::string label;
  double value;
  bool operator==(const ChartPoint&) const = default;
};
// JSON, or lines such as "Q1,10".
std::vector<ChartPoint> parse_chart(std::string_view text);

// The ending of the file that it is exported to.
std::string_view export_extension(std::string_view kind);

}  // namespace tarv::folios
