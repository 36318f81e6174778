/*
 * Holds one table that says for each event its outside name, what a matcher is compared with and
 * which parts of an answer it takes. The enum value is the index into the table, so lookup by
 * event is direct, and parseEventName goes the other way by searching for the name.
 */
#include "engine/hooks/event.h"

#include <algorithm>
#include <iterator>

namespace tarv::hooks {
namespace {

using enum Matching;

// In the order of HookEvent.
constexpr EventTraits events[] = {
    {"SessionStart", subject, {.context = true}},
    {"SessionEnd", subject, {}},
    {"UserPromptSubmit", nothing, {.deny = true, .input = true, .context = true, .stop = true}},
    {"InstructionsLoaded", subject, {.deny = true}},
    {"PreModelRequest", nothing, {}},
    {"PostModelRequest", nothing, {}},
    {"PreToolUse",
     tool,
     {.allow = true, .ask = true, .deny = true, .input = true, .context = true, .stop = true}},
    {"PermissionRequest", tool, {.allow = true, .deny = true}},
    {"PermissionDenied", tool, {.retry = true}},
    {"PostToolUse", tool, {.context = true, .stop = true, .output = true}},
    {"PostToolUseFailure", tool, {.context = true, .stop = true}},
    {"PostToolBatch", nothing, {.context = true, .stop = true}},
    {"Stop", nothing, {.goOn = true}},
    {"StopFailure", nothing, {}},
    {"Interrupt", nothing, {}},
    {"SubagentStart", nothing, {.context = true}},
    {"SubagentStop", nothing, {.goOn = true}},
    {"PreCompact", subject, {.deny = true, .context = true}},
    {"PostCompact", subject, {}},
    {"Notification", subject, {}},
    {"ConfigChange", subject, {.deny = true}},
    {"PreModelSwitch", nothing, {.deny = true}},
    {"PostModelSwitch", nothing, {.context = true}},
};
// Catches a forgotten row, but not two rows in the wrong order. An event added at the end of the
// enum must be named here in place of postModelSwitch.
static_assert(std::size(events) == static_cast<std::size_t>(HookEvent::postModelSwitch) + 1);

}  // namespace

const EventTraits& traits(HookEvent event) {
  return events[static_cast<std::size_t>(event)];
}

// The name must match exactly: "PreToolUse" is found at 6 and becomes preToolUse, while
// "pretooluse" gives nothing.
std::optional<HookEvent> parseEventName(std::string_view name) {
  const auto found = std::ranges::find(events, name, &EventTraits::name);
  if (found == std::end(events)) return std::nullopt;
  return static_cast<HookEvent>(found - std::begin(events));
}

std::string_view surfaceName(HookSurface surface) {
  // In the order of HookSurface; `library` is the one whose word differs.
  constexpr std::string_view names[] = {"interactive", "ask", "acp", "libtarv", "subagent"};
  return names[static_cast<std::size_t>(surface)];
}

}  // namespace tarv::hooks
