/*
 * Turns the words of settings into permission modes and rule actions, and modes back into words.
 * An unknown word gives nothing, so the caller decides what that means.
 */
#include "engine/config/permission_types.h"

#include "engine/config/value_words.h"

namespace tarv::permissions {

using settings::sameWord;

std::optional<PermissionMode> parseMode(std::string_view text) {
  if (sameWord(text, "ask")) return PermissionMode::ask;
  if (sameWord(text, "auto")) return PermissionMode::automatic;
  // Three spellings lead to one mode, and modeName gives back only the first.
  if (sameWord(text, "full-access") || sameWord(text, "full access") || sameWord(text, "yolo")) {
    return PermissionMode::fullAccess;
  }
  return {};
}

std::string_view modeName(PermissionMode mode) {
  switch (mode) {
    case PermissionMode::ask:
      return "ask";
    case PermissionMode::automatic:
      return "auto";
    case PermissionMode::fullAccess:
      return "full-access";
  }
  // Reached only by a value that is none of the enumerators.
  return {};
}

std::optional<RuleAction> parseAction(std::string_view text) {
  if (sameWord(text, "allow")) return RuleAction::allow;
  if (sameWord(text, "ask")) return RuleAction::ask;
  if (sameWord(text, "deny")) return RuleAction::deny;
  return {};
}

}  // namespace tarv::permissions
