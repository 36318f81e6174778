// How subagents are named, and how often they report.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tarv {

enum class ReportCadence : std::uint8_t { final, everyTurn, never };

namespace conversation {

inline constexpr std::string_view reportCadenceNames[] = {"final", "every_turn", "never"};
std::optional<ReportCadence> parseReportCadence(std::string_view word);

// 1 to 64 lower-case letters, digits, '_' and '-', not beginning with one of the last two.
bool isAgentName(std::string_view name);

}  // namespace conversation
}  // namespace tarv
