// The stream of an Anthropic Messages call: numbered content blocks between message_start and message_stop.
#include "engine/conversation/tool_schema.h"
#include "engine/providers/call_ids.h"
#include "engine/providers/failure.h"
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

constexpr StreamRules rules{.malformed = Error::MalformedMessagesEvent};

enum class BlockKind : std::uint8_t { text, toolUse, thinking, redactedThinking, other };

struct Block {
  BlockKind kind;
  std::size_t item = 0;  // its call or thinking; of a text where it begins in the answer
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

  Result<> event(Field event);
  bool stopped() const { return state_ == State::stopped; }
  // The model has said why it ended: all is there, even if the stream's own end is missing.
  bool finished() const { return stopReason_.has_value(); }
  Result<ModelReply> reply();

 private:
  enum class State : std::uint8_t { beforeMessage, inMessage, stopped };

  Result<> wholeMessage(Field message);
  Result<> messageStart(Field message);
  Result<> blockStart(Field event);
  Result<> startToolUse(Field block);
  Result<> startThinking(Field block, bool redacted);
  Result<> blockDelta(Field event);
  Result<> startBlock(Field block);
  Result<> messageDelta(Field delta);
  void readUsage(Field usage);
  Result<Block*> openBlock(Field event);
  Result<> appendText(std::string_view text);
  Result<> appendReplay(std::string& to, std::string_view text);
  Result<FinishReason> finish() const;
  std::string replay(const std::vector<ToolCall>& calls) const;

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
};

Result<> Decoder::event(Field event) {
  const auto type = event["type"].text();
  if (!type) return fail(Error::InvalidEvent);
  if (*type == "message") return wholeMessage(event);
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
    readUsage(event["usage"]);
    return messageDelta(event["delta"]);
  }
  return {};
}

// The answer of a server that doesn't stream.
Result<> Decoder::wholeMessage(Field message) {
  TRY(messageStart(message));
  for (const Field block : message["content"].elements()) TRY(startBlock(block));
  state_ = State::stopped;
  return messageDelta(message);
}

Result<> Decoder::messageStart(Field message) {
  if (!message.is(Kind::object)) return fail(Error::InvalidEvent);
  id_ = message["id"].text().value_or("").substr(0, maxId);
  model_ = message["model"].text().value_or("");
  readUsage(message["usage"]);
  return {};
}

// Counts never end an answer.
void Decoder::readUsage(Field usage) {
  for (const auto& [name, count] : {std::pair{"input_tokens", &input_},
                                    {"output_tokens", &output_},
                                    {"cache_read_input_tokens", &cacheRead_},
                                    {"cache_creation_input_tokens", &cacheWrite_}}) {
    if (const auto value = usage[name].count()) *count = value;
  }
}

Result<> Decoder::blockStart(Field event) {
  if (event["index"].count() != blocks_.size()) return fail(Error::InvalidEvent);
  return startBlock(event["content_block"]);
}

Result<> Decoder::startBlock(Field block) {
  if (blocks_.size() == maxBlocks) return fail(Error::TooManyBlocks);
  const auto type = block["type"].text();
  if (!type) return fail(Error::InvalidEvent);
  if (*type == "tool_use") return startToolUse(block);
  if (*type == "thinking" || *type == "redacted_thinking") return startThinking(block, *type != "thinking");
  blocks_.push_back({*type == "text" ? BlockKind::text : BlockKind::other, text_.size()});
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

  PendingCall call{.providerId = std::string(id.text().value_or("")), .name = std::string(toolNameOf(*name))};
  if (call.providerId.size() > maxId) call.providerId.clear();
  call.id = ids_.assignId(call.providerId);
  const Field input = block["input"];
  if (input.given() && !input.is(Kind::object)) return fail(Error::InvalidEvent);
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

Result<> Decoder::messageDelta(Field delta) {
  const std::string_view reason = delta["stop_reason"].text().value_or("");
  if (reason.empty()) return {};
  std::string kept = keptFinishText(reason);
  if (stopReason_ && *stopReason_ != kept) return fail(Error::InconsistentFinishReason);
  stopReason_ = std::move(kept);
  return {};
}

Result<FinishReason> Decoder::finish() const {
  if (!stopReason_) return fail(Error::InvalidFinishReason);
  const bool called = !calls_.empty();
  const FinishReason finish = TRY(fittingFinish(finishOf(*stopReason_), called));
  if (format_) return finish == FinishReason::toolCalls ? FinishReason::stop : finish;
  if (finish == FinishReason::stop && request_.options.toolChoice == ToolChoice::required)
    return fail(Error::RequiredToolMissing);
  for (const PendingCall& call : calls_) {
    if (call.name.empty()) return fail(Error::InvalidToolName);
    if (json::textNestsDeeperThan(call.arguments, maxJsonDepth)) return fail(Error::JsonTooDeep);
  }
  return finish;
}

// Signed thinking must go back where it stood. Where it doesn't simply come first, the places of the texts
// and calls are kept, too.
std::string Decoder::replay(const std::vector<ToolCall>& calls) const {
  std::string out;
  // Ids go back as they came to whoever made them: some models read the tool's name out of theirs.
  const bool ownIds = !std::ranges::all_of(calls, conversation::isProviderSafeName, &ToolCall::id);
  if (thinking_.empty() && !ownIds) return out;
  const auto thinks = [](const Block& block) {
    return block.kind == BlockKind::thinking || block.kind == BlockKind::redactedThinking;
  };
  const bool first = !thinking_.empty() && std::ranges::is_partitioned(blocks_, thinks);
  json::JsonWriter w(out);
  w.beginArray();
  for (std::size_t at = 0; at < blocks_.size(); ++at) {
    const Block& block = blocks_[at];
    if (!thinks(block) && (first || block.kind == BlockKind::other)) continue;
    w.beginObject();
    if (block.kind == BlockKind::thinking) {
      const Thinking& thinking = thinking_[block.item];
      w.member("type", "thinking").member("thinking", thinking.text).member("signature", thinking.signature);
    } else if (block.kind == BlockKind::redactedThinking) {
      w.member("type", "redacted_thinking").member("data", thinking_[block.item].text);
    } else if (block.kind == BlockKind::toolUse) {
      w.member("type", "tool_use").member("id", calls[block.item].id);
    } else {
      const auto next = std::find_if(blocks_.begin() + static_cast<std::ptrdiff_t>(at) + 1, blocks_.end(),
                                     [](const Block& other) { return other.kind == BlockKind::text; });
      const std::size_t end = next == blocks_.end() ? text_.size() : next->item;
      w.member("type", "text").member("length", std::uint64_t{end - block.item});
    }
    w.endObject();
  }
  w.endArray();
  return out;
}

Result<ModelReply> Decoder::reply() {
  ModelReply reply;
  reply.finish = TRY(finish());
  for (PendingCall& call : calls_) {
    if (call.arguments.empty()) call.arguments = call.input.empty() ? "{}" : std::move(call.input);
    if (format_) {
      text_ = std::move(call.arguments);
      continue;
    }
    ToolCall made{
        .id = std::move(call.id), .name = std::move(call.name), .arguments = std::move(call.arguments)};
    reply.calls.push_back(ids_.settled(std::move(made), std::move(call.providerId)));
  }
  if (!format_) reply.replay = replay(reply.calls);
  if (reply.replay.size() > maxReplay) return fail(Error::ReplayTooLarge);
  reply.text = std::move(text_);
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

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const Secrets& secrets) {
  EventStream stream(body, request, rules);
  Decoder decoder(stream, request);
  while (!decoder.stopped()) {
    const auto data = stream.next();
    if (!data && data.error() == Error::Cancelled) return fail(Error::Cancelled);
    if (!data || !*data) {
      if (decoder.finished()) break;
      return fail(data ? Error::IncompleteStream : data.error());
    }
    const auto event = stream.parse(**data);
    const bool unusable = !event || (*event)["type"].text() == "error" || (*event)["error"].given();
    if (unusable && decoder.finished()) break;  // nothing that goes wrong after its end can spoil an answer
    if (!event) return fail(event.error());
    if (unusable) return readFailure({}, **data, secrets);
    TRY(decoder.event(*event));
  }
  return TRY(decoder.reply());
}

}  // namespace tarv::anthropicMessages
