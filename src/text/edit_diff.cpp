/*
 * Splits two texts into lines, lets the engine's line diff compare them and keeps only the removed
 * and inserted lines, copied out of the texts; also reads the first number of a hunk's range.
 */
#include "src/text/edit_diff.h"

#include <charconv>

#include "engine/base/text/diff.h"
#include "engine/base/text/text.h"

namespace tarv::diff {
namespace {

std::vector<std::string_view> split_lines(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    std::string_view line = text::next(text, '\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    lines.push_back(line);
  }
  return lines;
}

}  // namespace

std::vector<DiffLine> edit_diff_lines(std::string_view old_text, std::string_view new_text) {
  const auto old_lines = split_lines(old_text), new_lines = split_lines(new_text);
  std::vector<DiffLine> changes;
  for (const text::LineEdit& edit : text::diffLines(old_lines, new_lines)) {
    if (edit.kind == text::LineEditKind::remove)
      changes.push_back({'-', std::string(old_lines[edit.oldIndex])});
    if (edit.kind == text::LineEditKind::insert)
      changes.push_back({'+', std::string(new_lines[edit.newIndex])});
  }
  return changes;
}

std::uint32_t hunk_start(std::string_view range) {
  // A range that is empty or all signs gives npos, and substr beyond the size would throw, hence
  // the min.
  range = range.substr(std::min(range.find_first_not_of("-+"), range.size()));
  range = range.substr(0, range.find(','));
  std::uint32_t number = 1;
  const auto [end, error] = std::from_chars(range.data(), range.data() + range.size(), number);
  // Trailing letters or an overflow also give 1: "12x" isn't read as 12.
  return error == std::errc() && end == range.data() + range.size() ? number : 1;
}

}  // namespace tarv::diff
