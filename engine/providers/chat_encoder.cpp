#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/conversation/tool_schema.h"
#include "engine/providers/chat_completions.h"

namespace tarv::openaiChat {
namespace {

using namespace providers;

constexpr std::string_view callIdsKey = "_tool_call_ids";

std::string_view roleName(Role role) {
  constexpr std::string_view names[] = {"system", "user", "assistant", "tool"};
  return names[static_cast<std::size_t>(role)];
}

class Encoder {
 public:
  Encoder(std::string& body, const ModelCallRequest& request, Messages messages, const ToolCallIdMap& ids)
      : w_(body), request_(request), messages_(messages), ids_(ids) {}

  Result<> encode(const WireOptions& options, const ToolSelection& tools);

 private:
  Result<> writeMessage(const ModelMessage& message);
  Result<> writeContent(const ModelMessage& message);
  Result<> writeReplay(const ModelMessage& message);
  void writeToolImages();
  void writeTools(const ToolSelection& tools, bool sendToolChoice);
  void writeImage(std::string_view mediaType, std::string_view base64);

  BodyWriter w_;
  const ModelCallRequest& request_;
  const Messages messages_;
  const ToolCallIdMap& ids_;
  // Tool messages can't hold images: they follow the last of a run, in a user message.
  std::vector<const ModelMessage*> withImages_;
};

Result<> Encoder::encode(const WireOptions& options, const ToolSelection& tools) {
  w_.beginObject().member("model", request_.model.model).member("stream", true);
  w_.key("stream_options").beginObject().member("include_usage", true).endObject();
  w_.key("messages").beginArray();
  for (const ModelMessage& message : request_.instructions) TRY(writeMessage(message));
  for (const ModelMessage* message : messages_) TRY(writeMessage(*message));
  writeToolImages();
  w_.endArray();
  if (!tools.empty()) writeTools(tools, options.sendToolChoice);
  const bool completion = options.outputLimit == OutputLimitField::maxCompletionTokens;
  w_.member(completion ? "max_completion_tokens" : "max_tokens", request_.options.maxOutputTokens);
  if (const auto& format = request_.options.responseFormat) {
    w_.key("response_format").beginObject().member("type", "json_schema").key("json_schema").beginObject();
    w_.member("name", format->name);
    if (!format->description.empty()) w_.member("description", format->description);
    w_.member("schema", format->schema).endObject().endObject();
  }
  writeFields(w_, options.fields);
  w_.endObject();
  return {};
}

Result<> Encoder::writeMessage(const ModelMessage& message) {
  if (message.role == Role::assistant && message.text.empty() && message.calls.empty() && !message.replay)
    return {};
  if (message.role != Role::tool) writeToolImages();
  w_.beginObject().member("role", roleName(message.role)).key("content");
  TRY(writeContent(message));
  if (message.replay) TRY(writeReplay(message));
  if (message.role == Role::tool) w_.member("tool_call_id", ids_[message.callId]);
  if (!message.calls.empty()) {
    w_.key("tool_calls").beginArray();
    for (const ToolCall& call : message.calls) {
      w_.beginObject().member("id", ids_[call.id]).member("type", "function").key("function");
      w_.beginObject().member("name", call.name).member("arguments", call.arguments).endObject().endObject();
    }
    w_.endArray();
  }
  w_.endObject();
  if (message.role == Role::tool && !resultImages(message).empty()) withImages_.push_back(&message);
  return {};
}

Result<> Encoder::writeContent(const ModelMessage& message) {
  const auto images = message.role == Role::user ? TRY(messageImages(message, request_, messages_))
                                                 : std::vector<WireImage>();
  if (images.empty()) {
    const bool absent = message.role == Role::assistant && message.text.empty();
    absent ? w_.null() : w_.value(message.text);
    return {};
  }
  w_.beginArray();
  if (!message.text.empty()) w_.beginObject().member("type", "text").member("text", message.text).endObject();
  for (const WireImage& image : images) writeImage(image.mediaType, image.base64);
  w_.endArray();
  return {};
}

Result<> Encoder::writeReplay(const ModelMessage& message) {
  const json::Value replay = TRY(parseReasoningReplay(message.replay->parts));
  if (!replayFitsCalls(replay, message.calls)) return fail(Error::InvalidProviderState);
  for (const json::Member& member : *replay.object()) {
    if (member.key != callIdsKey) w_.member(member.key, member.value);
  }
  return {};
}

void Encoder::writeImage(std::string_view mediaType, std::string_view base64) {
  w_.beginObject().member("type", "image_url").key("image_url").beginObject().key("url");
  w_.encoded(dataUrlPrefix(mediaType), base64);
  w_.endObject().endObject();
}

void Encoder::writeToolImages() {
  if (withImages_.empty()) return;
  std::size_t count = 0;
  for (const ModelMessage* message : withImages_) count += message->resultImages.size();
  const std::string& tool = withImages_[0]->toolName;
  const std::string note = withImages_.size() == 1 ? fmt::format("The tool \"{}\" returned {} image(s).",
                                                                 tool.empty() ? "unknown" : tool, count)
                                                   : fmt::format("Tool results returned {} image(s).", count);
  w_.beginObject().member("role", "user").key("content").beginArray();
  w_.beginObject().member("type", "text").member("text", note).endObject();
  for (const ModelMessage* message : withImages_) {
    for (const ToolImage& image : message->resultImages)
      writeImage(image.mediaType, image.base64 ? *image.base64 : "");
  }
  w_.endArray().endObject();
  withImages_.clear();
}

void Encoder::writeTools(const ToolSelection& tools, bool sendToolChoice) {
  w_.key("tools").beginArray();
  for (const ToolDeclaration* tool : tools) {
    w_.beginObject().member("type", "function").key("function").beginObject().member("name", tool->name);
    w_.member("description", toolSchema::clippedText(tool->description)).key("parameters");
    writeSchema(w_, *tool);
    w_.endObject().endObject();
  }
  w_.endArray();
  const bool required =
      request_.options.visionTool == VisionTool::only || request_.options.toolChoice == ToolChoice::required;
  if (sendToolChoice) w_.member("tool_choice", required ? "required" : "auto");
  w_.member("parallel_tool_calls", request_.options.parallelToolCalls);
}

}  // namespace

Result<std::string> encodeRequest(const ModelCallRequest& request, const WireOptions& options) {
  TRY(checkCallRequest(request, options.effortFound));
  const VisibleHistory history(request);
  TRY(checkPendingCalls(history.messages()));
  const ToolSelection tools = TRY(selectTools(request));
  const auto ids = ToolCallIdMap::build(history.messages());
  if (!ids) return fail(Error::InvalidToolCallId);
  std::string body = emptyBody(request);
  TRY(Encoder(body, request, history.messages(), *ids).encode(options, tools));
  return body;
}

Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                const std::vector<ToolCall>& calls, bool,
                                                bool keepReasoning) {
  if (keepReasoning && replayFitsCalls(TRY(parseReasoningReplay(replay.parts)), calls)) return replay.parts;
  log::trace("gateway", "event=replay_dropped reason={}",
             keepReasoning ? "associated_calls_removed" : "reasoning_removed");
  return std::nullopt;
}

Result<json::Value> parseReasoningReplay(std::string_view parts) {
  if (parts.size() > maxReplay) return fail(Error::ReplayTooLarge);
  if (json::textNestsDeeperThan(parts, maxJsonDepth)) return fail(Error::JsonTooDeep);
  auto replay = json::parse(parts);
  if (!replay || !replay->object()) return fail(Error::InvalidProviderState);
  bool reasons = false;
  bool listsCalls = false;
  for (const json::Member& member : *replay->object()) {
    const json::Array* array = member.value.array();
    const auto all = [array](auto rule) { return array && std::ranges::all_of(*array, rule); };
    bool known = false;
    if (member.key == "reasoning" || member.key == "reasoning_content") {
      known = reasons = member.value.isNull() || member.value.string();
    } else if (member.key == "reasoning_details") {
      known = reasons =
          member.value.isNull() || all([](const json::Value& v) { return v.object() != nullptr; });
    } else if (member.key == callIdsKey) {
      known = listsCalls = all([](const json::Value& v) { return v.string() != nullptr; });
    }
    if (!known) return fail(Error::InvalidProviderState);
  }
  if (!reasons || !listsCalls) return fail(Error::InvalidProviderState);
  return std::move(*replay);
}

bool replayFitsCalls(const json::Value& replay, const std::vector<ToolCall>& calls) {
  return std::ranges::equal(
      *replay.find(callIdsKey)->array(), calls, {},
      [](const json::Value& id) -> std::string_view { return *id.string(); }, &ToolCall::id);
}

}  // namespace tarv::openaiChat
