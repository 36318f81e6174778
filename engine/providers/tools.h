// The tools that a request offers to the model.
#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "engine/base/json/json.h"

namespace tarv {

// Neither schemas and arguments nor a provider's events may nest deeper.
inline constexpr std::size_t maxJsonDepth = 64;

struct ObjectSchema;

struct ToolDeclaration {
  std::string name;
  std::string description;
  // Of a built-in tool, or as an MCP server or a host gave it: then a JSON object.
  std::variant<const ObjectSchema*, std::shared_ptr<const json::Value>> schema;
  bool runByProvider = false;  // offered by name only; the provider declares and runs it
};

// The declarations that really go into one request, checked, with pairwise different names. Lent from it.
using ToolSelection = std::vector<const ToolDeclaration*>;

namespace providers {

// Adds a tool that came described as JSON, {"name":…,"description":…,"inputSchema":{…}}; one that was known
// by this name keeps its place. InvalidToolSchema, also when the JSON names another tool.
Result<> addDefinition(std::vector<ToolDeclaration>& tools, std::string_view name,
                       std::string_view definition);

}  // namespace providers

}  // namespace tarv
