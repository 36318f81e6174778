/*
 * Reads the client's tool declarations into tools that it owns, and lends their rows to a run.
 * `read` checks the list, the names and duplicates, then `readTool` checks the rest and builds the
 * row; the first bad entry fails the whole list. Rows point into their tool, so each tool is
 * allocated by itself and keeps its address when the vector grows or the HostTools is moved.
 */
#include "engine/acp/host_tools.h"

#include "engine/base/system/trace.h"
#include "engine/tools/host_tool.h"

namespace tarv {
namespace {

// In bytes, for the description and the schema separately: 65536 still passes, 65537 does not.
constexpr std::size_t longestText = 65536;

// Absent or a boolean.
Result<std::optional<bool>> flag(const json::Value& declaration, std::string_view name) {
  const json::Value* value = declaration.find(name);
  if (!value) return std::nullopt;
  // A value of another type is an error and not taken as absent: "idempotent":"yes" fails the
  // declaration.
  const auto set = value->boolean();
  return set ? Result<std::optional<bool>>(set) : fail(Error::InvalidHostTool);
}

}  // namespace

Result<HostTools> HostTools::read(const json::Value* declarations) {
  HostTools host;
  // Null means no tools, but a value that is not an array is refused.
  if (!declarations) return host;
  const json::Array* list = declarations->array();
  if (!list) return fail(Error::InvalidHostTool);
  for (const json::Value& declaration : *list) {
    const std::string* name = json::stringMember(declaration, "name");
    if (!name) return fail(Error::InvalidHostTool);
    if (!conversation::isProviderSafeName(*name)) return fail(Error::InvalidHostToolName);
    // Runs before the rest of the entry is read, so a second "a" without a description is reported
    // as a duplicate. Names are held against the tools kept so far.
    if (std::ranges::find(host.tools_, *name, [](const auto& tool) { return tool->name; }) !=
        host.tools_.end())
      return fail(Error::DuplicateHostToolName);
    // A web search that the provider runs is skipped, so the other tools of the list are still
    // offered. Any other tool of this sort fails the list.
    if (TRY(flag(declaration, "providerExecuted")).value_or(false)) {
      // LATER: searches that a provider runs by itself.
      if (*name != "web_search") return fail(Error::UnsupportedProviderTool);
      log::trace("acp", "event=provider_tool_not_offered name={}", *name);
      continue;
    }
    host.tools_.push_back(TRY(readTool(declaration)));
  }
  return host;
}

Result<std::unique_ptr<HostTools::Tool>> HostTools::readTool(const json::Value& declaration) {
  const std::string* description = json::stringMember(declaration, "description");
  const json::Value* schema = declaration.find("inputSchema");
  const bool idempotent = TRY(flag(declaration, "idempotent")).value_or(false);
  // Without "writes" a tool is taken to write unless it is idempotent: neither flag gives true,
  // "idempotent":true gives false. An explicit "writes" wins over both.
  const bool writes = TRY(flag(declaration, "writes")).value_or(!idempotent);
  if (!description || !schema || !schema->object()) return fail(Error::InvalidHostTool);
  if (description->size() > longestText) return fail(Error::HostToolDescriptionTooLarge);
  // Measured as the schema is written out again, not as the client sent it.
  if (json::toText(*schema).size() > longestText) return fail(Error::HostToolSchemaTooLarge);

  auto tool = std::make_unique<Tool>();
  // Used without a check because `read` has already made sure that there is a name.
  tool->name = *json::stringMember(declaration, "name");
  tool->description = *description;
  tool->schema = *schema;
  // A client that runs the text in "command" for the model says by which "action": such a call is judged like
  // one of `shell`.
  tool->commandAction = json::textMember(declaration, "commandAction");
  tool->text = {.name = tool->name, .description = tool->description};
  // Takes the addresses of the tool's own text and schema, so both are filled before it, and the
  // Tool must not be copied or moved afterwards.
  tool->row = {.text = &tool->text,
               .schema = &tool->schema,
               .present = "Running",
               .past = "Ran",
               .kind = ToolKind::hostTool,
               .builtIn = false,
               .idempotent = idempotent,
               .declaredReadOnly = !writes,
               .commandAction = tool->commandAction,
               .parse = tools::parseHostTool};
  return tool;
}

std::vector<ToolDef> HostTools::rows() const {
  std::vector<ToolDef> rows;
  for (const auto& tool : tools_) rows.push_back(tool->row);
  return rows;
}

const json::Value* HostTools::schemaOf(std::string_view name) const {
  const auto found =
      std::ranges::find(tools_, name, [](const auto& tool) -> std::string_view { return tool->name; });
  return found == tools_.end() ? nullptr : &(*found)->schema;
}

}  // namespace tarv
