/*
 * Walks a tool's schema alongside the arguments of a call and gathers the marked properties as
 * header names and values. parameterHeaders parses both texts and starts collect at the top;
 * collect calls itself for nested properties and fills one shared list. A single bad mark makes it
 * return false, and then what was gathered before it is dropped as well.
 */
#include "engine/mcp/tools/parameter_headers.h"

#include <algorithm>
#include <optional>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"

namespace tarv::mcp_tools {
namespace {

constexpr std::string_view mark = "x-mcp-header";
constexpr std::size_t mostHeaders = 32;
// Counted from 1 at the top, so "properties" on a ninth level refuse the lot.
constexpr int deepest = 8;

using Headers = std::vector<std::pair<std::string, std::string>>;

// The characters that HTTP allows in a header name.
bool isToken(std::string_view name) {
  const auto fits = [](char c) {
    return text::isLetterOrDigit(c) || std::string_view("!#$%&'*+-.^_`|~").contains(c);
  };
  return !name.empty() && std::ranges::all_of(name, fits);
}

std::optional<std::string> valueOf(const json::Value* argument) {
  // A missing argument, null, a list or an object gives no header. Strings go without quotes, the
  // rest as JSON, such as true or 42.
  if (!argument || argument->isNull() || argument->array() || argument->object()) return std::nullopt;
  return argument->string() ? *argument->string() : json::toText(*argument);
}

// False when a mark makes no sense.
bool collect(const json::Value& schema, const json::Value* arguments, int depth, Headers& headers) {
  const json::Value* properties = schema.find("properties");
  if (!properties || !properties->object()) return true;
  if (depth > deepest) return false;
  for (const json::Member& property : *properties->object()) {
    // Stays null below a missing argument; the walk goes on, so marks are checked there too.
    const json::Value* argument = arguments ? arguments->find(property.key) : nullptr;
    if (const json::Value* name = property.value.find(mark)) {
      const bool plain =
          text::isOneOf(json::textMember(property.value, "type"), {"string", "integer", "boolean"});
      if (!name->string() || !isToken(*name->string()) || !plain || headers.size() == mostHeaders)
        return false;
      const auto same = [&](const auto& header) {
        // HTTP header names ignore case, so "Region" and "region" would be one header sent twice.
        return text::equalsIgnoreCase(header.first, *name->string());
      };
      if (std::ranges::any_of(headers, same)) return false;
      if (auto value = valueOf(argument)) headers.emplace_back(*name->string(), std::move(*value));
    }
    if (!collect(property.value, argument, depth + 1, headers)) return false;
  }
  return true;
}

}  // namespace

std::vector<std::pair<std::string, std::string>> parameterHeaders(std::string_view schema,
                                                                  std::string_view arguments) {
  if (!schema.contains(mark)) return {};
  const auto wanted = json::parse(schema), given = json::parse(arguments);
  Headers headers;
  if (!wanted || !given || !collect(*wanted, &*given, 1, headers)) return {};
  return headers;
}

}  // namespace tarv::mcp_tools
