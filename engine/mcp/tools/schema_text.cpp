/*
 * Turns a JSON schema into short type text by walking it recursively. The describe with a depth
 * picks the keyword that decides the type and hands arrays and objects to arrayOf and objectOf,
 * which call it again one level deeper. Limits on members, rows and depth keep the text short, and
 * what can't be told or goes too deep becomes "any", "any[]" or "object". describeArguments starts
 * each argument at depth 0 again and sets the results in two columns. Nothing is kept between
 * calls.
 */
#include "engine/mcp/tools/schema_text.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"

namespace tarv::schema_text {
namespace {

constexpr std::size_t mostMembers = 12;
constexpr std::size_t mostRows = 64;
constexpr std::size_t widestSignature = 40;
constexpr std::size_t longestNested = 512;
// Depths 0, 1 and 2 are written out; an array or object met at depth 3 is shortened to "any[]" or
// "object".
constexpr int deepest = 2;

std::string describe(const json::Value& schema, int depth);

std::string constant(const json::Value& value) {
  const std::string text = text::collapseToOneLine(json::toText(value).substr(0, 80), 40);
  return text.empty() ? "any" : text;
}

// Other names, the empty one included, are written as JSON strings, so that a colon or blank in
// them can't be taken for part of the type.
std::string memberName(std::string_view name) {
  const auto plain = [](char c) { return text::isLetterOrDigit(c) || c == '$' || c == '-' || c == '_'; };
  if (!name.empty() && std::ranges::all_of(name, plain)) return std::string(name);
  std::string quoted;
  json::writeString(quoted, text::collapseToOneLine(name, 128));
  return quoted;
}

bool isRequired(const json::Value& schema, std::string_view name) {
  const json::Value* required = schema.find("required");
  return required && required->array() &&
         std::ranges::any_of(*required->array(),
                             [&](const json::Value& one) { return one.string() && *one.string() == name; });
}

template <class Write>
std::string joined(const json::Array& values, std::string_view separator, std::string_view rest,
                   Write write) {
  std::string out;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (i > 0) out += separator;
    // The separator is already written here, so 13 values give twelve of them and then " | …",
    // while exactly 12 end without a mark.
    if (i == mostMembers) return out.append(rest);
    out += write(values[i]);
  }
  return out;
}

// An empty list counts as absent, so that describe goes on to the next keyword instead of
// returning an empty text.
const json::Array* listOf(const json::Value& schema, std::string_view name) {
  const json::Value* value = schema.find(name);
  return value && value->array() && !value->array()->empty() ? value->array() : nullptr;
}

std::string arrayOf(const json::Value& schema, int depth) {
  const json::Value* items = schema.find("items");
  if (!items || depth > deepest) return "any[]";
  const std::string one = describe(*items, depth + 1);
  // Nested levels multiply their members, so a long element type is dropped whole rather than cut
  // in the middle of a bracket.
  if (one.size() > longestNested) return "any[]";
  // Without the parentheses "string | null[]" would read as a string or an array of nulls. An
  // object with a choice inside gets them too, which changes nothing in the meaning.
  return one.contains(" | ") ? fmt::format("({})[]", one) : one + "[]";
}

std::string objectOf(const json::Value& schema, int depth) {
  const json::Value* properties = schema.find("properties");
  if (!properties || !properties->object() || properties->object()->empty() || depth > deepest)
    return "object";
  std::string out = "{";
  std::size_t count = 0;
  for (const json::Member& member : *properties->object()) {
    if (count > 0) out += ", ";
    // Counts before it compares: the 13th member writes "…" after the comma and ends the loop.
    if (count++ == mostMembers) {
      out += "…";
      break;
    }
    out += fmt::format("{}{}: {}", memberName(member.key), isRequired(schema, member.key) ? "" : "?",
                       describe(member.value, depth + 1));
  }
  return out + "}";
}

std::string typed(const json::Value& schema, std::string_view type, int depth) {
  if (type == "array") return arrayOf(schema, depth);
  if (type == "object") return objectOf(schema, depth);
  return std::string(text::isOneOf(type, {"string", "number", "integer", "boolean", "null"}) ? type : "any");
}

// The order matters: an exact value says more than a list, and a list more than a type, so "const"
// hides "enum", which hides "anyOf", "oneOf" and then "type".
std::string describe(const json::Value& schema, int depth) {
  if (!schema.object()) return "any";
  if (const json::Value* value = schema.find("const")) return constant(*value);
  if (const json::Array* values = listOf(schema, "enum")) return joined(*values, " | ", "…", constant);
  for (const char* name : {"anyOf", "oneOf"}) {
    if (const json::Array* choices = listOf(schema, name))
      return joined(*choices, " | ", "…", [&](const json::Value& one) { return describe(one, depth + 1); });
  }
  const json::Value* type = schema.find("type");
  if (const json::Array* types = listOf(schema, "type")) {
    // Each type of the list reads the same schema at the same depth, so ["array","null"] with
    // string items becomes "string[] | null".
    return joined(*types, " | ", "…", [&](const json::Value& one) {
      return one.string() ? typed(schema, *one.string(), depth) : std::string("any");
    });
  }
  if (type && type->string()) return typed(schema, *type->string(), depth);
  // Schemas often leave "type" out; the members they do have then tell whether an object or an
  // array is meant.
  return schema.find("properties") ? typed(schema, "object", depth)
         : schema.find("items")    ? typed(schema, "array", depth)
                                   : "any";
}

}  // namespace

std::string describe(const json::Value& schema) {
  return describe(schema, 0);
}

// Rows are gathered first, because the width of the left column is known only after the last one.
std::string describeArguments(const json::Value& schema) {
  const json::Value* properties = schema.find("properties");
  if (!properties || !properties->object()) return {};
  struct Row {
    std::string signature, description;
  };
  std::vector<Row> rows;
  std::size_t width = 0;
  for (const json::Member& member : *properties->object()) {
    if (rows.size() == mostRows) break;
    rows.push_back({fmt::format("{}{}: {}", memberName(member.key), isRequired(schema, member.key) ? "" : "?",
                                describe(member.value, 0)),
                    text::collapseToOneLine(json::textMember(member.value, "description"), 200)});
    // One very long signature must not push all descriptions to the right: the column grows to 40
    // at most, and a longer signature just moves its own description.
    width = std::max(width, std::min(rows.back().signature.size(), widestSignature));
  }
  std::string out;
  for (const Row& row : rows) {
    out += row.description.empty() ? fmt::format("  {}\n", row.signature)
                                   : fmt::format("  {:<{}}  {}\n", row.signature, width, row.description);
  }
  // With 70 properties, 64 rows are written and this line says "… and 6 more".
  if (const std::size_t all = properties->object()->size(); all > rows.size())
    out += fmt::format("  … and {} more\n", all - rows.size());
  return out;
}

}  // namespace tarv::schema_text
