// How the model writes notes: headings, and lines that begin with the number of a tool call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::compaction {

// Without list, heading and quote marks at the beginning, and without any "**".
std::string withoutMarks(std::string_view line);

// "T3–T9 (failed): ran the tests"
struct ToolNoteLine {
  std::uint64_t first = 0;
  std::uint64_t last = 0;  // 0: one call alone
  std::string_view text;
};
std::optional<ToolNoteLine> parseToolNote(std::string_view line);

// What follows the heading of the summary of earlier compactions on its line; nothing for any other line.
std::optional<std::string_view> afterEarlierHeading(std::string_view line);
// The same for the headings of the entries: rules, facts, decisions, status, open.
std::optional<std::string_view> afterSectionHeading(std::string_view line);

// "turn 12 (T3–T5)": the number; 0 for the turn in progress.
std::optional<std::uint64_t> parseTurnHeading(std::string_view line);

}  // namespace tarv::compaction
