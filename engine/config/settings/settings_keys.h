// The one table of the keys that settings.json, its workspace entries and .tarv.json may hold. Readers,
// writers, overlays, `config set`, listings, the schema and suggestions all go by it: a new setting is a
// member of PlainSettings, with its default, and a row of the table.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/config/values/tool_placement.h"

namespace tarv {

struct Settings;
struct SettingsKey;
struct Switch;

enum class SettingsValueKind : std::uint8_t {
  ignored,      // anything: the key is retired
  boolean,      // true or false
  wholeNumber,  // an integer within least and most
  text,         // a string, one of `words` when there are any
  effort,       // a string or null
  textList,     // strings, at most `most` of them
  textMap,      // an object of strings, each one of `words` when there are any
  switches,     // an object whose members are the sub-keys, each a boolean
  object,       // an object with a reader of its own, or with exactly `fields`
  workspaces,   // an object of workspace entries by absolute path
  shortcuts,    // an object of actions by key chord
  refused,      // a file that sets it is refused
};

enum class SettingsKeyStatus : std::uint8_t {
  user,     // settings.json and its workspace entries
  project,  // also .tarv.json
  retired,  // read and ignored
  schema,   // for editors only
};

// The member of Settings in which a key's value stands; see settings_readers.h.
struct SettingsMember {
  Result<> (*read)(Settings& settings, const SettingsKey& key, const json::Value& value) = nullptr;
  // Lets the later object's value, if any, replace the earlier one's.
  void (*overlay)(Settings& settings, Settings& later) = nullptr;
};

// One of the switches under a key.
struct SettingsSubKey {
  std::string_view name;
  std::string_view description;
  Switch Settings::*member = nullptr;
  Error wrongType = Error::InvalidSettingsFormat;
  bool settable = true;     // by `config set`
  bool globalOnly = false;  // never in a workspace entry
};

struct SettingsField {
  std::string_view name;
  std::string_view description;
  std::string_view pattern;  // regular expression
  std::size_t mostCharacters;
};

struct SettingsKey {
  std::string_view name;
  SettingsValueKind kind;
  std::string_view description;
  SettingsKeyStatus status = SettingsKeyStatus::user;
  SettingsMember member = {};
  Error wrongType = Error::InvalidSettingsFormat;
  Error wrongValue = Error::InvalidSettingsFormat;
  // `config set` takes it. What it accepts, where the kind doesn't tell; else what to do instead of setting
  // it.
  bool settable = false;
  std::string_view advice = {};
  bool shortName = false;      // text of 1 to 100 letters, digits, '-', '_' and '.'
  bool keyedMap = false;       // an object whose member names are free
  bool workspaceOnly = false;  // never at the top of settings.json
  bool globalOnly = false;     // never in a workspace entry
  bool perWorkspace = false;   // a workspace entry keeps its own value when the user's is set
  std::span<const SettingsSubKey> subKeys = {};
  std::string_view extraSubKey = {};      // accepted and listed, not described
  std::string_view toleratedSubKey = {};  // accepted when read, no more
  std::span<const std::string_view> words = {};
  std::optional<std::int64_t> least = {};
  std::optional<std::int64_t> most = {};
  std::string_view olderFormOf = {};           // the key path to which its value moves
  std::string_view olderNameOf = {};           // the key that has its sub-keys now
  std::span<const SettingsField> fields = {};  // all of them required

  bool hasSubKey(std::string_view name) const;
  const SettingsSubKey* findSubKey(std::string_view name) const;
};

// A key that the table doesn't know.
struct UnknownSetting {
  std::string key;
  std::string parent;                        // the known key above it; empty at the top level
  std::optional<std::string> workspace;      // the workspace entry that holds it
  std::vector<std::string_view> candidates;  // names to choose a suggestion from
};

namespace settings {

// Sorted by the bytes of the names.
std::span<const SettingsKey> keyTable();
// Null pointer when the table has no such key.
const SettingsKey* findKey(std::string_view name);
// All names but the retired ones.
const std::vector<std::string_view>& currentKeyNames();

// "sound.max" as "sound" and "max"; without a full stop all of it is the head.
struct KeyPath {
  std::string_view head;
  std::string_view rest;
};
KeyPath splitKeyPath(std::string_view path);

// Whether `config set` and `unset` may write this dotted path; what is wrong with it otherwise.
std::optional<UnknownSetting> checkKeyPath(std::string_view path);
// "notifications.max" as "sound.max"; other paths unchanged.
std::string matchKnownKey(std::string_view path);
// The tool of a path such as "tool_placement.shell", as its index in movableTools.
std::optional<std::size_t> parseToolPlacementKey(std::string_view path);

}  // namespace settings
}  // namespace tarv
