/*
 * Turns one entry of a server's tool list into an McpTool, or into an error when it breaks a rule.
 * readTool checks the name first, then reads title, description and schema through the helpers,
 * and the first error ends it, so no half-read tool gets out. The limits on bytes, values and
 * depth bound what a single tool can take up. The model name is left empty here.
 */
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/mcp/tools/tool.h"

namespace tarv::mcp_tools {
namespace {

constexpr std::size_t longestName = 256;
constexpr std::size_t longestTitle = 4096;
constexpr std::size_t longestDescription = 65536;
constexpr std::size_t longestSchema = 262144;
constexpr std::size_t mostValues = 4096;
constexpr std::size_t deepestSchema = 64;

// Counts containers as well as what they hold: {"type":"object"} is 2, the object and its string.
std::size_t countValues(const json::Value& value) {
  std::size_t count = 1;
  if (const json::Array* array = value.array()) {
    for (const json::Value& element : *array) count += countValues(element);
  }
  if (const json::Object* object = value.object()) {
    for (const json::Member& member : *object) count += countValues(member.value);
  }
  return count;
}

// Absent, or a text of at most so many bytes.
Result<std::string> optionalText(const json::Value& entry, std::string_view name, std::size_t longest) {
  const json::Value* value = entry.find(name);
  // An explicit null counts as absent, while a number or a text that is too long fails the whole
  // tool.
  if (!value || value->isNull()) return std::string();
  if (!value->string() || value->string()->size() > longest) return fail(Error::InvalidTool);
  return *value->string();
}

// Fit to be shown in a line; empty when it isn't.
std::string cleanTitle(std::string_view title) {
  constexpr std::size_t longestShown = 200;
  title = text::trim(title, text::wideBlanks);
  // A line break inside the title drops it entirely, and one at the ends is trimmed before. The
  // cut at 200 bytes doesn't split a character.
  return text::isOneLine(title) && text::isValidUtf8(title) ? std::string(utf8::prefix(title, longestShown))
                                                            : "";
}

Result<std::string> readSchema(const json::Value& entry) {
  const json::Value* given = entry.find("inputSchema");
  if (!given) return fail(Error::InvalidTool);
  if (!given->object() || json::textMember(*given, "type") != "object") return fail(Error::InvalidSchema);
  // Depth is checked first: countValues calls itself for each level and runs only when there are
  // at most 64.
  if (json::valueNestsDeeperThan(*given, deepestSchema) || countValues(*given) > mostValues)
    return fail(Error::SchemaLimitExceeded);
  // The entry is const, so the member is removed from a copy; the size limit then applies to the
  // text that is kept.
  json::Value schema = *given;
  schema.remove("$schema");  // nothing here depends on the dialect
  std::string text = json::toText(schema);
  if (text.size() > longestSchema) return fail(Error::MetadataLimitExceeded);
  return text;
}

}  // namespace

Result<McpTool> readTool(const json::Value& entry) {
  const std::string* name = json::stringMember(entry, "name");
  if (!name || name->empty() || name->size() > longestName) return fail(Error::InvalidTool);
  McpTool tool{.name = *name};
  tool.title = cleanTitle(TRY(optionalText(entry, "title", longestTitle)));
  tool.description = TRY(optionalText(entry, "description", longestDescription));
  tool.inputSchema = TRY(readSchema(entry));
  // A tool without a usable description still gets a text, so later code needn't handle a blank
  // one.
  if (text::isBlank(tool.description)) tool.description = "MCP tool";
  if (const json::Value* hints = entry.find("annotations")) {
    const json::Value* readOnly = hints->find("readOnlyHint");
    // Absent or not a boolean means false: a tool counts as read-only only if the server says so
    // outright.
    tool.readOnly = readOnly && readOnly->boolean().value_or(false);
    // The title in the annotations is second choice, also when the tool's own one was there but
    // cleanTitle emptied it.
    if (tool.title.empty()) tool.title = cleanTitle(json::textMember(*hints, "title"));
  }
  return tool;
}

}  // namespace tarv::mcp_tools
