// What the command line tells after it changed a setting, or could not.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv {

struct SettingChange {
  std::string_view key;
  std::optional<json::Value> value;  // nothing: the key was removed
  bool changed = false;              // false: all was so already
};

namespace settings {

// "theme set to dark in ~/.tarv/settings.json."
std::string describeChange(const SettingChange& change);
std::string changeAsJson(const SettingChange& change);

// A value for people: texts without quotes, and fit to be shown.
std::string valueText(const json::Value& value);

// "failed to save ~/.tarv/settings.json: another tarv is saving settings; try again"
std::string describeSaveFailure(Error error);

}  // namespace settings
}  // namespace tarv
