// The JSON arguments of a tool call, as models write them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv::conversation {

// One JSON text in which no object names a member twice: what such a call means is anybody's guess.
// Errors: SyntaxError, DuplicateField, TooDeep.
Result<json::Value> parseUniqueJson(std::string_view text, std::size_t depth = json::maxDepth);

// The object that really holds the arguments: many models put it, or its text, into a "request" member.
// Nothing when that member holds anything else.
std::optional<json::Value> unwrapRequestArgs(json::Value arguments);
// The same of a call's text; nothing when it can't be read.
std::optional<json::Value> readArguments(std::string_view text);

// The result of a call whose arguments, as they came, can't be read; nothing when they are an object.
std::optional<std::string> argumentError(std::string_view toolName, std::string_view arguments);

}  // namespace tarv::conversation
