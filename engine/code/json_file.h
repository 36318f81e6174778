// JSON files as people write them: comments and trailing commas are read over.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv::code_tools {

struct JsonFile {
  json::Value value;  // no object names a member twice: the last value stands in the first one's place
  bool comments = false;
};

// Or what is wrong: "unexpected character at line 3, column 7".
std::expected<JsonFile, std::string> readJson(std::string_view text);

}  // namespace tarv::code_tools
