// How the values of settings get into the record. A plain setting has `in<&Settings::member>` in its row;
// those below need more than their kind tells.
#pragma once

#include <concepts>

#include "engine/config/settings/settings_keys.h"
#include "engine/config/settings/settings_object.h"

namespace tarv::settings {

Result<> readSwitch(Switch& member, Error wrongType, const json::Value& value);
Result<std::uint64_t> readNumber(const SettingsKey& key, const json::Value& value);
Result<> readText(std::optional<std::string>& member, const SettingsKey& key, const json::Value& value);

template <auto member>
Result<> readPlain(Settings& settings, const SettingsKey& key, const json::Value& value) {
  auto& target = settings.*member;
  if constexpr (std::same_as<decltype(target), Switch&>) {
    return readSwitch(target, key.wrongType, value);
  } else if constexpr (requires { target.value() / 2; }) {
    using Number = std::remove_reference_t<decltype(*target)>;
    target = static_cast<Number>(TRY(readNumber(key, value)));
    return {};
  } else {
    return readText(target, key, value);
  }
}

template <auto member>
void layOver(Settings& settings, Settings& later) {
  if constexpr (std::same_as<decltype(settings.*member), Switch&>) {
    if ((later.*member).chosen) (settings.*member).chosen = (later.*member).chosen;
  } else {
    if (later.*member) settings.*member = std::move(later.*member);
  }
}

template <auto member>
inline constexpr SettingsMember in{readPlain<member>, layOver<member>};

template <auto member>
constexpr SettingsMember readBy(decltype(SettingsMember::read) read) {
  return {read, layOver<member>};
}

using Reader = Result<>(Settings& settings, const SettingsKey& key, const json::Value& value);
Reader readContextLimits, readCredentialSource, readEffort, readFirstCallToolChoice, readModels,
    readOlderModel, readPermission, readPermissionMode, readProvider, readProviderOrder, readProviders,
    readReviewModel, readSkillFolders, readTheme, readToolPlacement, readUpdateChannel;
// Of a key that no file may hold any more.
Reader refuseRetired;

// Models, limits and placements are replaced one by one.
void overlayModels(Settings& settings, Settings& later);
void overlayContextLimits(Settings& settings, Settings& later);
void overlayToolPlacement(Settings& settings, Settings& later);

}  // namespace tarv::settings
