/*
 * Words the notices recorded while settings are loaded, and gives each kind its machine-readable
 * tag. noticeText decides in stages: a kind tied to an environment variable gets a sentence about
 * that variable, kinds after modProviderProblem bring their whole message, and the rest start with
 * the file's label, say whether it is ignored, and end with reason or the notice's own message.
 * The position of a kind in the enum matters twice here, as the index into tags and in the
 * comparison with modProviderProblem.
 */
#include "engine/config/settings/settings_notice.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/home.h"
#include "engine/base/text/display_text.h"
#include "engine/config/settings/env.h"
#include "engine/config/settings/settings_file.h"
#include "engine/config/values/context_limits.h"
#include "engine/config/values/tool_placement.h"

namespace tarv::settings {
namespace {

using Kind = SettingsNoticeKind;

// Indexed by the enum's number, so a new kind needs its tag at the same place. The size is taken
// from the list, and the compiler would accept a missing or swapped entry.
constexpr std::string_view tags[] = {"malformed_settings",
                                     "settings_too_large",
                                     "durable_path_unsafe",
                                     "private_state_permissions_unsupported",
                                     "private_state_permissions_tightened",
                                     "invalid_model_id",
                                     "ignored_project_user_only_setting",
                                     "legacy_workspace_preferences",
                                     "manual_backup_available",
                                     "retired_skill_match_fuzzy",
                                     "invalid_context_limits",
                                     "invalid_tool_placement",
                                     "older_tool_placement_words",
                                     "invalid_shortcuts",
                                     "invalid_additional_directories",
                                     "invalid_skill_symlink_authorities",
                                     "invalid_ultrafast_mode_override",
                                     "invalid_provider_order_override",
                                     "invalid_provider_strict_override",
                                     "invalid_review_model_override",
                                     "invalid_permission_mode_override",
                                     "invalid_max_agent_steps_override",
                                     "invalid_auto_compact_percent_override",
                                     "reserved_provider_id",
                                     "mod_provider_problem",
                                     "unsupported_proxy",
                                     "refused_gateway_base_url",
                                     "unknown_setting"};

std::string limitNames() {
  std::string names;
  // The index doubles as the ContextLimitKind, which holds while the kinds count up from 0 in the
  // table's order.
  for (std::size_t i = 0; i < ContextLimitTable().size(); ++i) {
    names.append(i > 0 ? ", " : "").append(contextLimits::name(static_cast<ContextLimitKind>(i)));
  }
  return names;
}

// What is wrong, after the file's name.
std::string reason(const SettingsNotice& notice) {
  // Sanitized once here, so each sentence below can put the subject into text meant for display.
  const std::string subject = text::sanitized(notice.subject.value_or(""));
  switch (notice.kind) {
    case Kind::malformedSettings:
      return "tarv can't read it as settings";
    case Kind::settingsTooLarge:
      return "it is too large to read";
    case Kind::durablePathUnsafe:
      return "it is not a regular file";
    case Kind::privateStatePermissionsUnsupported:
      return "tarv can't keep it private to you on this file system";
    case Kind::privateStatePermissionsTightened:
      return fmt::format("other users could write to {}, so tarv took that access away", home::homeWord());
    case Kind::invalidModelId:
      return "its model is not a model id tarv can use";
    case Kind::ignoredProjectUserOnlySetting:
      return fmt::format("{} is ignored, since only {} can set it", subject, fileLabel());
    case Kind::legacyWorkspacePreferences:
      return "some preferences stand under workspaces, each for one folder; set them again to have them "
             "everywhere";
    case Kind::manualBackupAvailable:
      return "a backup you can restore is at " + text::sanitized(notice.path.value_or(""));
    case Kind::retiredSkillMatchFuzzy:
      return "it sets skill_match_fuzzy, which tarv no longer reads; remove it, since tarv now loads a skill "
             "only when it is asked for by name";
    case Kind::invalidContextLimits:
      return fmt::format("each context_limits key must be one of {}, with a whole number of bytes or \"off\"",
                         limitNames());
    case Kind::invalidToolPlacement:
      return fmt::format(
          "each tool_placement key must be a built-in tool that can move ({}), with the value \"always\" or "
          "\"on_demand\"",
          fmt::join(movableTools, ", "));
    case Kind::olderToolPlacementWords:
      return fmt::format("tool_placement uses older words: {}. They work the same, and keep working",
                         subject);
    case Kind::invalidShortcuts:
      // A subject such as "shortcuts.ctrl+c: that key is reserved for tarv" is put before the
      // advice with a semicolon. A bare "shortcuts" names no binding and would only repeat the
      // sentence, so it is dropped.
      return fmt::format(
          "the shortcuts map is ignored, and other settings still load; {}bind each key to a command or a "
          "model preset (see tarv config schema), at most 32 shortcuts",
          subject.empty() || subject == "shortcuts" ? "" : subject + "; ");
    case Kind::invalidAdditionalDirectories:
      return "additional_directories is ignored: it must be a list of at most 16 different absolute folder "
             "paths for this workspace";
    case Kind::invalidSkillSymlinkAuthorities:
      return "skill_symlink_authorities must be a list of at most 32 absolute folder paths with no .. parts";
    default:
      return subject;
  }
}

}  // namespace

std::string_view noticeTag(SettingsNoticeKind kind) {
  return tags[static_cast<std::size_t>(kind)];
}

// Kinds whose loss is confined to one key, such as invalidShortcuts and
// invalidAdditionalDirectories, fall to the default; their reasons say themselves what is ignored.
bool ignoresWholeFile(SettingsNoticeKind kind) {
  switch (kind) {
    case Kind::malformedSettings:
    case Kind::settingsTooLarge:
    case Kind::durablePathUnsafe:
    case Kind::privateStatePermissionsUnsupported:
    case Kind::invalidModelId:
    case Kind::retiredSkillMatchFuzzy:
    case Kind::invalidContextLimits:
    case Kind::invalidToolPlacement:
    case Kind::invalidSkillSymlinkAuthorities:
      return true;
    default:
      return false;
  }
}

std::string noticeText(const SettingsNotice& notice) {
  // Variables come first, because the override kinds have no sentence of their own in reason and
  // concern no file. The search stops at the first entry with this kind, so a kind can stand for
  // only one variable.
  const auto override = std::ranges::find(envOverrides(), notice.kind, &EnvOverride::notice);
  if (override != envOverrides().end()) {
    return fmt::format("{} has a value tarv can't use; it accepts {}", override->variable, override->accepts);
  }
  // About a variable, not about a file.
  if (notice.kind > Kind::modProviderProblem) return notice.message.value_or("");
  std::string text = notice.scope == NoticeScope::project ? ".tarv.json" : fileLabel();
  // An ignoredProjectUserOnlySetting notice on theme begins ".tarv.json: theme is ignored", with
  // nothing between the file name and the colon, as that kind costs one key and not the file.
  if (ignoresWholeFile(notice.kind)) text += notice.partly ? " is ignored in part" : " is ignored";
  text += ": ";
  // A partly used file with a message needs no general reason, for the message takes its place.
  // Without a message the text falls back to reason.
  const bool saysItAll = notice.kind == Kind::modProviderProblem || (notice.partly && notice.message);
  if (saysItAll) return text + notice.message.value_or("");
  text += reason(notice);
  if (notice.message && notice.kind != Kind::olderToolPlacementWords) text += "; " + *notice.message;
  return text;
}

}  // namespace tarv::settings
