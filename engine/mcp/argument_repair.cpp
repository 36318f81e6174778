/*
 * Parses text arguments into the boolean, number, object or array that the tool's schema names for
 * them, and writes the arguments anew only if at least one was replaced. Whatever doesn't fit
 * stays as the model wrote it.
 */
#include "engine/mcp/argument_repair.h"

#include "engine/base/text/text.h"

namespace tarv::mcp_tools {
namespace {

constexpr std::size_t longestArguments = 1u << 20;
constexpr std::size_t depthOfValue = 64;

// 5.0 is whole, 5.5 is not.
bool isWhole(std::string_view number) {
  // With an exponent nothing counts as whole: "1e3" stays a text where an integer is asked for.
  if (number.find_first_of("eE") != number.npos) return false;
  const std::size_t point = number.find('.');
  return point == number.npos || number.find_first_not_of('0', point + 1) == number.npos;
}

std::optional<json::Value> valueOf(std::string_view type, std::string_view written) {
  if (!text::isOneOf(type, {"boolean", "number", "integer", "object", "array"})) return std::nullopt;
  // JSON allows space around a value, so the parser alone would take " 5".
  if (written.empty() || text::isSpace(written.front()) || text::isSpace(written.back())) return std::nullopt;
  auto value = json::parse(written, depthOfValue);
  if (!value) return std::nullopt;
  // Being JSON isn't enough: "{}" for an array or "null" for a number stays a text.
  const bool fits = type == "boolean"  ? value->boolean().has_value()
                    : type == "object" ? value->object() != nullptr
                    : type == "array"  ? value->array() != nullptr
                                       : value->number() && (type == "number" || isWhole(written));
  return fits ? std::optional(std::move(*value)) : std::nullopt;
}

}  // namespace

std::optional<std::string> repairStringArguments(const json::Value& schema, std::string_view arguments) {
  const json::Value* properties = schema.find("properties");
  if (!properties || arguments.size() > longestArguments) return std::nullopt;
  auto repaired = json::parseObject(arguments);
  if (!repaired) return std::nullopt;
  bool changed = false;
  // Only the outermost members are looked at, not texts deeper inside.
  for (json::Member& member : *repaired->object()) {
    const json::Value* property = member.value.string() ? properties->find(member.key) : nullptr;
    if (!property) continue;
    if (auto value = valueOf(json::textMember(*property, "type"), *member.value.string())) {
      member.value = std::move(*value);
      changed = true;
    }
  }
  return changed ? std::optional(json::toText(*repaired)) : std::nullopt;
}

}  // namespace tarv::mcp_tools
