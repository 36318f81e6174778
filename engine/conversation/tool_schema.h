// What a tool tells the model about its arguments.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv {

enum class SchemaType : std::uint8_t { string, integer, boolean, object, array };

struct ObjectSchema;

struct SchemaMember {
  std::string_view name;
  SchemaType type = SchemaType::string;
  std::string_view description;  // may be empty
  std::string_view values;       // allowed texts, separated by blanks; empty: any
  // Of an object, or of an array's items when they are objects; null: a plain value.
  const ObjectSchema* object = nullptr;
  SchemaType items = SchemaType::string;  // of an array of plain values
  std::optional<std::uint32_t> minLength = {};
  std::optional<std::uint32_t> minItems = {};
  std::optional<std::uint32_t> maxItems = {};
};

struct ObjectSchema {
  std::span<const SchemaMember> members;
  std::string_view required;  // names, separated by blanks
  bool closed = false;        // no other members allowed
  std::optional<std::uint32_t> minProperties = {};
  std::optional<std::uint32_t> maxProperties = {};
};

// How a tool presents itself to the model. The texts of all built-in tools stand in tool_texts.h.
struct ToolText {
  std::string_view name;
  std::string_view description;
  const ObjectSchema* parameters = nullptr;  // null: a host tool's, kept as JSON beside it
};

namespace toolSchema {

// As a JSON Schema object; null is the schema of an object without members.
void writeJsonSchema(json::JsonWriter& out, const ObjectSchema* schema, std::string_view description = {});

// {"type":"function","name":…,"description":…,"inputSchema":…}
void writeFunctionSchema(json::JsonWriter& out, const ToolText& tool);

// Descriptions go out in 1024 bytes at most; a cut one ends with "... [truncated]".
std::string clippedText(std::string_view text);

}  // namespace toolSchema

namespace conversation {
// 1 to 64 letters, digits, '_' or '-': fit for every provider as the name of a tool or the id of a call.
bool isProviderSafeName(std::string_view name);
}  // namespace conversation

}  // namespace tarv
