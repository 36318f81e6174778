/*
 * Turns a ModelCallRequest into the JSON body of a streaming, unstored Gemini call. encodeRequest
 * first resolves the thinking level, checks the request, picks the tools and maps the call ids;
 * only then does an Encoder walk the visible messages in order and write into the body string. The
 * Encoder carries two pieces of state from message to message: the last assistant message, and the
 * tool results whose images are still to be written. parseThoughtReplay guards kept thoughts both
 * here and in filterReplay.
 */
#include <fmt/format.h>

#include "engine/conversation/tool_schema.h"
#include "engine/providers/gemini.h"

namespace tarv::gemini {
namespace {

using namespace providers;

// The thoughts of an answer, as the decoder kept them.
Result<json::Value> parseThoughtReplay(std::string_view parts) {
  // Size and nesting are checked on the raw text, before the parser spends memory or stack on it.
  if (parts.size() > maxReplay) return fail(Error::ReplayTooLarge);
  if (json::textNestsDeeperThan(parts, maxJsonDepth)) return fail(Error::JsonTooDeep);
  auto replay = json::parse(parts);
  const json::Array* thoughts = replay ? replay->array() : nullptr;
  if (!thoughts || thoughts->empty()) return fail(Error::InvalidProviderState);
  for (const json::Value& thought : *thoughts) {
    const json::Value* summary = thought.find("summary");
    // The member count makes the check exact: type and signature make 2, a summary makes 3, so a
    // thought with any further member is refused. object() is reached only once the type has
    // matched.
    const bool known = json::textMember(thought, "type") == "thought" &&
                       json::stringMember(thought, "signature") && (!summary || summary->array()) &&
                       thought.object()->size() == (summary ? 3 : 2);
    if (!known) return fail(Error::InvalidProviderState);
  }
  return std::move(*replay);
}

class Encoder {
 public:
  Encoder(std::string& body, const ModelCallRequest& request, Messages messages, const ToolCallIdMap& ids)
      : w_(body), request_(request), messages_(messages), ids_(ids) {}

  Result<> encode(std::optional<std::string_view> level, const ToolSelection& tools);

 private:
  Result<> writeUser(const ModelMessage& message);
  Result<> writeAssistant(const ModelMessage& message);
  void writeToolResult(const ModelMessage& message);
  void writeToolImages();
  void writeImage(std::string_view mediaType, std::string_view base64);
  void writeTools(const ToolSelection& tools);
  void writeText(std::string_view text) {
    w_.beginObject().member("type", "text").member("text", text).endObject();
  }

  // Writes into the string given to the constructor, which must outlive the Encoder.
  BodyWriter w_;
  const ModelCallRequest& request_;
  const Messages messages_;
  const ToolCallIdMap& ids_;
  // Set by writeAssistant and dereferenced by writeToolResult, so an assistant message has to come
  // before the first tool result.
  const ModelMessage* asker_ = nullptr;          // whose calls are being answered
  std::vector<const ModelMessage*> withImages_;  // results can't hold images: they follow a run of them
};

Result<> Encoder::encode(std::optional<std::string_view> level, const ToolSelection& tools) {
  w_.beginObject().member("model", request_.model.model).member("store", false).member("stream", true);
  if (const std::string system = joinedInstructions(request_); !system.empty())
    w_.member("system_instruction", system);
  w_.key("input").beginArray();
  for (const ModelMessage* message : messages_) {
    // A run of results ends at the first message of another role. For assistant, tool, tool, user,
    // both results are written first, then one input with their images, then the user's message.
    if (message->role != Role::tool) writeToolImages();
    if (message->role == Role::user) TRY(writeUser(*message));
    if (message->role == Role::assistant) TRY(writeAssistant(*message));
    if (message->role == Role::tool) writeToolResult(*message);
  }
  // A history that ends in tool results has no later message to trigger this.
  writeToolImages();
  w_.endArray();
  if (!tools.empty()) writeTools(tools);
  if (const auto& format = request_.options.responseFormat) {
    w_.key("response_format").beginObject().member("type", "text").member("mime_type", "application/json");
    w_.member("schema", format->schema).endObject();
  }
  w_.key("generation_config").beginObject();
  if (level) w_.member("thinking_level", *level);
  w_.member("thinking_summaries", "auto");
  const CallOptions& options = request_.options;
  // Vision-only calls force a tool call too, whatever toolChoice says. With no tools selected,
  // tool_choice is left out altogether, even when one is required.
  const bool required = options.visionTool == VisionTool::only || options.toolChoice == ToolChoice::required;
  if (!tools.empty()) w_.member("tool_choice", required ? "any" : "auto");
  w_.endObject().endObject();
  return {};
}

Result<> Encoder::writeUser(const ModelMessage& message) {
  const auto images = TRY(messageImages(message, request_, messages_));
  w_.beginObject().member("type", "user_input").key("content").beginArray();
  // A message with neither text nor images still gets an empty text, so its content array is never
  // empty.
  if (!message.text.empty() || images.empty()) writeText(message.text);
  for (const WireImage& image : images) writeImage(image.mediaType, image.base64);
  w_.endArray().endObject();
  return {};
}

Result<> Encoder::writeAssistant(const ModelMessage& message) {
  // Set before anything can fail or be written, since the results that follow look up their tool
  // names in this message's calls.
  asker_ = &message;
  if (message.replay) {
    // Kept thoughts are checked again before they enter the request. They go ahead of the text and
    // the calls of the same answer.
    const json::Value thoughts = TRY(parseThoughtReplay(message.replay->parts));
    for (const json::Value& thought : *thoughts.array()) w_.value(thought);
  }
  if (!message.text.empty()) {
    w_.beginObject().member("type", "model_output").key("content").beginArray();
    writeText(message.text);
    w_.endArray().endObject();
  }
  if (!message.calls.empty() && !message.replay) {  // calls that another model made have no thoughts to show
    w_.beginObject().member("type", "thought").member("signature", "skip_thought_signature_validator");
    w_.endObject();
  }
  for (const ToolCall& call : message.calls) {
    w_.beginObject().member("type", "function_call").member("id", ids_[call.id]).member("name", call.name);
    w_.key("arguments").raw(call.arguments).endObject();
  }
  return {};
}

void Encoder::writeToolResult(const ModelMessage& message) {
  // The name in the matching call wins over the one in the result; the latter stays only if no
  // call has this id. Both sides pass their id through ids_, so call and result carry the same
  // mapped id.
  std::string_view tool = message.toolName;
  for (const ToolCall& call : asker_->calls) {
    if (call.id == message.callId) tool = call.name;
  }
  w_.beginObject().member("type", "function_result").member("call_id", ids_[message.callId]);
  w_.member("name", tool).key("result").beginObject().member("content", message.text).endObject();
  w_.member("is_error", message.isError == true).endObject();
  if (!resultImages(message).empty()) withImages_.push_back(&message);
}

void Encoder::writeToolImages() {
  if (withImages_.empty()) return;
  w_.beginObject().member("type", "user_input").key("content").beginArray();
  for (const ModelMessage* message : withImages_) {
    writeText(fmt::format("Images that the tool \"{}\" returned:", message->toolName));
    for (const ToolImage& image : message->resultImages)
      writeImage(image.mediaType, image.base64 ? *image.base64 : "");
  }
  w_.endArray().endObject();
  // Without this, the next run of results would repeat these images.
  withImages_.clear();
}

void Encoder::writeImage(std::string_view mediaType, std::string_view base64) {
  w_.beginObject().member("type", "image").member("mime_type", mediaType).key("data");
  w_.encoded("", base64);
  w_.endObject();
}

void Encoder::writeTools(const ToolSelection& tools) {
  w_.key("tools").beginArray();
  for (const ToolDeclaration* tool : tools) {
    w_.beginObject().member("type", "function").member("name", tool->name);
    w_.member("description", toolSchema::clippedText(tool->description)).key("parameters");
    writeSchema(w_, *tool);
    w_.endObject();
  }
  w_.endArray();
}

}  // namespace

// The history is a local that outlives the Encoder, which keeps pointers to its messages. The ids
// are built from the same messages that are encoded. If encode fails, the half-written body is
// dropped with the error.
Result<std::string> encodeRequest(const ModelCallRequest& request) {
  const auto level = TRY(resolveThinkingLevel(request.model.model, request.options.effort));
  TRY(checkCallRequest(request, true));
  const VisibleHistory history(request);
  TRY(checkPendingCalls(history.messages()));
  const ToolSelection tools = TRY(selectTools(request));
  const auto ids = ToolCallIdMap::build(history.messages());
  if (!ids) return fail(Error::InvalidToolCallId);
  std::string body = emptyBody(request);
  TRY(Encoder(body, request, history.messages(), *ids).encode(level, tools));
  return body;
}

// Another provider's replay is an error even when reasoning is to be dropped; nullopt means there
// is nothing to keep. The parse only validates: what comes back is the original text, not a
// rewritten one.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay, bool keepReasoning) {
  if (replay.source.provider.kind != ProviderKind::google) return fail(Error::InvalidProviderState);
  if (!keepReasoning) return std::nullopt;
  TRY(parseThoughtReplay(replay.parts));
  return replay.parts;
}

}  // namespace tarv::gemini
