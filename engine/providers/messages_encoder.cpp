/*
 * Turns a model call request into the JSON body of a streamed Anthropic Messages call.
 * encodeRequest checks the request, takes the visible history, picks the tools and builds the id
 * map, then hands all of it to one Encoder, which writes the body from front to back. The order of
 * its calls is therefore the order of the JSON. What its message writers share is the role now
 * open, by which neighbours of one side end up in a single message. filterReplay checks stored
 * thinking with the same parser that the encoder later reads it with.
 */
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_schema.h"
#include "engine/providers/messages.h"

namespace tarv::anthropicMessages {
namespace {

using namespace providers;

constexpr std::uint32_t defaultOutputLimit = 16384;

// The thinking blocks of an answer, as the decoder kept them, and between them the places of its texts and
// calls if they matter.
Result<json::Value> parseThinkingReplay(std::string_view parts) {
  // Size and depth are checked on the raw text, before json::parse builds anything from it.
  if (parts.size() > maxReplay) return fail(Error::ReplayTooLarge);
  if (json::textNestsDeeperThan(parts, maxJsonDepth)) return fail(Error::JsonTooDeep);
  auto replay = json::parse(parts);
  const json::Array* blocks = replay ? replay->array() : nullptr;
  // An empty array is refused like a broken one: an answer without thinking comes with no replay
  // at all.
  if (!blocks || blocks->empty()) return fail(Error::InvalidProviderState);
  for (const json::Value& block : *blocks) {
    const auto text = [&block](std::string_view name) { return json::stringMember(block, name); };
    const std::string* type = text("type");
    // The member count makes the match exact. Thinking blocks are later copied out whole, so an
    // extra member would reach the provider. Places need no count, since just their length or id
    // is read.
    const std::size_t members = block.object() ? block.object()->size() : 0;
    const bool thinking =
        type && *type == "thinking" && members == 3 && text("thinking") && text("signature");
    const bool redacted = type && *type == "redacted_thinking" && members == 2 && text("data");
    const json::Value* length = block.find("length");
    const bool place = type && ((*type == "text" && length && length->unsignedInteger()) ||
                                (*type == "tool_use" && text("id")));
    if (!thinking && !redacted && !place) return fail(Error::InvalidProviderState);
  }
  return std::move(*replay);
}

// The API refuses a whole conversation for one text of blanks, and models do answer "\n\n" before a call.
using text::isBlank;

class Encoder {
 public:
  // The request and the ids are kept by reference, so they must outlive the encoder.
  Encoder(std::string& body, const ModelCallRequest& request, Messages messages, const ToolCallIdMap& ids)
      : w_(body), request_(request), messages_(messages), ids_(ids) {}

  Result<> encode(const WireOptions& options, const ToolSelection& tools);

 private:
  Result<> open(Role role);
  Result<> writeUser(const ModelMessage& message);
  Result<> writeAssistant(const ModelMessage& message);
  Result<> writeToolResult(const ModelMessage& message);
  // `cached`: the provider shall keep the request up to here for the next one.
  void writeText(std::string_view text, bool cached = false);
  void writeImage(std::string_view mediaType, std::string_view base64, bool cached = false);
  void writeCall(const ToolCall& call, bool cached);
  // Adds a member to the object that is open, so it has to run before that object's endObject.
  void writeCacheMark(bool cached) {
    if (cached) w_.key("cache_control").beginObject().member("type", "ephemeral").endObject();
  }
  void writeTools(const ToolSelection& tools, bool sendToolChoice);
  void writeFormatTool(const ResponseFormat& format);

  BodyWriter w_;
  const ModelCallRequest& request_;
  const Messages messages_;
  const ToolCallIdMap& ids_;
  // Empty until the first message is opened; encode then knows whether there is one to close.
  std::optional<Role> open_;  // user or assistant
};

Result<> Encoder::encode(const WireOptions& options, const ToolSelection& tools) {
  w_.beginObject().member("model", request_.model.model);
  // An eighth of the window, but at most 16384: a window of 32000 gives 4000, while 200000 would
  // give 25000 and is cut. With no window known, UINT32_MAX / 8 lies far above the limit, so the
  // limit stands. A number set in the request is sent as it is.
  const std::uint32_t usual = std::min(options.contextWindow.value_or(UINT32_MAX) / 8, defaultOutputLimit);
  w_.member("max_tokens", request_.options.maxOutputTokens.value_or(usual)).member("stream", true);
  if (const std::string system = joinedInstructions(request_); !system.empty()) {
    w_.key("system");
    // A cache mark hangs on a block, so caching needs the array form of the instructions;
    // otherwise the plain string will do.
    if (request_.options.promptCaching) {
      w_.beginArray();
      writeText(system, true);
      w_.endArray();
    } else {
      w_.value(system);
    }
  }
  w_.key("messages").beginArray();
  for (const ModelMessage* message : messages_) {
    if (message->role == Role::user) TRY(writeUser(*message));
    if (message->role == Role::assistant) TRY(writeAssistant(*message));
    if (message->role == Role::tool) TRY(writeToolResult(*message));
  }
  // open leaves the last message unfinished, with its content array and its object still to be
  // closed. If nothing was written, `messages` stays an empty array.
  if (open_) w_.endArray().endObject();
  w_.endArray();
  // Both branches write the key "tools", so no more than one of them may run.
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
  // A conversation can't begin with the assistant. What counts is what was written, not what the
  // history holds: a blank user message at the start opens nothing, so an assistant message after
  // it fails here.
  if (!open_ && role == Role::assistant) return fail(Error::InvalidProviderPrompt);
  if (open_) w_.endArray().endObject();
  open_ = role;
  w_.beginObject().member("role", role == Role::user ? "user" : "assistant").key("content").beginArray();
  return {};
}

void Encoder::writeText(std::string_view text, bool cached) {
  w_.beginObject().member("type", "text").member("text", text);
  writeCacheMark(cached);
  w_.endObject();
}

Result<> Encoder::writeUser(const ModelMessage& message) {
  // The images are gathered before open, so that a message with neither text nor images leaves no
  // empty content behind.
  const auto images = TRY(messageImages(message, request_, messages_));
  if (isBlank(message.text) && images.empty()) return {};
  TRY(open(Role::user));
  // The cache mark goes on the last block of the message: on the text if no image follows,
  // otherwise on the last image.
  if (!isBlank(message.text)) writeText(message.text, message.cacheBreakpoint && images.empty());
  // `image` must stay a reference: the last one is told by its address, and a copy would never
  // match.
  for (const WireImage& image : images)
    writeImage(image.mediaType, image.base64, message.cacheBreakpoint && &image == &images.back());
  return {};
}

// Weaves the message's text and calls into its replay. A text place takes its length off the front
// of `text`, a call place takes the next call if the id fits, and thinking is copied. What no
// place has claimed follows at the end, text before calls. The text "abcdef" with thinking, a text
// place of 3 and more thinking gives thinking, "abc", thinking, "def".
Result<> Encoder::writeAssistant(const ModelMessage& message) {
  if (!message.replay && isBlank(message.text) && message.calls.empty()) return {};
  TRY(open(Role::assistant));
  std::string_view text = message.text;
  std::size_t calls = 0;
  // Without replay the array is empty and the loop does nothing, so a plain answer is its whole
  // text and then its calls.
  const json::Value replay = message.replay ? TRY(parseThinkingReplay(message.replay->parts)) : json::Array();
  for (const json::Value& block : *replay.array()) {
    const std::string_view type = json::textMember(block, "type");
    if (type == "text") {
      // parseThinkingReplay lets no text place through without an unsigned length, so find can't
      // return null here.
      const auto length = block.find("length")->unsignedInteger().value_or(0);
      const std::string_view piece = utf8::prefix(text, static_cast<std::size_t>(length));
      if (!isBlank(piece)) writeText(piece);
      // Taken off even if the piece was blank and not written; otherwise the next place would
      // begin too early.
      text.remove_prefix(piece.size());
    } else if (type == "tool_use") {
      // Calls are taken in their own order. With calls a, b and places b, a, the place of b is
      // passed over, a is written at its place, and b follows after the loop.
      const bool next =
          calls < message.calls.size() && message.calls[calls].id == json::textMember(block, "id");
      if (next) writeCall(message.calls[calls++], false);
    } else {
      w_.value(block);
    }
  }
  const bool more = calls < message.calls.size();
  if (!isBlank(text)) writeText(text, message.cacheBreakpoint && !more);
  for (; calls < message.calls.size(); ++calls)
    writeCall(message.calls[calls], message.cacheBreakpoint && calls + 1 == message.calls.size());
  return {};
}

// Arguments count as an object if they begin with a brace once trimmed; `[1]` or an empty text is
// sent as {}.
void Encoder::writeCall(const ToolCall& call, bool cached) {
  // writeToolResult looks up its call id in the same map, which keeps a call and its result
  // paired.
  w_.beginObject().member("type", "tool_use").member("id", ids_[call.id]);
  w_.member("name", sentToolName(call.name)).key("input");
  // What a provider ran itself may have had other arguments than an object.
  w_.raw(text::trim(call.arguments).starts_with('{') ? call.arguments : "{}");
  writeCacheMark(cached);
  w_.endObject();
}

Result<> Encoder::writeToolResult(const ModelMessage& message) {
  // No early return for blank text here, unlike in the other two writers: the API wants a result
  // for each call.
  TRY(open(Role::user));
  w_.beginObject().member("type", "tool_result").member("tool_use_id", ids_[message.callId]).key("content");
  const std::vector<ToolImage>& images = resultImages(message);
  // A plain string may be blank, but a text block may not, so the array form leaves a blank text
  // out.
  if (images.empty()) {
    w_.value(message.text);
  } else {
    w_.beginArray();
    if (!isBlank(message.text)) writeText(message.text);
    for (const ToolImage& image : images) writeImage(image.mediaType, image.base64 ? *image.base64 : "");
    w_.endArray();
  }
  if (message.isError == true) w_.member("is_error", true);
  // The mark belongs to the result as a whole, so it comes after the inner array is closed, and
  // the blocks inside get none.
  writeCacheMark(message.cacheBreakpoint);
  w_.endObject();
  return {};
}

void Encoder::writeImage(std::string_view mediaType, std::string_view base64, bool cached) {
  w_.beginObject().member("type", "image").key("source");
  w_.beginObject().member("type", "base64").member("media_type", mediaType).key("data");
  w_.encoded("", base64);
  w_.endObject();
  writeCacheMark(cached);
  w_.endObject();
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
  // "any" is the API's word for having to call one of the tools; "auto" leaves it to the model.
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
  // The name of the format is sent as the name of a tool, so it has to meet the same rules.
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
  // Tested before keepReasoning, so replay from the gateway is an error even where it would have
  // been dropped.
  if (replay.source.provider.kind == ProviderKind::gateway) return fail(Error::InvalidProviderState);
  if (!keepReasoning) return std::nullopt;
  // Parsed just to be checked: the result is thrown away and the stored text is returned
  // unchanged.
  TRY(parseThinkingReplay(replay.parts));
  return replay.parts;
}

}  // namespace tarv::anthropicMessages
