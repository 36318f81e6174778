// The lines that an edit changed, as a diff shows them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv::diff {

struct DiffLine {
  char sign;  // '-' or '+'
  std::string line;
  bool operator==(const DiffLine&) const = default;
};

std::vector<DiffLine> edit_diff_lines(std::string_view old_text, std::string_view new_text);

// "-12,5" of a hunk's header as 12; 1 when there is no number.
std::uint32_t hunk_start(std::string_view range);

}  // namespace tarv::diff
