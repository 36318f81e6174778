// The TARV_ variables that stand above settings for one process. Each reader answers nothing when its
// variable is unset or blank, and its error when the value is not one that it takes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/config/settings/settings_notice.h"
#include "engine/config/values/permission_types.h"

namespace tarv::settings {

struct EnvOverride {
  std::string_view variable;
  Error error;
  SettingsNoticeKind notice;
  std::string_view accepts;  // "ask, auto, or full-access"
};
// The overrides below, in the order in which their problems are reported.
std::span<const EnvOverride> envOverrides();

Result<std::optional<std::vector<std::string>>> envProviderOrder();
Result<std::optional<bool>> envProviderStrict();
Result<std::optional<std::string>> envReviewModel();
Result<std::optional<bool>> envUltrafast();
Result<std::optional<PermissionMode>> envPermissionMode();
Result<std::optional<std::uint64_t>> envMaxAgentSteps();  // 0: no limit
Result<std::optional<std::uint8_t>> envAutoCompactPercent();

// TARV_SOUND, which takes any text.
enum class SoundOverride : std::uint8_t { off, on, max };
std::optional<SoundOverride> envSound();

// The variable without blanks around it; nothing when that leaves nothing.
std::optional<std::string_view> envText(std::string_view variable);

}  // namespace tarv::settings
