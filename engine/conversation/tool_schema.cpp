/*
 * Turns the constant descriptions of tool arguments into JSON Schema, written straight into a
 * JsonWriter. writeJsonSchema and writeMember call each other: an object writes its members, and a
 * member that is an object, or an array of objects, writes its own schema in turn, so a schema
 * must not lead back to itself. Optional fields that are empty or unset leave no key behind.
 */
#include "engine/conversation/tool_schema.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

// In the order of SchemaType's enumerators, since typeName uses the enumerator's number as the
// index.
constexpr std::array<std::string_view, 5> typeNames = {"string", "integer", "boolean", "object", "array"};

std::string_view typeName(SchemaType type) {
  return typeNames.at(static_cast<std::size_t>(type));
}

void writeWords(json::JsonWriter& out, std::string_view key, std::string_view words) {
  if (words.empty()) return;
  out.key(key).beginArray();
  while (!words.empty()) out.value(text::next(words, ' '));
  out.endArray();
}

void writeDescription(json::JsonWriter& out, std::string_view description) {
  if (!description.empty()) out.member("description", toolSchema::clippedText(description));
}

void writeMember(json::JsonWriter& out, const SchemaMember& member) {
  // Leaves early, because the nested call opens and closes its own braces and writes the
  // description itself. An object without a schema falls through to the plain form below.
  if (member.type == SchemaType::object && member.object)
    return toolSchema::writeJsonSchema(out, member.object, member.description);
  out.beginObject().member("type", typeName(member.type));
  writeWords(out, "enum", member.values);
  out.member("minLength", member.minLength);
  writeDescription(out, member.description);
  out.member("minItems", member.minItems).member("maxItems", member.maxItems);
  if (member.type == SchemaType::array) {
    out.key("items");
    if (member.object)
      toolSchema::writeJsonSchema(out, member.object);
    else
      out.beginObject().member("type", typeName(member.items)).endObject();
  }
  out.endObject();
}

}  // namespace

void toolSchema::writeJsonSchema(json::JsonWriter& out, const ObjectSchema* schema,
                                 std::string_view description) {
  constexpr ObjectSchema empty;
  if (!schema) schema = &empty;
  out.beginObject().member("type", "object").key("properties").beginObject();
  for (const SchemaMember& member : schema->members) {
    out.key(member.name);
    writeMember(out, member);
  }
  out.endObject();
  if (schema->closed) out.member("additionalProperties", false);
  out.member("minProperties", schema->minProperties).member("maxProperties", schema->maxProperties);
  writeWords(out, "required", schema->required);
  writeDescription(out, description);
  out.endObject();
}

void toolSchema::writeFunctionSchema(json::JsonWriter& out, const ToolText& tool) {
  out.beginObject()
      .member("type", "function")
      .member("name", tool.name)
      .member("description", tool.description);
  out.key("inputSchema");
  writeJsonSchema(out, tool.parameters);
  out.endObject();
}

std::string toolSchema::clippedText(std::string_view text) {
  constexpr std::size_t limit = 1024;
  constexpr std::string_view mark = "... [truncated]";
  if (text.size() <= limit) return std::string(text);
  // Leaves 1024 - 15 = 1009 bytes for the text, and less where a character would be split: 1026
  // bytes of two-byte letters keep 1008 and end at 1023 with the mark.
  std::string clipped(utf8::prefix(text, limit - mark.size()));
  return clipped += mark;
}

bool conversation::isProviderSafeName(std::string_view name) {
  return text::isName(name, 64);
}

}  // namespace tarv
