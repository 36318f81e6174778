// The JSON files of the home folder that are the desktop's own, and a look at the engine's settings.
#pragma once

#include "engine/base/json/json.h"
#include "src/text/outcome.h"

namespace tarv::config {

// The path of a file in the home folder; empty when there is no home folder.
std::string home_path(std::string_view name);

// Nothing for a file that is missing, unreadable or no JSON.
std::optional<json::Value> read_json_file(const std::string& path);
// The object in settings.json; an empty one when there is none to read.
json::Value read_settings();

// Changes an object in a private file of the home folder, made when missing. Refuses a file that is there but
// can't be read: what it holds would be lost.
Outcome<> change_json_file(std::string_view name, const std::function<Outcome<>(json::Value&)>& change);
// Replaces the whole of one.
Outcome<> write_private_file(std::string_view name, const json::Value& value);

}  // namespace tarv::config
