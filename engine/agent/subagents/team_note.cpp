/*
 * Writes the list of subagents that an agent reads as its turn begins: one entry each with name,
 * state, last outcome and purpose, then advice on keeping and closing them. doingText and
 * outcomeText supply the words, and an empty team gives no note at all.
 */
#include "engine/agent/subagents/team_note.h"

#include <fmt/format.h>

#include "engine/agent/subagents/reports.h"

namespace tarv::subagents {

std::string_view doingText(SubagentState::Doing doing) {
  // In the order of Doing's values, which serve as the index.
  constexpr std::string_view texts[] = {"waiting for an approval", "working", "interrupted", "idle",
                                        "refuses messages until tarv restarts"};
  return texts[static_cast<std::size_t>(doing)];
}

std::optional<std::string> teamNote(const std::vector<SubagentState>& team) {
  constexpr std::size_t mostListed = 50;
  if (team.empty()) return std::nullopt;
  std::string note = "Runtime context: your subagents. Each keeps its own conversation until you close it.";
  for (std::size_t at = 0; at < std::min(team.size(), mostListed); ++at) {
    const SubagentState& one = team[at];
    // The list is a snapshot, and a wait for approval can end while the turn runs, so the text
    // says when it held.
    const bool waits = one.doing == SubagentState::Doing::awaitsApproval;
    note +=
        fmt::format("\n- {}: {}{}", one.name, doingText(one.doing), waits ? " when this turn started" : "");
    if (one.lastOutcome) note += fmt::format(", last work {}", outcomeText(*one.lastOutcome));
    note += '.';
    if (!one.purpose.empty()) note += " For: " + one.purpose;
  }
  // With 53 subagents, 50 are listed and a further line says "and 3 more".
  if (team.size() > mostListed)
    note += fmt::format("\n- and {} more; status lists every one.", team.size() - mostListed);
  return note +
         "\nManage them with judgment, as a lead manages a team: give related work to an idle one that "
         "already has the context, keep one while related work is likely to follow, and close one whose work "
         "is done when nothing ahead needs its context. When you cannot tell which ones the user still "
         "needs, "
         "ask the user at a natural point, such as when your list grows or the task ends, with your "
         "suggestion for each. Do not close one only to shorten this list.";
}

}  // namespace tarv::subagents
