/*
 * Writes a model call as the JSON body of an OpenAI Responses request. encodeRequest checks the
 * request, picks the visible messages and tools, and writes the members in order into one string.
 * For the input, the tool calls of the messages are checked first and their ids mapped; then an
 * ItemWriter turns each message into items, sharing that map so that a call and its result carry
 * the same id. An earlier answer with a replay is rebuilt from its text and the places noted in
 * the replay. filterReplay stands apart and cuts a stored replay down to its text or its
 * reasoning.
 */
#include "engine/conversation/tool_schema.h"
#include "engine/providers/responses.h"

namespace tarv::openaiResponses {
namespace {

using namespace providers;

// Counted for each message, not over the whole history.
constexpr std::size_t maxCalls = 128;
constexpr std::size_t maxId = 1024;
// 4 << 20 is 4,194,304 bytes, the same bound that the decoder puts on the arguments of a call it
// receives.
constexpr std::size_t maxArguments = 4 << 20;

// Writes messages into an input array that the caller has opened and will close. The writer,
// request and id map are held by reference and must outlive it.
class ItemWriter {
 public:
  ItemWriter(BodyWriter& w, const ModelCallRequest& request, Messages messages, const ToolCallIdMap& ids)
      : w_(w), request_(request), messages_(messages), ids_(ids) {}

  Result<> write(const ModelMessage& message) {
    switch (message.role) {
      case Role::user:
        return writeUser(message);
      case Role::assistant:
        return writeAssistant(message);
      case Role::tool:
        writeToolResult(message);
        [[fallthrough]];
      // Messages of other roles write nothing here; the instructions go in as a system item in
      // encodeRequest.
      default:
        return {};
    }
  }

 private:
  Result<> writeUser(const ModelMessage& message);
  Result<> writeAssistant(const ModelMessage& message);
  Result<> writeReplay(std::string_view text, std::string_view parts);
  void writeOutput(std::string_view text, std::string_view phase);
  void writeToolResult(const ModelMessage& message);
  void writeText(std::string_view text) {
    w_.beginObject().member("type", "input_text").member("text", text).endObject();
  }

  BodyWriter& w_;
  const ModelCallRequest& request_;
  const Messages messages_;
  const ToolCallIdMap& ids_;
};

// An error while the images are gathered leaves the object half written, so the body must be
// dropped when this fails.
Result<> ItemWriter::writeUser(const ModelMessage& message) {
  w_.beginObject().member("role", "user").key("content").beginArray();
  if (!message.text.empty()) writeText(message.text);
  for (const WireImage& image : TRY(messageImages(message, request_, messages_))) {
    w_.beginObject().member("type", "input_image").member("detail", "auto").key("image_url");
    w_.encoded(dataUrlPrefix(image.mediaType), image.base64);
    w_.endObject();
  }
  w_.endArray().endObject();
  return {};
}

// The replay takes the place of the plain text, never of the calls: it may hold only reasoning and
// messages, so the calls are written from the message in either case.
Result<> ItemWriter::writeAssistant(const ModelMessage& message) {
  if (message.replay) {
    TRY(writeReplay(message.text, message.replay->parts));
  } else if (!message.text.empty()) {
    writeOutput(message.text, {});
  }
  for (const ToolCall& call : message.calls) {
    w_.beginObject().member("type", "function_call").member("call_id", ids_[call.id]);
    w_.member("name", sentToolName(call.name)).member("arguments", call.arguments).endObject();
  }
  return {};
}

void ItemWriter::writeOutput(std::string_view text, std::string_view phase) {
  w_.beginObject().member("type", "message").member("role", "assistant").member("status", "completed");
  w_.key("content").beginArray().beginObject().member("type", "output_text").member("text", text);
  w_.key("annotations").beginArray().endArray().endObject().endArray();
  if (!phase.empty()) w_.member("phase", phase);
  w_.endObject();
}

// The answer's items as they came: reasoning whole, messages as pieces of the text.
Result<> ItemWriter::writeReplay(std::string_view text, std::string_view parts) {
  const auto invalid = fail(Error::InvalidProviderState);
  // The size is tested before parsing, so an oversized replay costs no parse.
  if (parts.size() > maxReplay) return fail(Error::ProviderStateTooLarge);
  const auto replay = json::parse(parts);
  if (!replay || !replay->array()) return invalid;
  bool placed = false;
  std::size_t end = 0;
  std::string_view wholePhase;  // of an answer that is one message
  for (const json::Value& item : *replay->array()) {
    const std::string_view type = json::textMember(item, "type");
    if (type == "reasoning") {
      w_.value(item);
      continue;
    }
    if (type != "message") return invalid;
    const json::Value* given = item.find("phase");
    // A null phase counts as none and an unknown word is dropped below, but a phase of another
    // type makes the replay invalid.
    if (given && !given->isNull() && !given->string()) return invalid;
    std::string_view phase = json::textMember(item, "phase");
    if (phase != "commentary" && phase != "final_answer") phase = {};

    const json::Value* offset = item.find("offset");
    const json::Value* length = item.find("length");
    // A message without a place stands for the whole answer and carries only its phase. It can't
    // be mixed with placed messages, and several of them must name the same phase.
    if (!offset && !length) {
      if (placed || phase.empty() || (!wholePhase.empty() && wholePhase != phase)) return invalid;
      wholePhase = phase;
      continue;
    }
    // A missing or malformed offset becomes one past the end of the text, 6 for a text of 5 bytes,
    // which the range test below always refuses.
    const std::uint64_t from = offset ? offset->unsignedInteger().value_or(text.size() + 1) : text.size() + 1;
    const std::uint64_t size = length ? length->unsignedInteger().value_or(0) : 0;
    // The offset is tested first and then subtracted, since from + size could overflow with
    // numbers taken from the replay.
    const bool inside = size > 0 && from <= text.size() && size <= text.size() - from;
    if (!inside || !wholePhase.empty()) return invalid;
    // The first message must start at 0 and each later one right after a blank line. For
    // "Hi\n\nBye" the places are 0 with length 2 and 4 with length 3: end is 2, so the next offset
    // must be 4.
    if (placed ? from != end + 2 || text.substr(end, 2) != "\n\n" : from != 0) return invalid;
    writeOutput(text.substr(from, size), phase);
    placed = true;
    end = from + size;
  }
  // Without placed messages the whole text is one message, written after the reasoning. This is
  // also the way of a replay that is an empty array.
  if (!placed) {
    if (!text.empty()) writeOutput(text, wholePhase);
    return {};
  }
  // Only trailing line breaks may be left over. Any other rest means that the places don't belong
  // to this text.
  const std::string_view rest = text.substr(end);
  return rest.empty() || rest == "\n" || rest == "\n\n" ? Result<>() : invalid;
}

// Without images the output is a plain string; with images it is an array of parts, in which the
// text comes first and is left out when empty.
void ItemWriter::writeToolResult(const ModelMessage& message) {
  w_.beginObject()
      .member("type", "function_call_output")
      .member("call_id", ids_[message.callId])
      .key("output");
  const std::vector<ToolImage>& images = resultImages(message);
  if (images.empty()) {
    w_.value(message.text).endObject();
    return;
  }
  const std::string text = (message.isError == true ? "Tool error: " : "") + message.text;
  w_.beginArray();
  if (!text.empty()) writeText(text);
  for (const ToolImage& image : images) {
    w_.beginObject().member("type", "input_image").key("image_url");
    w_.encoded(dataUrlPrefix(image.mediaType), image.base64 ? *image.base64 : "");
    w_.endObject();
  }
  w_.endArray().endObject();
}

// Runs over all messages before the first item is written, so that a bad call is found early.
// Names and ids must be 1 to 1024 bytes long.
Result<> checkCalls(Messages messages) {
  json::Document json;
  for (const ModelMessage* message : messages) {
    if (message->calls.size() > maxCalls) return fail(Error::ToolCallLimitExceeded);
    for (const ToolCall& call : message->calls) {
      const bool named =
          !call.id.empty() && call.id.size() <= maxId && !call.name.empty() && call.name.size() <= maxId;
      if (!named) return fail(Error::ToolCallLimitExceeded);
      if (call.arguments.size() > maxArguments) return fail(Error::ToolArgumentsTooLarge);
      // Calls that the provider ran itself are spared the JSON check, but not the limits on names,
      // ids and size.
      if (!call.providerExecuted && !checkArguments(json, call.arguments, json::maxDepth)) {
        return fail(Error::InvalidToolArguments);
      }
    }
  }
  return {};
}

}  // namespace

// Writes only the elements: the caller opens and closes the array. The map is built from all the
// messages before the first one is written, so each id is looked up in one finished map.
Result<> writeInputItems(BodyWriter& w, const ModelCallRequest& request, Messages messages) {
  TRY(checkCalls(messages));
  const ToolCallIdMap ids = TRY(ToolCallIdMap::build(messages));
  ItemWriter writer(w, request, messages, ids);
  for (const ModelMessage* message : messages) TRY(writer.write(*message));
  return {};
}

void writeTools(BodyWriter& w, const ToolSelection& tools) {
  w.key("tools").beginArray();
  for (const ToolDeclaration* tool : tools) {
    w.beginObject().member("type", "function").member("name", tool->name);
    if (!tool->description.empty()) w.member("description", toolSchema::clippedText(tool->description));
    w.key("parameters");
    writeSchema(w, *tool);
    w.member("strict", false).endObject();
  }
  w.endArray();
}

// The checks come before any writing. The writer fills body in place, so body is whole only after
// the last endObject.
Result<std::string> encodeRequest(const ModelCallRequest& request, const WireOptions& options) {
  TRY(checkCallRequest(request, options.effortFound));
  const VisibleHistory history(request);
  const ToolSelection tools = TRY(selectTools(request));

  std::string body = emptyBody(request);
  BodyWriter w(body);
  w.beginObject().member("model", request.model.model).member("stream", true).member("store", false);
  w.key("input").beginArray();
  // Instructions are joined into one system item at the head of the input; without any, no item is
  // written.
  if (const std::string system = joinedInstructions(request); !system.empty()) {
    w.beginObject().member("role", "system").key("content").beginArray();
    w.beginObject().member("type", "input_text").member("text", system).endObject().endArray().endObject();
  }
  TRY(writeInputItems(w, request, history.messages()));
  w.endArray();
  // The choice of tool and the parallel calls are written only along with tools.
  if (!tools.empty()) {
    writeTools(w, tools);
    // A request whose vision tool is the only one allowed must call it, whatever toolChoice says.
    const bool required =
        request.options.visionTool == VisionTool::only || request.options.toolChoice == ToolChoice::required;
    if (options.sendToolChoice) w.member("tool_choice", required ? "required" : "auto");
    w.member("parallel_tool_calls", request.options.parallelToolCalls);
  }
  // With "store" false the provider keeps no reasoning, so it is asked for in encrypted form. The
  // decoder keeps those items for the replay, and writeReplay sends them back unchanged.
  if (options.reasons) w.key("include").beginArray().value("reasoning.encrypted_content").endArray();
  if (const auto& format = request.options.responseFormat) {
    w.key("text")
        .beginObject()
        .key("format")
        .beginObject()
        .member("type", "json_schema")
        .member("name", format->name);
    if (!format->description.empty()) w.member("description", format->description);
    w.member("schema", format->schema).member("strict", true).endObject().endObject();
  }
  w.member("max_output_tokens", request.options.maxOutputTokens);
  writeFields(w, options.fields);
  w.endObject();
  return body;
}

// Gives the replay with only the wanted kinds of item, or nothing when none is left. For one
// reasoning item and two messages, keepReasoning alone leaves an array of one.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay, const std::vector<ToolCall>&,
                                                bool keepText, bool keepReasoning) {
  const auto invalid = fail(Error::InvalidProviderState);
  // Tested before the shortcuts, so a gateway's replay is refused even when everything is to be
  // kept.
  if (replay.source.provider.kind == ProviderKind::gateway) return invalid;
  if (keepText && keepReasoning) return replay.parts;
  if (!keepText && !keepReasoning) return std::nullopt;
  if (replay.parts.size() > maxReplay) return fail(Error::ProviderStateTooLarge);
  const auto items = json::parse(replay.parts);
  if (!items || !items->array()) return invalid;
  json::Array kept;
  for (const json::Value& item : *items->array()) {
    const std::string_view type = json::textMember(item, "type");
    if (type != "reasoning" && type != "message") return invalid;
    if (type == "reasoning" ? keepReasoning : keepText) kept.push_back(item);
  }
  if (kept.empty()) return std::nullopt;
  // When nothing was dropped, the stored text is returned as it was instead of being written anew.
  if (kept.size() == items->array()->size()) return replay.parts;
  return json::toText(std::move(kept));
}

}  // namespace tarv::openaiResponses
