// Settings as `tarv config` lists them: every key with its value and where it comes from, and the keys that
// tarv does not know.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/config/settings/settings_keys.h"

namespace tarv {

struct SettingsEntry {
  enum class Source : std::uint8_t { project, global, workspace, environment };
  std::string path;  // "sound.max"
  json::Value value;
  Source source;
  std::string_view variable;  // for the environment
};

struct SettingsListing {
  struct Unknown {
    UnknownSetting setting;
    std::string file;
  };
  std::vector<SettingsEntry> entries;  // of several with one path, the last holds
  std::vector<Unknown> unknown;
};

struct UnreadableSettings {
  Error error;
  std::string file;
};

namespace settings {

// One document, its keys in their order; older names as the current ones.
std::vector<SettingsEntry> listEntries(const json::Value& document, SettingsEntry::Source source);

// The keys of settings.json, workspaces' entries included, or of a project's file, that the table doesn't
// hold.
std::vector<UnknownSetting> findUnknown(const json::Value& document, bool project);
// The known key that was probably meant; empty when none is near.
std::string suggestionFor(const UnknownSetting& unknown);
// "unknown setting sound.loud in ~/.tarv/settings.json (did you mean ...?)"; the file may be empty.
std::string unknownText(const UnknownSetting& unknown, std::string_view file);

enum class ListScope : std::uint8_t { all, global, workspace };
// Reads the files afresh; a missing one has no entries. `workspace` is its real path.
std::expected<SettingsListing, UnreadableSettings> collectListing(std::string_view workspace,
                                                                  ListScope scope);
// "~/.tarv/settings.json isn't valid JSON"
std::string unreadableText(const UnreadableSettings& unreadable);

}  // namespace settings
}  // namespace tarv
