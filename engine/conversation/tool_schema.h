// The texts and parameter schemas of the built-in tools: one constant table, written into every request.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>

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

// How a tool presents itself to the model.
struct ToolText {
  std::string_view name;
  std::string_view description;
  const ObjectSchema* parameters = nullptr;  // null: a host tool's, kept as JSON beside it
};

}  // namespace tarv
