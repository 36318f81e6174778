/*
 * Adds a tool from its JSON definition, or gives the tool of that name a new description and
 * schema. The definition is checked in full before the list is touched, so a bad one changes
 * nothing.
 */
#include "engine/providers/tools.h"

#include <algorithm>

namespace tarv {

Result<> providers::addDefinition(std::vector<ToolDeclaration>& tools, std::string_view name,
                                  std::string_view definition) {
  const json::Value parsed = TRY(json::parse(definition));
  const std::string* named = json::stringMember(parsed, "name");
  const std::string* description = json::stringMember(parsed, "description");
  const json::Value* schema = parsed.find("inputSchema");
  if (!named || *named != name || !description || !schema || !schema->object())
    return fail(Error::InvalidToolSchema);

  auto tool = std::ranges::find(tools, name, &ToolDeclaration::name);
  if (tool == tools.end()) tool = tools.insert(tools.end(), {.name = *named});
  tool->description = *description;
  // Copied, because the parsed document ends with this call.
  tool->schema = std::make_shared<const json::Value>(*schema);
  return {};
}

}  // namespace tarv
