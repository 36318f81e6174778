/*
 * Turns words for permission modes and rule actions into enum values, and modes back into words.
 * An unknown word gives nothing, not a default, so the caller has to decide.
 */
#include "engine/config/values/permission_types.h"

#include "engine/base/text/text.h"

namespace tarv::values {

std::optional<PermissionMode> parseMode(std::string_view text) {
  if (text::equalsIgnoreCase(text, "ask")) return PermissionMode::ask;
  if (text::equalsIgnoreCase(text, "auto")) return PermissionMode::automatic;
  if (text::equalsIgnoreCase(text, "full-access") || text::equalsIgnoreCase(text, "full access") ||
      text::equalsIgnoreCase(text, "yolo")) {
    return PermissionMode::fullAccess;
  }
  return {};
}

// Gives the one spelling that parseMode reads back as the same mode: "yolo" comes out as
// "full-access".
std::string_view modeName(PermissionMode mode) {
  switch (mode) {
    case PermissionMode::ask:
      return "ask";
    case PermissionMode::automatic:
      return "auto";
    case PermissionMode::fullAccess:
      return "full-access";
  }
  // Reached only by a value outside the enum.
  return {};
}

std::optional<RuleAction> parseAction(std::string_view text) {
  if (text::equalsIgnoreCase(text, "allow")) return RuleAction::allow;
  if (text::equalsIgnoreCase(text, "ask")) return RuleAction::ask;
  if (text::equalsIgnoreCase(text, "deny")) return RuleAction::deny;
  return {};
}

}  // namespace tarv::values
