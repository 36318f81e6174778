// What a hook is told of its event: one JSON document on its standard input.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/hooks/event.h"

namespace tarv::hooks {

struct Field {
  std::string name;
  std::string json;
};
Field textField(std::string name, std::string_view text);
Field jsonField(std::string name, std::string json);

struct EventInput {
  HookEvent event{};
  std::string subject;  // which matchers are held against
  // What other agents call the tool, where that is no fixed name; matchers may use it, too.
  std::string otherName = {};
  std::vector<Field> fields = {};  // of this event alone

  std::string sessionId = {};
  std::string agent = {};  // the name of a subagent
  std::optional<std::uint64_t> turnId = {};
  std::string folder = {};
  std::string permissionMode = {};
  HookSurface surface{};
};

// With `outsideNames` tools and their arguments are called what other agents call them.
std::string writeInput(const EventInput& input, bool outsideNames);

// The outside names of a tool of ours, separated by blanks, the usual one first; may be empty.
std::string_view outsideToolNames(std::string_view tool);
// Arguments with outside names as our tool takes them.
std::string ownArguments(std::string_view tool, std::string_view arguments);

}  // namespace tarv::hooks
