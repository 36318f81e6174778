// Named modes of a session that offer only some of its tools, such as one for planning.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tarv {

struct SessionMode {
  std::string name;
  bool restricted = false;  // only the policy's tools may run
  std::string message;      // of a refusal; may be empty
};

struct ModePolicy {
  std::vector<SessionMode> modes;
  std::span<const std::string_view> tools;  // that a restricted mode still allows

  // Those that only read and plan.
  static std::span<const std::string_view> readingTools();

  // Why the call may not run, as the model reads it. A mode that nobody has described restricts nothing.
  std::optional<std::string> blockedToolResult(std::string_view mode, std::string_view toolName) const;
};

}  // namespace tarv
