// What the model reads of the desktop's tools.
#pragma once

#include "engine/base/json/json.h"

namespace tarv::app_tools {

struct Property {
  std::string_view name;
  std::string_view type = "string";
  std::string_view values = {};  // the allowed ones, with a space between two
  std::string_view description = {};
  std::string_view schema = {};  // JSON members between type and description, where a type says too little
};

struct Definition {
  std::string_view name;
  std::string_view description;
  std::span<const Property> properties;
  std::string_view required = {};  // names of properties, with a space between two
  std::string_view command_action =
      {};  // the "action" that runs "command": the engine judges it like its own
};

std::span<const Definition> definitions();
// As `initialize` sends it: name, description, inputSchema.
json::Value to_json(const Definition& definition);

}  // namespace tarv::app_tools
