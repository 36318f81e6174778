/*
 * Writes a model call as the JSON body of a chat completions request. encodeRequest checks the
 * request, picks the visible messages and the tools, and maps the call ids; an Encoder then writes
 * the body from front to back. On the way, neighbouring messages of one role are joined, and
 * images from tool results are held back until a user message can carry them. What was begun last
 * and which images still wait is the state that the writing methods share, so they depend on the
 * order of the messages.
 */
#include <fmt/format.h>

#include "engine/conversation/tool_schema.h"
#include "engine/providers/chat_completions.h"
#include "engine/providers/chat_replay.h"

namespace tarv::openaiChat {
namespace {

using namespace providers;

// Mistral refuses a user message right behind a tool's result.
constexpr std::string_view betweenToolAndUser = "Noted.";

// The names stand in the order of the enum, whose value is the index: a change to Role has to be
// made here too.
std::string_view roleName(Role role) {
  constexpr std::string_view names[] = {"system", "user", "assistant", "tool"};
  return names[static_cast<std::size_t>(role)];
}

// Puts a blank line between texts that say something: "a", "" and "b" become "a", a blank line,
// "b".
std::string joinedTexts(Messages said) {
  std::string text;
  for (const ModelMessage* message : said) {
    if (!text.empty() && !message->text.empty()) text += "\n\n";
    text += message->text;
  }
  return text;
}

// Made for one body and used once. It refers to the request and the ids, which have to outlive it.
class Encoder {
 public:
  Encoder(std::string& body, const ModelCallRequest& request, Messages messages, const ToolCallIdMap& ids)
      : w_(body), request_(request), messages_(messages), ids_(ids) {}

  Result<> encode(const WireOptions& options, const ToolSelection& tools);

 private:
  Result<> writeMessages();
  Result<> writeUser(Messages said);
  Result<> writeAssistant(Messages said);
  void writeCalls(const ModelMessage& message, const std::vector<json::Value>& extras);
  void writeToolResult(const ModelMessage& message);
  void writeTools(const ToolSelection& tools, bool sendToolChoice);
  void begin(Role role);
  void writeText(std::string_view text) {
    if (!text.empty()) w_.beginObject().member("type", "text").member("text", text).endObject();
  }
  void writeImage(std::string_view mediaType, std::string_view base64);
  void writeToolImages();

  BodyWriter w_;
  const ModelCallRequest& request_;
  const Messages messages_;
  const ToolCallIdMap& ids_;
  // The role of the message begun last; begin() needs it to see a user message coming right behind
  // a tool's.
  Role last_ = Role::system;
  // Tool messages can't hold images: they follow the last of a run, in a user message.
  std::vector<const ModelMessage*> withImages_;
};

Result<> Encoder::encode(const WireOptions& options, const ToolSelection& tools) {
  w_.beginObject().member("model", request_.model.model).member("stream", true);
  // Asks for a chunk with the token counts at the end of the stream.
  w_.key("stream_options").beginObject().member("include_usage", true).endObject();
  w_.key("messages").beginArray();
  // One system message, at the beginning: many models' templates take no other.
  if (const std::string system = joinedInstructions(request_); !system.empty())
    w_.beginObject().member("role", "system").member("content", system).endObject();
  TRY(writeMessages());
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

// Neighbours of one role go out as one message: the templates of many models refuse two in a row.
Result<> Encoder::writeMessages() {
  // Leaving these out also lets their neighbours meet: two user messages with an empty answer
  // between them go out as one.
  const auto saysNothing = [](const ModelMessage& m) {
    return m.role == Role::assistant && m.text.empty() && m.calls.empty() && !m.replay;
  };
  // Messages of one role, read but not yet written.
  std::vector<const ModelMessage*> run;
  const auto writeRun = [&]() -> Result<> {
    // An empty run counts as the user's, so that images still waiting at the end get a message of
    // their own. Before an assistant's run, they go out first, in a user message without other
    // text.
    const bool users = run.empty() || run[0]->role == Role::user;
    if (!withImages_.empty() || (users && !run.empty())) TRY(writeUser(users ? Messages(run) : Messages()));
    if (!users) TRY(writeAssistant(run));
    run.clear();
    return {};
  };
  for (const ModelMessage* message : messages_) {
    if (saysNothing(*message)) continue;
    if (message->role == Role::tool) {
      // An empty run is not written here: that would put the waiting images between two tool
      // results.
      if (!run.empty()) TRY(writeRun());
      writeToolResult(*message);
      continue;
    }
    if (!run.empty() && run[0]->role != message->role) TRY(writeRun());
    run.push_back(message);
  }
  // Writes the last run, and images for which no later message came.
  return writeRun();
}

// Opens a message and stops behind the key of its content: the caller has to write the value and
// end the object.
void Encoder::begin(Role role) {
  if (role == Role::user && last_ == Role::tool) {
    // Tool, user becomes tool, assistant, user. The inner call sets last_ to assistant and does
    // not come back here.
    begin(Role::assistant);
    w_.value(betweenToolAndUser);
    if (request_.options.reasoningInEveryAnswer) w_.member("reasoning_content", "");
    w_.endObject();
  }
  last_ = role;
  w_.beginObject().member("role", roleName(role)).key("content");
}

// What the user's side says: the images of the tool results before, then the user.
Result<> Encoder::writeUser(Messages said) {
  // Fetched before the message is begun, as the form of the content depends on whether there is
  // any image.
  std::vector<std::vector<WireImage>> images;
  bool anyImage = !withImages_.empty();
  for (const ModelMessage* message : said) {
    images.push_back(TRY(messageImages(*message, request_, messages_)));
    anyImage = anyImage || !images.back().empty();
  }
  begin(Role::user);
  // Without images the content is a plain text, otherwise a list of parts.
  if (!anyImage) {
    w_.value(joinedTexts(said)).endObject();
    return {};
  }
  w_.beginArray();
  writeToolImages();
  for (std::size_t i = 0; i < said.size(); ++i) {
    writeText(said[i]->text);
    for (const WireImage& image : images[i]) writeImage(image.mediaType, image.base64);
  }
  w_.endArray().endObject();
  return {};
}

// Joins the texts of a run into one answer; calls and replay are taken from its last message.
Result<> Encoder::writeAssistant(Messages said) {
  const ModelMessage& last = *said.back();  // only it can have calls
  Replay replay;
  if (last.replay) replay = TRY(parseReplay(last.replay->parts));
  // Reasoning that doesn't belong to exactly these calls is dropped as a whole.
  if (!replay.fits(last.calls)) replay = {};
  const std::string text = joinedTexts(said);
  begin(Role::assistant);
  // An answer that consists of calls alone has null as its content.
  text.empty() ? w_.null() : w_.value(text);
  bool reasons = false;
  for (const json::Member& member : replay.members) {
    w_.member(member.key, member.value);
    reasons = reasons || member.key == "reasoning_content";
  }
  // Added when the replay brought none, so that the key doesn't appear twice.
  if (!reasons && request_.options.reasoningInEveryAnswer) w_.member("reasoning_content", "");
  if (!last.calls.empty()) writeCalls(last, replay.extras);
  w_.endObject();
  return {};
}

void Encoder::writeCalls(const ModelMessage& message, const std::vector<json::Value>& extras) {
  w_.key("tool_calls").beginArray();
  for (std::size_t i = 0; i < message.calls.size(); ++i) {
    const ToolCall& call = message.calls[i];
    // The result of the call takes its id from the same map, which is how the two find each other.
    w_.beginObject().member("id", ids_[call.id]).member("type", "function").key("function");
    w_.beginObject().member("name", sentToolName(call.name)).member("arguments", call.arguments).endObject();
    // There may be fewer extras than calls, and null marks a call that had none.
    if (i < extras.size() && !extras[i].isNull()) w_.member("extra_content", extras[i]);
    w_.endObject();
  }
  w_.endArray();
}

void Encoder::writeToolResult(const ModelMessage& message) {
  begin(Role::tool);
  w_.value(message.text).member("tool_call_id", ids_[message.callId]).endObject();
  // Noted for the next user message that is written; the result itself carries just the text.
  if (!resultImages(message).empty()) withImages_.push_back(&message);
}

void Encoder::writeImage(std::string_view mediaType, std::string_view base64) {
  w_.beginObject().member("type", "image_url").key("image_url").beginObject().key("url");
  w_.encoded(dataUrlPrefix(mediaType), base64);
  w_.endObject().endObject();
}

// Must be called inside the open list of a user's content. The sentence before the images tells
// the model where they come from.
void Encoder::writeToolImages() {
  if (withImages_.empty()) return;
  std::size_t count = 0;
  for (const ModelMessage* message : withImages_) count += message->resultImages.size();
  const std::string& tool = withImages_[0]->toolName;
  // One result with two images from "shot" gives: The tool "shot" returned 2 image(s). Two results
  // with one and two images give: Tool results returned 3 image(s).
  writeText(withImages_.size() == 1
                ? fmt::format("The tool \"{}\" returned {} image(s).", tool.empty() ? "unknown" : tool, count)
                : fmt::format("Tool results returned {} image(s).", count));
  for (const ModelMessage* message : withImages_) {
    for (const ToolImage& image : message->resultImages)
      writeImage(image.mediaType, image.base64 ? *image.base64 : "");
  }
  // Emptied, or the next user message would send them again.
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
  // A request for the vision tool alone forces a call, even if the tool choice itself doesn't ask
  // for one.
  const bool required =
      request_.options.visionTool == VisionTool::only || request_.options.toolChoice == ToolChoice::required;
  if (sendToolChoice) w_.member("tool_choice", required ? "required" : "auto");
  w_.member("parallel_tool_calls", request_.options.parallelToolCalls);
}

}  // namespace

// The checks come first, so a request that can't be sent fails before any of the body is written.
Result<std::string> encodeRequest(const ModelCallRequest& request, const WireOptions& options) {
  TRY(checkCallRequest(request, options.effortFound));
  // Has to live until the body is done: the encoder works on its messages.
  const VisibleHistory history(request);
  TRY(checkPendingCalls(history.messages()));
  const ToolSelection tools = TRY(selectTools(request));
  // Built from the same messages that are written, so a call and its result get the same short id.
  const ToolCallIdMap ids = ToolCallIdMap::buildShort(history.messages());
  std::string body = emptyBody(request);
  TRY(Encoder(body, request, history.messages(), ids).encode(options, tools));
  return body;
}

}  // namespace tarv::openaiChat
