// JSON schemas in one line, as people read types: {id: string, tags?: string[]}
#pragma once

#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv::schema_text {

std::string describe(const json::Value& schema);

// "name?: type  description", a line for each argument that the schema of a tool's arguments has.
std::string describeArguments(const json::Value& schema);

}  // namespace tarv::schema_text
