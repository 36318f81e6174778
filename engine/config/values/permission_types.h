// Permission mode and permission rules, as settings hold them and the permission engine reads them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv {

enum class PermissionMode : std::uint8_t { ask, automatic, fullAccess };
enum class RuleAction : std::uint8_t { allow, ask, deny };

struct PermissionRule {
  std::string permission;  // wildcard pattern over tool names
  std::string pattern;     // wildcard pattern over the call's subject
  RuleAction action = RuleAction::ask;

  bool operator==(const PermissionRule&) const = default;
};

namespace values {

// "ask", "auto" or "full-access" in any case; "full access" and "yolo" are read as full-access.
std::optional<PermissionMode> parseMode(std::string_view text);
std::string_view modeName(PermissionMode mode);

// "allow", "ask" or "deny" in any case.
std::optional<RuleAction> parseAction(std::string_view text);

}  // namespace values
}  // namespace tarv
