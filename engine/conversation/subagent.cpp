/*
 * Maps the word for a report cadence to its enum value and checks subagent names.
 */
#include "engine/conversation/subagent.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::conversation {

std::optional<ReportCadence> parseReportCadence(std::string_view word) {
  const auto* found = std::ranges::find(reportCadenceNames, word);
  if (found == std::end(reportCadenceNames)) return std::nullopt;
  // The index in the table becomes the enum value, so both must keep one order: "every_turn" at 1
  // is everyTurn.
  return static_cast<ReportCadence>(found - reportCadenceNames);
}

bool isAgentName(std::string_view name) {
  auto plain = [](char c) { return text::isLower(c) || text::isDigit(c); };
  return !name.empty() && name.size() <= 64 && plain(name[0]) &&
         std::ranges::all_of(name, [&](char c) { return plain(c) || c == '_' || c == '-'; });
}

}  // namespace tarv::conversation
