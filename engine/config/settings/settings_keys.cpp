/*
 * Looks up setting names and dotted paths in the key table. findKey is a binary search, so it
 * relies on the table's order. The path functions split at the first full stop, look up the head
 * with findKey and compare all that follows with the sub-keys. Older names pass checkKeyPath, and
 * matchKnownKey turns them into current ones.
 */
#include "engine/config/settings/settings_keys.h"

#include <algorithm>

namespace tarv {

bool SettingsKey::hasSubKey(std::string_view name) const {
  // Most keys can lack an extra sub-key, which leaves extraSubKey empty; an empty name would then
  // match it.
  return (!name.empty() && name == extraSubKey) || findSubKey(name);
}

const SettingsSubKey* SettingsKey::findSubKey(std::string_view name) const {
  const auto found = std::ranges::find(subKeys, name, &SettingsSubKey::name);
  return found == subKeys.end() ? nullptr : &*found;
}

namespace settings {

const SettingsKey* findKey(std::string_view name) {
  const std::span<const SettingsKey> keys = keyTable();
  const auto key = std::ranges::lower_bound(keys, name, {}, &SettingsKey::name);
  return key != keys.end() && key->name == name ? &*key : nullptr;
}

const std::vector<std::string_view>& currentKeyNames() {
  // Built at the first call and shared by later ones.
  static const std::vector<std::string_view> names = [] {
    std::vector<std::string_view> current;
    for (const SettingsKey& key : keyTable()) {
      if (key.status != SettingsKeyStatus::retired) current.push_back(key.name);
    }
    return current;
  }();
  return names;
}

KeyPath splitKeyPath(std::string_view path) {
  const std::size_t dot = path.find('.');
  if (dot == std::string_view::npos) return {path, {}};
  return {path.substr(0, dot), path.substr(dot + 1)};
}

std::optional<UnknownSetting> checkKeyPath(std::string_view path) {
  const std::size_t dot = path.find('.');
  // Without a full stop dot is npos, and the head is the whole path.
  const std::string_view head = path.substr(0, dot);
  const SettingsKey* key = findKey(head);
  if (!key || key->status == SettingsKeyStatus::retired) {
    return UnknownSetting{.key = std::string(head), .candidates = currentKeyNames()};
  }
  // Names in a keyed map are free, so the rest passes unchecked, further full stops included.
  if (dot == std::string_view::npos || key->keyedMap) return {};

  const std::string_view rest = path.substr(dot + 1);
  if (key->hasSubKey(rest)) return {};
  // The parent is given by its current name: "notifications.loud" is reported as "loud" under
  // "sound".
  UnknownSetting unknown{.key = std::string(rest),
                         .parent = std::string(key->olderNameOf.empty() ? head : key->olderNameOf)};
  for (const SettingsSubKey& subKey : key->subKeys) unknown.candidates.push_back(subKey.name);
  return unknown;
}

std::string matchKnownKey(std::string_view path) {
  const std::size_t dot = path.find('.');
  const SettingsKey* key = findKey(path.substr(0, dot));
  if (!key || key->olderNameOf.empty()) return std::string(path);
  if (dot == std::string_view::npos) return std::string(key->olderNameOf);
  // An unknown sub-key keeps the path as typed, so "notifications.loud" doesn't become
  // "sound.loud".
  if (!key->hasSubKey(path.substr(dot + 1))) return std::string(path);
  return std::string(key->olderNameOf).append(path.substr(dot));
}

std::optional<std::size_t> parseToolPlacementKey(std::string_view path) {
  constexpr std::string_view prefix = "tool_placement.";
  if (!path.starts_with(prefix)) return {};
  return toolPlacement::findTool(path.substr(prefix.size()));
}

}  // namespace settings
}  // namespace tarv
