// What a load of the settings could not use: recorded, and told to the user, instead of stopping the run.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv {

// The numbers are written into machine-readable output by their tags: keep the order.
enum class SettingsNoticeKind : std::uint8_t {
  malformedSettings,
  settingsTooLarge,
  durablePathUnsafe,
  privateStatePermissionsUnsupported,
  privateStatePermissionsTightened,
  invalidModelId,
  ignoredProjectUserOnlySetting,
  legacyWorkspacePreferences,
  manualBackupAvailable,
  retiredSkillMatchFuzzy,
  invalidContextLimits,
  invalidToolPlacement,
  olderToolPlacementWords,
  invalidShortcuts,
  invalidAdditionalDirectories,
  invalidSkillSymlinkAuthorities,
  invalidUltrafastModeOverride,
  invalidProviderOrderOverride,
  invalidProviderStrictOverride,
  invalidReviewModelOverride,
  invalidPermissionModeOverride,
  invalidMaxAgentStepsOverride,
  invalidAutoCompactPercentOverride,
  reservedProviderId,
  modProviderProblem,
  unsupportedProxy,
  refusedGatewayBaseUrl,
  unknownSetting,
};

enum class NoticeScope : std::uint8_t {
  user,     // settings.json and the environment
  project,  // .tarv.json
};

struct SettingsNotice {
  SettingsNoticeKind kind;
  NoticeScope scope = NoticeScope::user;
  std::optional<std::string> subject;  // the key, connection or variable concerned
  std::optional<std::string> path;     // the newest usable backup
  std::optional<std::string> message;  // words composed where the problem was met
  bool partly = false;                 // what else the file says may hold
};

namespace settings {

// "malformed_settings"
std::string_view noticeTag(SettingsNoticeKind kind);
// Whether a problem of this kind costs the whole file, but for what must not be lost.
bool ignoresWholeFile(SettingsNoticeKind kind);
// One sentence without its full stop: "~/.tarv/settings.json is ignored: it is too large to read".
std::string noticeText(const SettingsNotice& notice);

}  // namespace settings
}  // namespace tarv
