// What an agent reads of its subagents' work. The first line says that no user wrote it.
#pragma once

#include <string>
#include <string_view>

#include "engine/agent/subagents/host.h"
#include "engine/sessions/children.h"

namespace tarv::subagents {

// "completed", "cancelled".
std::string_view outcomeText(sessions::ChildOutcome outcome);

// With which a wait returns at once.
inline constexpr std::string_view answerFirst =
    "You have not answered the user's message yet, so wait returned at once.";

// "45s", "2m5s", "1h0m5s".
std::string durationText(std::uint64_t seconds);

struct EndedWork {
  std::string agent;
  std::string childId;
  std::string workId;
  SubagentTurn turn;
  std::optional<sessions::CloseCause> cause;
  std::uint64_t dropped = 0;  // messages that the subagent has not read
  bool staysIdle = false;     // it has nothing to do now, and can be given more
};
// What is longer than `cap` bytes ends with a note.
std::string reportText(const EndedWork& work, std::size_t cap);

// The subagent waits for a word on this action.
std::string approvalNote(const PendingApprovals::Entry& request, std::string_view childId);
// What a subagent tells its parent of a command that still runs and has long said nothing; nothing where
// there is no need.
std::optional<std::string> quietNote(const ToolEvent& shellCall);
// What it says besides.
std::string messageText(std::string_view agent, std::string_view childId, std::string_view message);

}  // namespace tarv::subagents
