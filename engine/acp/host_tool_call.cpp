/*
 * Sends a tool call of the model to the client and turns the answer into a ToolOutput.
 * `callHostTool` builds the params, waits for the answer and takes its content as plain text or,
 * for "rich", as JSON inside that string. Only a cancel comes back as an error; other failures
 * become outputs marked failed, with a text that the model can read.
 */
#include "engine/acp/host_tool_call.h"

#include "engine/base/system/trace.h"
#include "engine/conversation/image_blocks.h"
#include "engine/mcp/argument_repair.h"

namespace tarv::acp {
namespace {

// 8u << 20 is 8388608 bytes. The size is held against this before the content is parsed.
constexpr std::size_t longestRichContent = 8u << 20;

ToolOutput failure(std::string text) {
  return ToolOutput::failure(std::move(text));
}

std::string paramsOf(const AcpServer& server, const ToolCall& call) {
  std::string input = call.arguments;
  // With a schema that wants an integer, {"times":"2"} goes out as {"times":2}. Arguments of a
  // tool without a known schema stay as the model wrote them.
  if (const json::Value* schema = server.hostTools.schemaOf(call.name)) {
    if (auto repaired = mcp_tools::repairStringArguments(*schema, input)) {
      log::trace("acp", "event=host_tool_arguments_repaired tool={}", call.name);
      input = std::move(*repaired);
    }
  }
  std::string params;
  json::JsonWriter out(params);
  out.beginObject().member("sessionId", server.session ? server.session->id() : "").member("name", call.name);
  // The arguments are put in as they stand, not as a quoted string, so they have to be JSON text
  // by now.
  out.member("toolCallId", call.id).key("input").raw(input).endObject();
  return params;
}

// A text and images, as JSON within the answer.
ToolOutput richOutput(std::string_view content, bool isError) {
  if (content.size() > longestRichContent)
    return failure("Host image result exceeded its bounded frame limit");
  const auto body = json::parseObject(content);
  if (!body) return failure("Host tool returned invalid image content");
  const json::Value* text = body->find("text");
  const json::Value* images = body->find("images");
  if (!text) return failure("Host image result requires text");
  if (!images) return failure("Host image result requires images");
  if (!text->string() || !images->array()) return failure("Host tool returned invalid image content");
  auto blocks = images::collectBlocks(*images->array());
  if (!blocks) return failure("Host tool image could not be used: " + std::string(errorName(blocks.error())));
  // Entries that can't be used are left out of the blocks, so a lower count tells that some are
  // missing: an image and a 7 give one block for two entries, and the note is put before the text.
  const bool omitted = blocks->size() < images->array()->size();
  return {.text = (omitted ? "[Unsupported tool images were omitted.]\n" : "") + *text->string(),
          .failed = isError,
          .images = std::move(*blocks)};
}

}  // namespace

Result<ToolOutput> callHostTool(AcpServer& server, const ToolCall& call, const CancelToken& cancel) {
  const auto answer = server.requests.ask("libtarv/tool_call", paramsOf(server, call), cancel);
  if (!answer) {
    if (answer.error() == Error::Cancelled) return fail(Error::Cancelled);
    return failure(answer.error() == Error::PermissionRequestAlreadyPending
                       ? "Host tool request limit reached"
                       : "Host tool request failed");
  }
  // The answer has two layers: the check above is for a request that could not be asked or
  // finished, this one for a client that settled it without a result.
  if (!*answer) return failure("Host tool failed");
  const json::Value& result = **answer;
  const std::string* content = json::stringMember(result, "content");
  if (!content) return failure("Host tool returned an invalid result");
  const json::Value* error = result.find("isError");
  // Only a literal true marks a failure; an absent flag or one of another type counts as success.
  const bool isError = error && error->boolean() == true;
  if (json::textMember(result, "contentType") == "rich") return richOutput(*content, isError);
  return ToolOutput{.text = *content, .failed = isError};
}

}  // namespace tarv::acp
