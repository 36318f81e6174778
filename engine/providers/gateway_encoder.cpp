/*
 * Turns a model call request into the JSON body that the gateway takes. encodeRequest checks the
 * request, picks the tools and maps the tool call ids, then hands all of it to an Encoder, which
 * writes the body in one forward pass. The order of the calls is therefore the order of the JSON
 * members, and an object must be closed by the code path that opened it. Any failure ends the pass
 * at once and the half-written body is dropped with the error. Stored answer parts are checked
 * against the message they belong to while they are written.
 */
#include "engine/base/text/text.h"
#include "engine/conversation/tool_schema.h"
#include "engine/providers/gateway.h"
#include "engine/providers/model_ids.h"

namespace tarv::gateway {
namespace {

using namespace providers;

// How a provider is told to cache up to a message.
enum class CacheStyle : std::uint8_t { none, anthropic, openai, bedrock };

// The provider prefix decides, and for OpenAI also the version: "openai/gpt-5.6" gives openai,
// while "openai/gpt-5.5" or a version that cannot be parsed gives none.
CacheStyle cacheStyle(std::string_view model) {
  if (model.starts_with("anthropic/")) return CacheStyle::anthropic;
  if (model.starts_with("openai/gpt-")) {
    const auto version = modelIds::parseDottedVersion(model.substr(std::string_view("openai/gpt-").size()));
    return version && *version >= modelIds::Version{5, 6} ? CacheStyle::openai : CacheStyle::none;
  }
  constexpr std::string_view nova[] = {"amazon/nova-micro", "amazon/nova-lite", "amazon/nova-pro",
                                       "amazon/nova-2-lite"};
  return text::isOneOf(model, nova) ? CacheStyle::bedrock : CacheStyle::none;
}

// An empty object passes, since all_of holds for no members; anything that is not an object fails
// before its members are looked at.
bool isObjectOfObjects(const json::Value& value) {
  return value.object() &&
         std::ranges::all_of(*value.object(), [](auto& member) { return member.value.object(); });
}

// Good for one body: encode appends a whole JSON object to the string given. The request and the
// id map are held by reference, so both must outlive the encoder.
class Encoder {
 public:
  Encoder(std::string& body, const ModelCallRequest& request, Messages messages, const ToolCallIdMap& ids)
      : w_(body), request_(request), options_(request.options), messages_(messages), ids_(ids) {}

  Result<> encode(const ToolSelection& tools);

 private:
  void writeInstructions();
  Result<> writeMessage(const ModelMessage& message);
  Result<> writeUser(const ModelMessage& message);
  Result<> writeAssistant(const ModelMessage& message);
  Result<> writeStoredParts(const ModelMessage& message);
  void writeToolRun(Messages run);
  void writeToolOutput(const ModelMessage& message);
  void writeCall(const ToolCall& call, const json::Value* providerOptions);
  void writeEffortUpdate(const ModelMessage& message);
  void writeCacheMark();
  void writeTools(const ToolSelection& tools);
  Result<> writeProviderOptions();

  void writeText(std::string_view text) {
    w_.beginObject().member("type", "text").member("text", text).endObject();
  }
  // The outer data member is an object in its own right, and its inner data member carries the
  // base64 text.
  void writeImage(std::string_view mediaType, std::string_view base64) {
    w_.beginObject().member("type", "file").member("mediaType", mediaType).key("data");
    w_.beginObject().member("type", "data").key("data");
    w_.encoded("", base64);
    w_.endObject().endObject();
  }

  BodyWriter w_;
  const ModelCallRequest& request_;
  const CallOptions& options_;
  const Messages messages_;
  const ToolCallIdMap& ids_;
  // Reads options_ and request_, so it must stay declared below them: members are initialised in
  // the order of their declaration.
  const CacheStyle cache_ = options_.promptCaching ? cacheStyle(request_.model.model) : CacheStyle::none;
};

Result<> Encoder::encode(const ToolSelection& tools) {
  const std::string& model = request_.model.model;
  w_.beginObject().key("prompt").beginArray();
  writeInstructions();
  for (auto at = messages_.begin(); at != messages_.end();) {
    // An item of its own in the prompt array, so it has to be written before the message that
    // carries the change opens its object.
    if (modelIds::acceptsEffortUpdates(model)) writeEffortUpdate(**at);
    // The search starts at the current message, so a message of another role gives end == at and
    // is written alone. For tool, tool, user it stops at the user message, and both results go
    // into one tool message.
    const auto end =
        std::find_if(at, messages_.end(), [](const ModelMessage* m) { return m->role != Role::tool; });
    if (end != at) {
      writeToolRun({at, end});
      at = end;
    } else {
      // Asked again before each message outside a tool run, so that the encoding of a long history
      // can end early.
      TRY(request_.control.check());
      TRY(writeMessage(**at++));
    }
  }
  w_.endArray();
  writeTools(tools);
  // Being limited to the vision tool forces a call even when toolChoice is none, because this is
  // tested first. A response format lifts that, as the answer must then be JSON and not a call.
  const bool visionOnly = options_.visionTool == VisionTool::only && !options_.responseFormat;
  const std::string_view choice = visionOnly || options_.toolChoice == ToolChoice::required ? "required"
                                  : options_.toolChoice == ToolChoice::none                 ? "none"
                                                                                            : "auto";
  w_.key("toolChoice").beginObject().member("type", choice).endObject();
  if (const auto& format = options_.responseFormat) {
    w_.key("responseFormat").beginObject().member("type", "json").member("name", format->name);
    w_.member("description", format->description).member("schema", format->schema).endObject();
  }
  w_.member("maxOutputTokens", options_.maxOutputTokens);
  // Left out when no effort is set, instead of sending a default.
  if (options_.effort) w_.member("reasoning", options_.effort->text());
  TRY(writeProviderOptions());
  if (model == "zai/glm-5.2") w_.key("headers").beginObject().member("user-agent", "tarv/0.0.20").endObject();
  w_.endObject();
  return {};
}

void Encoder::writeInstructions() {
  if (request_.model.model.starts_with("alibaba/")) {  // takes one system message only
    if (!request_.instructions.empty()) {
      // A breakpoint is not looked at here, and nothing is lost by it: cacheStyle gives none for
      // these ids, so writeCacheMark would write nothing.
      w_.beginObject().member("role", "system").member("content", joinedInstructions(request_)).endObject();
    }
    return;
  }
  for (const ModelMessage& message : request_.instructions) {
    w_.beginObject().member("role", "system").member("content", message.text);
    // Must come while the system message is still open, since the mark is a member of that object.
    if (message.cacheBreakpoint) writeCacheMark();
    w_.endObject();
  }
}

// Adds a providerOptions member to the object open at the time, which must not have one yet. For
// anthropic that is {"anthropic":{"cacheControl":{"type":"ephemeral"}}}. With CacheStyle::none it
// writes nothing, so callers need not ask first.
void Encoder::writeCacheMark() {
  const auto mark = [this](std::string_view provider, std::string_view name, std::string_view key,
                           std::string_view value) {
    w_.key("providerOptions").beginObject().key(provider).beginObject().key(name);
    w_.beginObject().member(key, value).endObject().endObject().endObject();
  };
  switch (cache_) {
    case CacheStyle::none:
      break;
    case CacheStyle::anthropic:
      mark("anthropic", "cacheControl", "type", "ephemeral");
      break;
    case CacheStyle::openai:
      mark("openai", "promptCacheBreakpoint", "mode", "explicit");
      break;
    case CacheStyle::bedrock:
      mark("bedrock", "cachePoint", "type", "default");
      break;
  }
}

// The model is told where in the conversation its effort changed.
void Encoder::writeEffortUpdate(const ModelMessage& message) {
  // A change to an effort missing from supportedEfforts is dropped without an error, and the
  // conversation is sent without the notice.
  const bool offered =
      options_.effortUpdates && message.effortChange &&
      std::ranges::find(options_.supportedEfforts, *message.effortChange) != options_.supportedEfforts.end();
  if (!offered) return;
  // The content stays empty because the update travels in the provider options alone.
  w_.beginObject().member("role", "system").member("content", "").key("providerOptions").beginObject();
  w_.key("openai").beginObject().member("reasoningEffortUpdate", message.effortChange->text());
  w_.endObject().endObject().endObject();
}

// Tool messages do not come this way, as encode takes them out in runs; that is why every role but
// user can be written as assistant.
Result<> Encoder::writeMessage(const ModelMessage& message) {
  w_.beginObject()
      .member("role", message.role == Role::user ? "user" : "assistant")
      .key("content")
      .beginArray();
  TRY(message.role == Role::user ? writeUser(message) : writeAssistant(message));
  w_.endArray().endObject();
  return {};
}

// Text comes before the images. Empty text gets no part, so a message with neither has an empty
// content array.
Result<> Encoder::writeUser(const ModelMessage& message) {
  if (!message.text.empty()) writeText(message.text);
  for (const WireImage& image : TRY(messageImages(message, request_, messages_))) {
    writeImage(image.mediaType, image.base64);
  }
  return {};
}

Result<> Encoder::writeAssistant(const ModelMessage& message) {
  // Stored parts take over the whole message: writeStoredParts also writes the text and the calls
  // that no part accounts for.
  if (message.replay) return writeStoredParts(message);
  if (!message.text.empty()) writeText(message.text);
  for (const ToolCall& call : message.calls) writeCall(call, nullptr);
  return {};
}

// The answer's parts as the gateway gave them; its texts are named by their place in the message's text.
Result<> Encoder::writeStoredParts(const ModelMessage& message) {
  const auto invalid = fail(Error::InvalidProviderState);
  const std::string_view text = message.text;
  // The size is checked before parsing, so that an oversized state costs no parse.
  if (message.replay->parts.size() > maxReplay) return fail(Error::ProviderStateTooLarge);
  const auto parts = json::parse(message.replay->parts);
  if (!parts || !parts->array()) return invalid;
  // One flag for each call of the message. It catches a call named twice and shows at the end
  // which calls no part has named.
  std::vector<bool> written(message.calls.size());
  // The end of the text written so far. Text parts must follow each other without overlap, so it
  // only moves forward.
  std::size_t cursor = 0;
  for (const json::Value& part : *parts->array()) {
    const json::Value* providerOptions = part.find("providerOptions");
    if (providerOptions && !isObjectOfObjects(*providerOptions)) return invalid;
    const std::string* type = json::stringMember(part, "type");
    if (!type) return invalid;
    if (*type == "text") {
      const json::Value* offset = part.find("offset");
      const json::Value* length = part.find("length");
      // A missing or unusable offset becomes one more than the text's size, which the range check
      // below rejects. The length is treated the same way.
      const std::uint64_t from =
          offset ? offset->unsignedInteger().value_or(text.size() + 1) : text.size() + 1;
      const std::uint64_t size =
          length ? length->unsignedInteger().value_or(text.size() + 1) : text.size() + 1;
      // The offset is tested first, so the subtraction cannot wrap, and offset plus length is
      // never computed unchecked. With 10 bytes of text, offset 8 and length 3 fail because only 2
      // bytes are left.
      if (from > text.size() || size > text.size() - from || from < cursor) return invalid;
      // Text may be skipped only if it is a blank line between two parts. In "Hello\n\nBye" the
      // parts 0+5 and 7+3 pass, as bytes 5 and 6 are the two newlines; a first part starting at 7
      // fails, for it would lose what stands before it.
      if (from != cursor && (cursor == 0 || text.substr(cursor, from - cursor) != "\n\n")) return invalid;
      w_.beginObject().member("type", "text").member("text", text.substr(from, size));
      if (providerOptions) w_.member("providerOptions", *providerOptions);
      w_.endObject();
      cursor = from + size;
    } else if (*type == "reasoning" || *type == "custom") {
      const std::string_view member = *type == "custom" ? "kind" : "text";
      const std::string* value = json::stringMember(part, member);
      // A custom part has no content besides its provider options, so they are required there; for
      // reasoning they may be absent.
      if (!value || (*type == "custom" && !providerOptions)) return invalid;
      w_.beginObject().member("type", *type).member(member, *value);
      if (providerOptions) w_.member("providerOptions", *providerOptions);
      w_.endObject();
    } else if (*type == "tool-call") {
      const std::string* id = json::stringMember(part, "toolCallId");
      // The part gives only the id and the options. Name and arguments come from the message's own
      // call, so a part whose call is gone cannot be written.
      const auto call = id ? std::ranges::find(message.calls, *id, &ToolCall::id) : message.calls.end();
      if (call == message.calls.end()) return invalid;
      const auto index = static_cast<std::size_t>(call - message.calls.begin());
      if (written[index]) return invalid;
      written[index] = true;
      writeCall(*call, providerOptions);
    } else {
      return invalid;
    }
  }
  // The rest of the text that no part covers, or all of it when there were no text parts.
  if (cursor < text.size()) writeText(text.substr(cursor));
  // Calls that no part named still have to be sent, or their results later in the prompt would
  // answer a call that is not there.
  for (std::size_t i = 0; i < written.size(); ++i) {
    if (!written[i]) writeCall(message.calls[i], nullptr);
  }
  return {};
}

// The id goes through the same map as in writeToolRun, which keeps a call and its result paired.
void Encoder::writeCall(const ToolCall& call, const json::Value* providerOptions) {
  w_.beginObject()
      .member("type", "tool-call")
      .member("toolCallId", ids_[call.id])
      .member("toolName", call.name);
  // Copied in as it stands, so the arguments must already be valid JSON or the whole body breaks.
  w_.key("input").raw(call.arguments);
  if (providerOptions) w_.member("providerOptions", *providerOptions);
  w_.endObject();
}

// Writes one tool message with a result for each message of the run. Tool outputs carry text only,
// so the images of all results follow in a single user message, in the order of the results.
void Encoder::writeToolRun(Messages run) {
  w_.beginObject().member("role", "tool").key("content").beginArray();
  bool images = false;
  for (const ModelMessage* message : run) {
    w_.beginObject().member("type", "tool-result").member("toolCallId", ids_[message->callId]);
    w_.member("toolName", message->toolName.empty() ? "unknown" : message->toolName).key("output");
    writeToolOutput(*message);
    w_.endObject();
    images = images || !resultImages(*message).empty();
  }
  w_.endArray().endObject();
  if (!images) return;
  w_.beginObject().member("role", "user").key("content").beginArray();
  writeText("Attached image(s) from the tool result.");
  for (const ModelMessage* message : run) {
    for (const ToolImage& image : resultImages(*message))
      writeImage(image.mediaType, image.base64 ? *image.base64 : "");
  }
  w_.endArray().endObject();
}

void Encoder::writeToolOutput(const ModelMessage& message) {
  const bool failed = message.isError == true;
  w_.beginObject();
  // Denial is looked for in failed results only; a successful result that happens to read like one
  // stays ordinary output.
  if (failed && isToolDenial(message.text)) {
    w_.member("type", "execution-denied").member("reason", message.text);
  } else if (message.hasToolResult && !message.resultImages.empty()) {
    w_.member("type", "content").key("value").beginArray();
    // The content form has no type for errors, so the failure is told in the text itself.
    writeText(failed ? "Tool error: " + message.text : message.text);
    w_.endArray();
  } else {
    w_.member("type", failed ? "error-text" : "text").member("value", message.text);
  }
  w_.endObject();
}

// The array is written even when no tool was selected.
void Encoder::writeTools(const ToolSelection& tools) {
  w_.key("tools").beginArray();
  for (const ToolDeclaration* tool : tools) {
    w_.beginObject().member("type", "function").member("name", tool->name);
    w_.member("description", toolSchema::clippedText(tool->description)).key("inputSchema");
    writeSchema(w_, *tool);
    w_.endObject();
  }
  w_.endArray();
}

Result<> Encoder::writeProviderOptions() {
  const std::vector<std::string>& upstream = options_.upstreamProviders;
  // Ultrafast is served through openai alone, so a strict list of upstreams without openai
  // contradicts it and fails. A list that is a mere preference is overridden instead.
  const bool onlyOthers =
      options_.upstreamOnly && !upstream.empty() && std::ranges::find(upstream, "openai") == upstream.end();
  if (options_.ultrafast && onlyOthers) return fail(Error::UltrafastProviderRestricted);

  const bool explicitCache = cache_ == CacheStyle::openai;
  // Automatic caching gives way only to OpenAI's explicit mode. Anthropic and Bedrock requests get
  // it together with their marks.
  const bool autoCache = options_.promptCaching && !explicitCache;
  const auto compaction =
      options_.compactContext ? modelIds::compactionStyle(request_.model.model) : std::nullopt;
  const bool trigger = compaction == modelIds::CompactionStyle::openai;
  const bool gatewayPart = options_.ultrafast || options_.fast || !upstream.empty() || autoCache;
  const bool openaiPart = options_.ultrafast || explicitCache || trigger;
  // Asks whether the option is set, not whether it is true: an explicit false is sent as well.
  const bool xaiPart = options_.parallelToolCalls && request_.model.model.starts_with("xai/");
  // Returns before the key is written, so a request without any of these settings has no
  // providerOptions member.
  if (!gatewayPart && !openaiPart && !compaction && !xaiPart) return {};

  w_.key("providerOptions").beginObject();
  if (gatewayPart) {
    w_.key("gateway").beginObject();
    // Ultrafast wins when both speeds are asked for.
    if (options_.fast && !options_.ultrafast) w_.member("speed", "fast");
    if (autoCache) w_.member("caching", "auto");
    if (options_.ultrafast) {
      w_.key("only").beginArray().value("openai").endArray();
    } else if (!upstream.empty()) {
      w_.key(options_.upstreamOnly ? "only" : "order").beginArray();
      for (const std::string& name : upstream) w_.value(name);
      w_.endArray();
    }
    w_.endObject();
  }
  if (openaiPart) {
    w_.key("openai").beginObject();
    if (options_.ultrafast) w_.member("serviceTier", "ultrafast");
    if (explicitCache) w_.key("promptCacheOptions").beginObject().member("mode", "explicit").endObject();
    if (trigger) w_.member("compactionTrigger", true);
    w_.endObject();
  }
  if (compaction == modelIds::CompactionStyle::anthropic) {
    w_.key("anthropic")
        .beginObject()
        .key("compaction")
        .beginObject()
        .member("type", "summarize")
        .endObject()
        .endObject();
  }
  if (xaiPart)
    w_.key("xai").beginObject().member("parallelToolCalls", *options_.parallelToolCalls).endObject();
  w_.endObject();
  return {};
}

}  // namespace

Result<std::string> encodeRequest(const ModelCallRequest& request) {
  TRY(checkPrompt(request));
  TRY(request.control.check());
  const auto& format = request.options.responseFormat;
  // Verified images and a response format come together or not at all; either one alone is an
  // error.
  if (!request.verifiedImages.empty() && !format) return fail(Error::MissingStructuredResponseFormat);
  if (format && request.verifiedImages.empty()) return fail(Error::StructuredResponseRequiresVerifiedImages);
  if (format && !format->schema.object()) return fail(Error::InvalidStructuredResponseSchema);
  // Owns the list that the checks, the id map and the encoder all work on. Using the same messages
  // throughout ensures that each id written was seen when the map was built.
  const VisibleHistory history(request);
  TRY(checkToolHistory(history.messages()));
  const ToolSelection tools = TRY(selectTools(request, true));
  const ToolCallIdMap ids = TRY(ToolCallIdMap::build(history.messages()));
  std::string body = emptyBody(request);
  TRY(Encoder(body, request, history.messages(), ids).encode(tools));
  return body;
}

}  // namespace tarv::gateway
