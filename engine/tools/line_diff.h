// A change of a file as people are shown it.
#pragma once

#include <string_view>
#include <vector>

#include "engine/conversation/approval.h"
#include "engine/conversation/tool_result.h"

namespace tarv::lineDiff {

// The whole change. Its texts point into the two contents.
struct DiffRow {
  std::string_view text;
  std::uint32_t oldLine = 0;  // 0: none
  std::uint32_t newLine = 0;
  DiffLineKind kind = DiffLineKind::context;
};
struct ChangeRows {
  std::vector<DiffRow> rows;  // removed lines before added ones
  std::uint64_t additions = 0;
  std::uint64_t deletions = 0;
};
// A line feed that only one of the texts ends with is a row of its own.
ChangeRows compute(std::string_view before, std::string_view after);

// Six rows at most, for a prompt. Fills all but the path.
DiffPreview preview(const ChangeRows& change, bool fileExisted, bool becomesEmpty);

// The changed lines with five unchanged ones on each side; how many lie between is told by a row of their
// own, as is what `budget` bytes had no room for.
std::vector<DiffLine> fold(const ChangeRows& change, std::size_t budget);

}  // namespace tarv::lineDiff
