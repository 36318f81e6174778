// The JSON Schema by which editors complete and check settings files, made from the table of keys.
#pragma once

#include "engine/base/json/json.h"

namespace tarv::settings {

enum class SchemaOf : std::uint8_t { settingsFile, projectFile };
json::Value schema(SchemaOf file);

}  // namespace tarv::settings
