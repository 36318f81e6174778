/*
 * Builds the JSON definition of one tool and holds it to two limits. The server's instructions are
 * cut to theirs first and put into the description; then the finished definition is measured
 * against the schema limit. Too long a definition is replaced by a JSON rejection, so the model
 * still learns why the tool is missing. The note tells the user the same.
 */
#include "engine/mcp/tool_offer.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/utf8.h"

namespace tarv::mcp_tools {
namespace {

using Kind = ContextLimitKind;

const ContextLimitSetting& settingOf(const ContextLimitTable& limits, Kind kind) {
  // The enum's value is the index, so the table must keep the enum's order.
  return limits[static_cast<std::size_t>(kind)];
}

// "..., over 2048 bytes, the mcp_server_instructions_bytes limit set by default; change it with ..."
std::string overLimit(std::size_t bytes, Kind kind, const ContextLimitSetting& limit) {
  return fmt::format("{} bytes, over {}{}", bytes,
                     contextLimits::limitNote(kind, limit.effectiveBytes(), "bytes", limit.source),
                     contextLimits::changeHint(kind));
}

// The beginning of the instructions that fits, up to a line's end where one is near.
std::string_view cutInstructions(std::string_view text, const ContextLimitSetting& limit) {
  // The cut falls between characters, so up to three bytes of the limit may stay unused.
  std::string_view kept = utf8::prefix(text, limit.effectiveBytes());
  const std::size_t line = kept.size() < text.size() ? kept.rfind('\n') : kept.npos;
  // With a limit of 8, "first\nsecond" is cut to "first\nse"; the line's end is 3 bytes back, so
  // "first\n" remains. A line's end more than 200 bytes back would cost too much text and is
  // ignored.
  return line == kept.npos || kept.size() - line > 200 ? kept : kept.substr(0, line + 1);
}

std::string describe(const McpToolDescription& tool, std::string_view kept,
                     const ContextLimitSetting& limit) {
  if (!tool.serverInstructions) return xml::escaped(tool.description);
  // For a description of blanks alone, npos + 1 wraps to 0 and the description part is empty.
  const std::size_t end = tool.description.find_last_not_of(" \t\n\r\v\f") + 1;
  std::string text = fmt::format("{}\n\nServer instructions: {}",
                                 xml::escaped(tool.description.substr(0, end)), xml::escaped(kept));
  // Equal sizes mean that nothing was cut. Otherwise the model is told, so it doesn't take the
  // instructions for complete.
  if (kept.size() == tool.serverInstructions->size()) return text;
  return text + fmt::format(
                    "\n<context_limit name=\"{0}\" action=\"truncated\" observed_bytes=\"{1}\" "
                    "effective_bytes=\"{2}\" source=\"{3}\" override=\"--context-limit {0}=BYTES|off\" />",
                    contextLimits::name(Kind::mcpServerInstructions), tool.serverInstructions->size(),
                    limit.effectiveBytes(), contextLimits::sourceWord(limit.source));
}

std::string rejection(const McpToolDescription& tool, std::size_t bytes, const ContextLimitSetting& limit) {
  const std::string_view name = contextLimits::name(Kind::mcpSelectedSchema);
  std::string text;
  json::JsonWriter(text)
      .beginObject()
      .key("context_limit_rejection")
      .beginObject()
      .member("name", name)
      .member("tool", xml::escaped(tool.name))
      .member("action", "rejected")
      .member("observed_bytes", std::uint64_t{bytes})
      .member("effective_bytes", limit.effectiveBytes())
      .member("source", contextLimits::sourceWord(limit.source))
      .member("override", fmt::format("--context-limit {}=BYTES|off", name))
      .endObject()
      .endObject();
  return text;
}

}  // namespace

McpToolOffer offerTool(const McpToolDescription& tool, const ContextLimitTable& limits) {
  const ContextLimitSetting& instructionLimit = settingOf(limits, Kind::mcpServerInstructions);
  const ContextLimitSetting& schemaLimit = settingOf(limits, Kind::mcpSelectedSchema);
  const std::string_view instructions = tool.serverInstructions.value_or("");
  const std::string_view kept = cutInstructions(instructions, instructionLimit);

  McpToolOffer offer;
  // The schema is inserted as it stands, so it must already be valid JSON.
  json::JsonWriter(offer.text)
      .beginObject()
      .member("type", "function")
      .member("name", tool.name)
      .member("description", describe(tool, kept, instructionLimit))
      .key("inputSchema")
      .raw(tool.inputSchema)
      .endObject();
  // The whole definition counts, with name, description and instructions, not just the schema.
  // Exactly the limit still passes.
  if (offer.text.size() > schemaLimit.effectiveBytes()) {
    offer.rejected = true;
    offer.note = fmt::format("{} was left out: its schema is {}", tool.modelName,
                             overLimit(offer.text.size(), Kind::mcpSelectedSchema, schemaLimit));
    // The note above and this call both need the size of the definition, which this assignment
    // then overwrites.
    offer.text = rejection(tool, offer.text.size(), schemaLimit);
  } else if (kept.size() < instructions.size()) {
    // Reached only when the tool is offered; a rejection's note takes precedence over that of a
    // cut.
    offer.note = fmt::format("The server instructions for {} were cut: they are {}", tool.modelName,
                             overLimit(instructions.size(), Kind::mcpServerInstructions, instructionLimit));
  }
  return offer;
}

}  // namespace tarv::mcp_tools
