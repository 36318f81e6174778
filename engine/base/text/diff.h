// The lines that differ between two texts.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace tarv::text {

enum class LineEditKind : std::uint8_t { equal, remove, insert };

// One step from the old lines to the new. Where a line stands on one side only, the other index is the
// position reached there.
struct LineEdit {
  std::size_t oldIndex;
  std::size_t newIndex;
  LineEditKind kind;
  bool operator==(const LineEdit&) const = default;
};

// Without their line feeds, nor a carriage return before one. No empty last line.
std::vector<std::string_view> splitLines(std::string_view text);

// The shortest way, unless it takes more than 2000 changes: then everything between the common beginning and
// end is removed and added.
std::vector<LineEdit> diffLines(const std::vector<std::string_view>& oldLines,
                                const std::vector<std::string_view>& newLines);

struct LineChanges {
  std::size_t added = 0;
  std::size_t removed = 0;
  bool operator==(const LineChanges&) const = default;
};
LineChanges countLineChanges(std::string_view oldText, std::string_view newText);

}  // namespace tarv::text
