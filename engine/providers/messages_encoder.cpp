#include "engine/base/text/text.h"
#include "engine/conversation/tool_schema.h"
#include "engine/providers/messages.h"

namespace tarv::anthropicMessages {
namespace {

using namespace providers;

constexpr std::uint32_t defaultOutputLimit = 16384;

// The thinking blocks of an answer, as the decoder kept them.
Result<json::Value> parseThinkingReplay(std::string_view parts) {
  if (parts.size() > maxReplay) return fail(Error::ReplayTooLarge);
  if (json::textNestsDeeperThan(parts, maxJsonDepth)) return fail(Error::JsonTooDeep);
  auto replay = json::parse(parts);
  const json::Array* blocks = replay ? replay->array() : nullptr;
  if (!blocks || blocks->empty()) return fail(Error::InvalidProviderState);
  for (const json::Value& block : *blocks) {
    const auto text = [&block](std::string_view name) { return json::stringMember(block, name); };
    const std::string* type = text("type");
    const std::size_t members = block.object() ? block.object()->size() : 0;
    const bool thinking =
        type && *type == "thinking" && members == 3 && text("thinking") && text("signature");
    const bool redacted = type && *type == "redacted_thinking" && members == 2 && text("data");
    if (!thinking && !redacted) return fail(Error::InvalidProviderState);
  }
  return std::move(*replay);
}

// The API refuses a whole conversation for one text of blanks, and models do answer "\n\n" before a call.
using text::isBlank;

class Encoder {
 public:
  Encoder(std::string& body, const ModelCallRequest& request, Messages messages, const ToolCallIdMap& ids)
      : w_(body), request_(request), messages_(messages), ids_(ids) {}

  Result<> encode(const WireOptions& options, const ToolSelection& tools);

 private:
  Result<> open(Role role);
  Result<> writeUser(const ModelMessage& message);
  Result<> writeAssistant(const ModelMessage& message);
  Result<> writeToolResult(const ModelMessage& message);
  void writeText(std::string_view text) {
    w_.beginObject().member("type", "text").member("text", text).endObject();
  }
  void writeImage(std::string_view mediaType, std::string_view base64);
  void writeTools(const ToolSelection& tools, bool sendToolChoice);
  void writeFormatTool(const ResponseFormat& format);

  BodyWriter w_;
  const ModelCallRequest& request_;
  const Messages messages_;
  const ToolCallIdMap& ids_;
  std::optional<Role> open_;  // user or assistant
};

Result<> Encoder::encode(const WireOptions& options, const ToolSelection& tools) {
  w_.beginObject().member("model", request_.model.model);
  w_.member("max_tokens", request_.options.maxOutputTokens.value_or(defaultOutputLimit))
      .member("stream", true);
  if (const std::string system = joinedInstructions(request_); !system.empty()) w_.member("system", system);
  w_.key("messages").beginArray();
  for (const ModelMessage* message : messages_) {
    if (message->role == Role::user) TRY(writeUser(*message));
    if (message->role == Role::assistant) TRY(writeAssistant(*message));
    if (message->role == Role::tool) TRY(writeToolResult(*message));
  }
  if (open_) w_.endArray().endObject();
  w_.endArray();
  if (request_.options.responseFormat) {
    writeFormatTool(*request_.options.responseFormat);
  } else if (!tools.empty()) {
    writeTools(tools, options.sendToolChoice);
  }
  writeFields(w_, options.fields);
  w_.endObject();
  return {};
}

// Messages of one side that follow each other become one: tool results speak for the user.
Result<> Encoder::open(Role role) {
  if (open_ == role) return {};
  if (!open_ && role == Role::assistant) return fail(Error::InvalidProviderPrompt);
  if (open_) w_.endArray().endObject();
  open_ = role;
  w_.beginObject().member("role", role == Role::user ? "user" : "assistant").key("content").beginArray();
  return {};
}

Result<> Encoder::writeUser(const ModelMessage& message) {
  const auto images = TRY(messageImages(message, request_, messages_));
  if (isBlank(message.text) && images.empty()) return {};
  TRY(open(Role::user));
  if (!isBlank(message.text)) writeText(message.text);
  for (const WireImage& image : images) writeImage(image.mediaType, image.base64);
  return {};
}

Result<> Encoder::writeAssistant(const ModelMessage& message) {
  if (!message.replay && isBlank(message.text) && message.calls.empty()) return {};
  TRY(open(Role::assistant));
  if (message.replay) {
    const json::Value blocks = TRY(parseThinkingReplay(message.replay->parts));
    for (const json::Value& block : *blocks.array()) w_.value(block);
  }
  if (!isBlank(message.text)) writeText(message.text);
  for (const ToolCall& call : message.calls) {
    w_.beginObject().member("type", "tool_use").member("id", ids_[call.id]).member("name", call.name);
    w_.key("input").raw(call.arguments).endObject();
  }
  return {};
}

Result<> Encoder::writeToolResult(const ModelMessage& message) {
  TRY(open(Role::user));
  w_.beginObject().member("type", "tool_result").member("tool_use_id", ids_[message.callId]).key("content");
  const std::vector<ToolImage>& images = resultImages(message);
  if (images.empty()) {
    w_.value(message.text);
  } else {
    w_.beginArray();
    if (!isBlank(message.text)) writeText(message.text);
    for (const ToolImage& image : images) writeImage(image.mediaType, image.base64 ? *image.base64 : "");
    w_.endArray();
  }
  if (message.isError == true) w_.member("is_error", true);
  w_.endObject();
  return {};
}

void Encoder::writeImage(std::string_view mediaType, std::string_view base64) {
  w_.beginObject().member("type", "image").key("source");
  w_.beginObject().member("type", "base64").member("media_type", mediaType).key("data");
  w_.encoded("", base64);
  w_.endObject().endObject();
}

void Encoder::writeTools(const ToolSelection& tools, bool sendToolChoice) {
  w_.key("tools").beginArray();
  for (const ToolDeclaration* tool : tools) {
    w_.beginObject().member("name", tool->name);
    w_.member("description", toolSchema::clippedText(tool->description)).key("input_schema");
    writeSchema(w_, *tool);
    w_.endObject();
  }
  w_.endArray();
  if (!sendToolChoice) return;
  const bool required =
      request_.options.visionTool == VisionTool::only || request_.options.toolChoice == ToolChoice::required;
  w_.key("tool_choice").beginObject().member("type", required ? "any" : "auto").endObject();
}

// A structured answer is the input of a tool that must be called.
void Encoder::writeFormatTool(const ResponseFormat& format) {
  w_.key("tools").beginArray().beginObject().member("name", format.name);
  if (!format.description.empty()) w_.member("description", format.description);
  w_.member("input_schema", format.schema).endObject().endArray();
  w_.key("tool_choice").beginObject().member("type", "tool").member("name", format.name).endObject();
}

}  // namespace

Result<std::string> encodeRequest(const ModelCallRequest& request, const WireOptions& options) {
  TRY(checkCallRequest(request, options.effortFound));
  const auto& format = request.options.responseFormat;
  if (format && !isToolName(format->name)) return fail(Error::UnsupportedResponseFormat);
  const VisibleHistory history(request);
  TRY(checkPendingCalls(history.messages()));
  const ToolSelection tools = format ? ToolSelection() : TRY(selectTools(request));
  const auto ids = ToolCallIdMap::build(history.messages());
  if (!ids) return fail(Error::InvalidToolCallId);
  std::string body = emptyBody(request);
  TRY(Encoder(body, request, history.messages(), *ids).encode(options, tools));
  return body;
}

Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay, const std::vector<ToolCall>&,
                                                bool, bool keepReasoning) {
  if (replay.source.provider.kind == ProviderKind::gateway) return fail(Error::InvalidProviderState);
  if (!keepReasoning) return std::nullopt;
  TRY(parseThinkingReplay(replay.parts));
  return replay.parts;
}

}  // namespace tarv::anthropicMessages
