// The moments of the agent's life that hooks can be attached to.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tarv {

enum class HookEvent : std::uint8_t {
  sessionStart,
  sessionEnd,
  userPromptSubmit,
  instructionsLoaded,
  preModelRequest,
  postModelRequest,
  preToolUse,
  permissionRequest,
  permissionDenied,
  postToolUse,
  postToolUseFailure,
  postToolBatch,
  stop,
  stopFailure,
  interrupt,
  subagentStart,
  subagentStop,
  preCompact,
  postCompact,
  notification,
  configChange,
  preModelSwitch,
  postModelSwitch,
};

// The kind of run that an event comes from.
enum class HookSurface : std::uint8_t { interactive, ask, acp, library, subagent };

namespace hooks {

// What a hook's matcher is held against.
enum class Matching : std::uint8_t { nothing, subject, tool };

// What an event takes of a hook's answer; a message for the user it always takes.
struct Accepts {
  bool allow = false, ask = false, deny = false;
  bool input = false, context = false, goOn = false, stop = false, output = false, retry = false;
};

struct EventTraits {
  std::string_view name;
  Matching matching = Matching::nothing;
  Accepts accepts;

  bool canBlock() const { return accepts.deny; }
};

const EventTraits& traits(HookEvent event);
inline std::string_view eventName(HookEvent event) {
  return traits(event).name;
}
std::optional<HookEvent> parseEventName(std::string_view name);

std::string_view surfaceName(HookSurface surface);

}  // namespace hooks
}  // namespace tarv
