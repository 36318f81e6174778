// A settings text with a mistake in it: where that is, and what still counts.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/config/settings/settings_object.h"

namespace tarv::settings {

// For a text that is no JSON object: "the JSON has a mistake at line 3, column 5".
std::string describeSyntaxMistake(std::string_view text);

// For an object that parseObject refused with `error`: the first key at fault and what it accepts.
std::optional<std::string> describeMistake(const json::Value& object, SettingsSource source, Error error);

// The settings that count whatever is wrong beside them: the chosen provider, its model and credential, and
// every rule that holds the agent back.
struct KeptSettings {
  Settings settings;
  Error connectionsError = Error::None;  // of the first connection that could not be read
  bool permissionsInDoubt = false;       // the mode or a rule could not be read
};
KeptSettings keepWhatCounts(const json::Value& object, SettingsSource source);

}  // namespace tarv::settings
