// The stream of an Anthropic Messages call: numbered content blocks between message_start and message_stop.
#include "engine/providers/call_ids.h"
#include "engine/providers/messages.h"

namespace tarv::anthropicMessages {
namespace {

using namespace providers;
using json::Kind;

constexpr std::size_t maxBlocks = 1024;
constexpr std::size_t maxCalls = 128;
constexpr std::size_t maxId = 256;
constexpr std::size_t maxArguments = 1 << 20;
constexpr std::size_t maxContent = 8 << 20;
constexpr std::size_t maxFailure = 65536;

constexpr StreamRules rules{.malformed = Error::MalformedMessagesEvent};

enum class BlockKind : std::uint8_t { text, toolUse, thinking, redactedThinking, other };

struct Block {
  BlockKind kind;
  std::size_t item = 0;  // of its call or thinking
  bool open = true;
};

struct Thinking {
  std::string text;
  std::string signature;
  bool redacted = false;
};

struct PendingCall {
  std::string id;
  std::string providerId;
  std::string name;
  std::string arguments;
  std::string input;  // what the block began with, if it was more than {}
};

ProviderErrorKind errorKind(std::string_view type) {
  using enum ProviderErrorKind;
  constexpr std::pair<std::string_view, ProviderErrorKind> kinds[] = {
      {"invalid_request_error", invalidRequest}, {"authentication_error", unauthorized},
      {"permission_error", forbidden},           {"request_too_large", requestTooLarge},
      {"rate_limit_error", rateLimited},         {"api_error", serverError},
      {"overloaded_error", serverError},         {"timeout_error", gatewayTimeout},
  };
  const auto found = std::ranges::find(kinds, type, &std::pair<std::string_view, ProviderErrorKind>::first);
  return found == std::end(kinds) ? providerError : found->second;
}

FinishReason finishReason(std::string_view reason) {
  if (reason == "end_turn" || reason == "stop_sequence") return FinishReason::stop;
  if (reason == "max_tokens") return FinishReason::length;
  if (reason == "refusal") return FinishReason::contentFilter;
  if (reason == "tool_use") return FinishReason::toolCalls;
  return FinishReason::providerError;
}

// A member that must be a text where it is present.
Result<std::string_view> textOr(Field value, std::string_view absent) {
  if (!value.exists()) return absent;
  const auto text = value.text();
  if (!text) return fail(Error::InvalidEvent);
  return *text;
}

class Decoder {
 public:
  Decoder(EventStream& stream, const ModelCallRequest& request)
      : stream_(stream),
        request_(request),
        format_(request.options.responseFormat ? &request.options.responseFormat->name : nullptr),
        contentLimit_(std::min<std::uint64_t>(request.answerLimit.value_or(maxContent), maxContent)),
        ids_(request.messages) {}

  enum class State : std::uint8_t { beforeMessage, inMessage, stopped, failed };

  Result<> event(Field event, std::string_view data);
  State state() const { return state_; }
  ProviderFailure takeFailure() { return std::move(failure_); }
  Result<ModelReply> reply();

 private:
  Result<> messageStart(Field message);
  Result<> blockStart(Field event);
  Result<> startToolUse(Field block);
  Result<> startThinking(Field block, bool redacted);
  Result<> blockDelta(Field event);
  Result<> messageDelta(Field event);
  Result<> readUsage(Field usage);
  Result<Block*> openBlock(Field event);
  Result<> appendText(std::string_view text);
  Result<> appendReplay(std::string& to, std::string_view text);
  Result<> checkFinish() const;
  std::string replay() const;

  EventStream& stream_;
  const ModelCallRequest& request_;
  const std::string* const format_;  // the tool whose input is the structured answer
  const std::uint64_t contentLimit_;
  ToolCallIdRegistry ids_;

  State state_ = State::beforeMessage;
  std::vector<Block> blocks_;
  std::vector<PendingCall> calls_;
  std::vector<Thinking> thinking_;
  std::size_t replayBytes_ = 0;
  std::string text_;
  std::string id_;
  std::string model_;
  std::optional<std::uint64_t> input_, output_, cacheRead_, cacheWrite_;
  std::optional<std::string> stopReason_;  // as kept
  FinishReason finish_ = FinishReason::other;
  ProviderFailure failure_;
};

Result<> Decoder::event(Field event, std::string_view data) {
  const auto type = event["type"].text();
  if (!type) return fail(Error::InvalidEvent);
  if (*type == "error") {
    failure_.kind = errorKind(event["error"]["type"].text().value_or(""));
    failure_.message = data.size() <= maxFailure ? data : "Provider error details exceeded the local limit";
    state_ = State::failed;
    return {};
  }
  if (*type == "message_start") {
    if (state_ != State::beforeMessage) return fail(Error::InvalidEvent);
    state_ = State::inMessage;
    return messageStart(event["message"]);
  }
  const bool delta = *type == "content_block_delta";
  const bool start = *type == "content_block_start";
  const bool stop = *type == "content_block_stop";
  const bool end = *type == "message_stop";
  if (!delta && !start && !stop && !end && *type != "message_delta") return {};  // ping, and what is new
  if (state_ != State::inMessage) return fail(Error::InvalidEvent);
  if (delta) return blockDelta(event);
  if (start) return blockStart(event);
  if (stop) {
    TRY(openBlock(event))->open = false;
  } else if (end) {
    state_ = State::stopped;
  } else {
    return messageDelta(event);
  }
  return {};
}

Result<> Decoder::messageStart(Field message) {
  if (!message.is(Kind::object)) return fail(Error::InvalidEvent);
  if (const Field id = message["id"]; id.given()) {
    if (!id.text() || id.text()->empty()) return fail(Error::InvalidEvent);
    if (id.text()->size() > maxId) return fail(Error::IdentityTooLarge);
    id_ = *id.text();
  }
  if (const Field model = message["model"]; model.given()) {
    if (!model.text()) return fail(Error::InvalidEvent);
    model_ = *model.text();
  }
  return readUsage(message["usage"]);
}

Result<> Decoder::readUsage(Field usage) {
  if (!usage.given()) return {};
  if (!usage.is(Kind::object)) return fail(Error::InvalidEvent);
  for (const auto& [name, count] : {std::pair{"input_tokens", &input_}, {"output_tokens", &output_}}) {
    const Field value = usage[name];
    if (value.given() && !value.count()) return fail(Error::InvalidEvent);
    if (value.given()) *count = value.count();
  }
  if (const auto count = usage["cache_read_input_tokens"].count()) cacheRead_ = count;
  if (const auto count = usage["cache_creation_input_tokens"].count()) cacheWrite_ = count;
  return {};
}

Result<> Decoder::blockStart(Field event) {
  if (event["index"].count() != blocks_.size()) return fail(Error::InvalidEvent);
  if (blocks_.size() == maxBlocks) return fail(Error::TooManyBlocks);
  const Field block = event["content_block"];
  const auto type = block["type"].text();
  if (!type) return fail(Error::InvalidEvent);
  if (*type == "tool_use") return startToolUse(block);
  if (*type == "thinking" || *type == "redacted_thinking") return startThinking(block, *type != "thinking");
  blocks_.push_back({*type == "text" ? BlockKind::text : BlockKind::other});
  if (*type == "text") return appendText(TRY(textOr(block["text"], "")));
  return {};
}

Result<> Decoder::startToolUse(Field block) {
  const Field id = block["id"];
  if (id.given() && !id.text()) return fail(Error::InvalidEvent);
  const auto name = block["name"].text();
  if (!name) return fail(Error::InvalidEvent);
  if (name->size() > maxToolName) return fail(Error::IdentityTooLarge);
  const bool expected =
      format_ ? *name == *format_ && calls_.empty() : request_.options.toolChoice != ToolChoice::none;
  if (!expected) return fail(Error::UnexpectedToolCall);
  if (calls_.size() == maxCalls) return fail(Error::TooManyTools);

  PendingCall call{.providerId = std::string(id.text().value_or("")), .name = std::string(*name)};
  if (call.providerId.size() > maxId) call.providerId.clear();
  call.id = ids_.assignId(call.providerId);
  const Field input = block["input"];
  if (input.exists() && !input.is(Kind::object)) return fail(Error::InvalidEvent);
  if (input.size() > 0) {
    call.input = json::toText(input.value());
    if (format_ && call.input.size() > contentLimit_) return fail(Error::ContentTooLarge);
    if (!format_ && call.input.size() > maxArguments) return fail(Error::ArgumentsTooLarge);
  }
  blocks_.push_back({BlockKind::toolUse, calls_.size()});
  calls_.push_back(std::move(call));
  if (!format_) stream_.send(stream::CallStarted{calls_.back().id, calls_.back().name, {}, {}});
  return {};
}

Result<> Decoder::startThinking(Field block, bool redacted) {
  blocks_.push_back({redacted ? BlockKind::redactedThinking : BlockKind::thinking, thinking_.size()});
  Thinking& thinking = thinking_.emplace_back();
  thinking.redacted = redacted;
  stream_.send(stream::ReasoningStarted{});
  if (redacted) {
    if (!block["data"].text()) return fail(Error::InvalidEvent);
    return appendReplay(thinking.text, *block["data"].text());
  }
  TRY(appendReplay(thinking.signature, TRY(textOr(block["signature"], ""))));
  const std::string_view text = TRY(textOr(block["thinking"], ""));
  TRY(appendReplay(thinking.text, text));
  if (!text.empty()) stream_.send(stream::ReasoningPiece{text});
  return {};
}

Result<Block*> Decoder::openBlock(Field event) {
  const auto index = event["index"].count();
  if (!index || *index >= blocks_.size() || !blocks_[*index].open) return fail(Error::InvalidEvent);
  return &blocks_[*index];
}

Result<> Decoder::blockDelta(Field event) {
  const Block& block = *TRY(openBlock(event));
  const Field delta = event["delta"];
  const auto type = delta["type"].text();
  if (!type) return fail(Error::InvalidEvent);
  struct Form {
    std::string_view type, member;
    BlockKind kind;
  };
  constexpr Form forms[] = {{"text_delta", "text", BlockKind::text},
                            {"input_json_delta", "partial_json", BlockKind::toolUse},
                            {"thinking_delta", "thinking", BlockKind::thinking},
                            {"signature_delta", "signature", BlockKind::thinking}};
  const auto form = std::ranges::find(forms, *type, &Form::type);
  if (form == std::end(forms) || block.kind == BlockKind::other) return {};
  const auto text = delta[form->member].text();
  if (block.kind != form->kind || !text) return fail(Error::InvalidEvent);

  if (form->kind == BlockKind::text) return appendText(*text);
  if (form->kind == BlockKind::toolUse) {
    std::string& arguments = calls_[block.item].arguments;
    if (format_) return appendBounded(arguments, *text, contentLimit_, Error::ContentTooLarge);
    TRY(appendBounded(arguments, *text, maxArguments, Error::ArgumentsTooLarge));
    if (!text->empty()) stream_.send(stream::ArgumentsPiece{*text});
    return {};
  }
  Thinking& thinking = thinking_[block.item];
  if (form->member == "signature") return appendReplay(thinking.signature, *text);
  TRY(appendReplay(thinking.text, *text));
  if (!text->empty()) stream_.send(stream::ReasoningPiece{*text});
  return {};
}

Result<> Decoder::appendText(std::string_view text) {
  TRY(appendBounded(text_, text, contentLimit_, Error::ContentTooLarge));
  if (!text.empty() && !format_) stream_.send(stream::TextPiece{text});
  return {};
}

Result<> Decoder::appendReplay(std::string& to, std::string_view text) {
  if (text.size() > maxReplay - replayBytes_) return fail(Error::ReplayTooLarge);
  replayBytes_ += text.size();
  to += text;
  return {};
}

Result<> Decoder::messageDelta(Field event) {
  const Field delta = event["delta"];
  if (delta.given() && !delta.is(Kind::object)) return fail(Error::InvalidEvent);
  if (const Field reason = delta["stop_reason"]; reason.given()) {
    if (!reason.text()) return fail(Error::InvalidEvent);
    std::string kept = keptFinishText(*reason.text());
    if (stopReason_ && *stopReason_ != kept) return fail(Error::InconsistentFinishReason);
    finish_ = finishReason(*reason.text());
    stopReason_ = std::move(kept);
  }
  return readUsage(event["usage"]);
}

Result<> Decoder::checkFinish() const {
  if (!stopReason_) return fail(Error::InvalidFinishReason);
  const bool called = !calls_.empty();
  if (finish_ == FinishReason::toolCalls && !called) return fail(Error::InconsistentFinishReason);
  if (!format_ && finish_ == FinishReason::stop) {
    if (called) return fail(Error::InconsistentFinishReason);
    if (request_.options.toolChoice == ToolChoice::required) return fail(Error::RequiredToolMissing);
  }
  for (const PendingCall& call : calls_) {
    if (!format_ && !isToolName(call.name)) return fail(Error::InvalidToolName);
    if (json::textNestsDeeperThan(call.arguments, maxJsonDepth)) return fail(Error::JsonTooDeep);
  }
  return {};
}

std::string Decoder::replay() const {
  std::string out;
  if (thinking_.empty()) return out;
  json::JsonWriter w(out);
  w.beginArray();
  for (const Thinking& thinking : thinking_) {
    w.beginObject();
    if (thinking.redacted) {
      w.member("type", "redacted_thinking").member("data", thinking.text);
    } else {
      w.member("type", "thinking").member("thinking", thinking.text).member("signature", thinking.signature);
    }
    w.endObject();
  }
  w.endArray();
  return out;
}

Result<ModelReply> Decoder::reply() {
  TRY(checkFinish());
  ModelReply reply;
  reply.replay = replay();
  if (reply.replay.size() > maxReplay) return fail(Error::ReplayTooLarge);
  reply.text = std::move(text_);
  for (PendingCall& call : calls_) {
    if (call.arguments.empty()) call.arguments = call.input.empty() ? "{}" : std::move(call.input);
    if (format_) {
      reply.text = std::move(call.arguments);
      continue;
    }
    ToolCall made{
        .id = std::move(call.id), .name = std::move(call.name), .arguments = std::move(call.arguments)};
    reply.calls.push_back(ids_.settled(std::move(made), std::move(call.providerId)));
  }
  reply.finish = format_ && finish_ == FinishReason::toolCalls ? FinishReason::stop : finish_;
  reply.rawFinish = *stopReason_;
  reply.generationId = std::move(id_);
  reply.servedModel = markIfSameName(request_.model.model, model_);
  // What the cache gave or took counts as input, too.
  for (const auto& count : {input_, cacheRead_, cacheWrite_}) {
    TokenUsage part;
    part.input = count;
    reply.usage.add(part);
  }
  reply.usage.output = output_;
  reply.usage.cacheRead = cacheRead_;
  reply.usage.cacheWrite = cacheWrite_;
  reply.completed = true;
  return reply;
}

}  // namespace

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request, const Secrets&) {
  EventStream stream(body, request, rules);
  Decoder decoder(stream, request);
  while (decoder.state() < Decoder::State::stopped) {
    const auto data = TRY(stream.next());
    if (!data) return fail(Error::IncompleteStream);
    TRY(decoder.event(TRY(stream.parse(*data)), *data));
  }
  if (decoder.state() == Decoder::State::failed) return decoder.takeFailure();
  return TRY(decoder.reply());
}

}  // namespace tarv::anthropicMessages
