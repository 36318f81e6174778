// The stream of an OpenAI-style chat completions call: one choice, read strictly.
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/providers/call_ids.h"
#include "engine/providers/chat_completions.h"
#include "engine/providers/chat_usage.h"
#include "engine/providers/event_stream.h"
#include "engine/providers/failure.h"
#include "engine/providers/request_rules.h"

namespace tarv::openaiChat {
namespace {

using namespace providers;
using json::Kind;

constexpr std::size_t maxCalls = 128;
constexpr std::size_t maxId = 256;
constexpr std::size_t maxModel = 1024;
constexpr std::size_t maxArguments = 1 << 20;
constexpr std::size_t maxContent = 8 << 20;

constexpr StreamRules rules{.invalid = Error::InvalidChunk,
                            .malformed = Error::MalformedChatCompletionsChunk};

// A delta member that carries reasoning; providers name it differently and want it back under their name.
struct ReasoningField {
  std::string text;  // of reasoning_details: its elements, joined by commas
  bool seen = false;
  bool given = false;  // not only as null
};

struct PartialCall {
  std::string id;
  std::string name;
  std::string arguments;
};

// The old way to call a tool, which some servers still send along, empty.
bool emptyFunctionCall(Field call) {
  if (!call.given()) return true;
  if (!call.is(Kind::object)) return false;
  for (const auto [name, value] : call.members()) {
    if ((name != "name" && name != "arguments") || (value.given() && value.text() != "")) return false;
  }
  return true;
}

// Of an error told inside the stream. Most servers put the HTTP status there that it would have had.
ProviderErrorKind errorKind(Field error) {
  const Field code = error["code"];
  const std::string_view word = code.text().value_or("");
  const std::uint64_t status = code.count().value_or(text::parseNumber<std::uint64_t>(word).value_or(0));
  if (status >= 400 && status < 600) return providers::httpStatusKind(static_cast<int>(status));
  const std::string_view type = error["type"].text().value_or("");
  if (word.contains("rate_limit") || type.contains("rate_limit")) return ProviderErrorKind::rateLimited;
  return type == "invalid_request_error" ? ProviderErrorKind::invalidRequest : ProviderErrorKind::serverError;
}

class Decoder {
 public:
  Decoder(EventStream& stream, const ModelCallRequest& request)
      : stream_(stream),
        request_(request),
        contentLimit_(std::min<std::uint64_t>(request.answerLimit.value_or(maxContent), maxContent)) {}

  Result<> chunk(Field chunk);
  bool finished() const { return finish_.has_value(); }
  Result<ModelReply> reply();

 private:
  Result<> readIdentity(Field chunk, bool usageOnly);
  Result<> readDelta(Field delta);
  Result<> readReasoning(Field value, ReasoningField& field);
  Result<> readReasoningDetails(Field value);
  Result<> readCalls(Field calls);
  Result<> readFinish(Field reason);
  Result<> afterFinish(Field chunk, Field choice);
  Result<> chargeReplay(std::size_t bytes);
  void sendPieces(Field delta);
  std::string replay() const;

  EventStream& stream_;
  const ModelCallRequest& request_;
  const std::uint64_t contentLimit_;

  std::string id_;
  std::string model_;
  std::string text_;
  std::vector<PartialCall> calls_;
  ReasoningField reasoning_, reasoningContent_, reasoningDetails_;
  std::size_t replayBytes_ = 0;
  bool reasoningStarted_ = false;
  bool refused_ = false;
  std::optional<FinishReason> finish_;
  ChatUsage usage_;
};

Result<> Decoder::chunk(Field chunk) {
  if (!chunk.is(Kind::object)) return fail(Error::InvalidChunk);
  const Field choices = chunk["choices"];
  if (!choices.is(Kind::array) || choices.size() > 1) return fail(Error::InvalidChunk);
  const bool usageOnly = choices.size() == 0;
  TRY(readIdentity(chunk, usageOnly));
  const Field usage = chunk["usage"];
  if (usageOnly) return usage.given() ? usage_.read(usage, finished()) : Result<>();

  const Field choice = *choices.elements().begin();
  const Field delta = choice["delta"];
  if (choice["index"].count() != 0 || !delta.is(Kind::object)) return fail(Error::InvalidChunk);
  if (finished()) return afterFinish(chunk, choice);

  TRY(readDelta(delta));
  const Field reason = choice["finish_reason"];
  if (usage.given()) TRY(usage_.read(usage, reason.given()));
  if (reason.given()) TRY(readFinish(reason));
  sendPieces(delta);
  return {};
}

Result<> Decoder::readIdentity(Field chunk, bool usageOnly) {
  const auto keep = [](std::string& kept, std::string_view text, std::size_t limit) -> Result<> {
    if (text.size() > limit) return fail(Error::IdentityTooLarge);
    if (!kept.empty() && kept != text) return fail(Error::ConflictingIdentity);
    kept = text;
    return {};
  };
  if (const Field id = chunk["id"]; id.given()) {
    const auto text = id.text();
    if (!text || (text->empty() && !usageOnly)) return fail(Error::InvalidChunk);
    if (!text->empty()) TRY(keep(id_, *text, maxId));
  }
  if (const Field model = chunk["model"]; model.given()) {
    const auto text = model.text();
    if (!text) return fail(Error::InvalidChunk);
    if (!text->empty()) TRY(keep(model_, *text, maxModel));
  }
  return {};
}

Result<> Decoder::readDelta(Field delta) {
  const Field role = delta["role"];
  if (role.given() && role.text() != "assistant") return fail(Error::InvalidChunk);
  if (!emptyFunctionCall(delta["function_call"]) || delta["audio"].given()) return fail(Error::InvalidChunk);
  TRY(readReasoning(delta["reasoning"], reasoning_));
  TRY(readReasoning(delta["reasoning_content"], reasoningContent_));
  TRY(readReasoningDetails(delta["reasoning_details"]));
  if (const Field content = delta["content"]; content.given()) {
    const auto text = content.text();
    if (!text) return fail(Error::InvalidChunk);
    TRY(appendBounded(text_, *text, contentLimit_, Error::ContentTooLarge));
  }
  if (const Field refusal = delta["refusal"]; refusal.given()) {
    const auto text = refusal.text();
    if (!text) return fail(Error::InvalidChunk);
    refused_ = refused_ || !text->empty();
  }
  if (const Field calls = delta["tool_calls"]; calls.given()) TRY(readCalls(calls));
  return {};
}

Result<> Decoder::chargeReplay(std::size_t bytes) {
  if (bytes > maxReplay - replayBytes_) return fail(Error::ReplayTooLarge);
  replayBytes_ += bytes;
  return {};
}

Result<> Decoder::readReasoning(Field value, ReasoningField& field) {
  if (!value.exists()) return {};
  field.seen = true;
  if (!value.given()) return {};
  const auto text = value.text();
  if (!text) return fail(Error::InvalidChunk);
  field.given = true;
  TRY(chargeReplay(text->size()));
  field.text += *text;
  return {};
}

Result<> Decoder::readReasoningDetails(Field value) {
  if (!value.exists()) return {};
  reasoningDetails_.seen = true;
  if (!value.given()) return {};
  if (!value.is(Kind::array)) return fail(Error::InvalidChunk);
  reasoningDetails_.given = true;
  for (const Field element : value.elements()) {
    if (!element.is(Kind::object)) return fail(Error::InvalidChunk);
    const std::string text = json::toText(element.value());
    TRY(chargeReplay(text.size() + 1));
    if (!reasoningDetails_.text.empty()) reasoningDetails_.text += ',';
    reasoningDetails_.text += text;
  }
  return {};
}

Result<> Decoder::readCalls(Field calls) {
  if (!calls.is(Kind::array)) return fail(Error::InvalidChunk);
  if (calls.size() > maxCalls) return fail(Error::TooManyTools);
  if (calls.size() > 0 && request_.options.toolChoice == ToolChoice::none)
    return fail(Error::UnexpectedToolCall);
  std::array<bool, maxCalls> met{};
  for (const Field call : calls.elements()) {
    const auto index = call["index"].count();
    if (!index) return fail(Error::InvalidChunk);
    if (*index >= maxCalls) return fail(Error::TooManyTools);
    if (std::exchange(met[*index], true)) return fail(Error::ConflictingIdentity);
    if (calls_.size() <= *index) calls_.resize(*index + 1);
    PartialCall& partial = calls_[*index];

    const Field type = call["type"];
    if (type.given() && type.text() != "function") return fail(Error::InvalidChunk);
    if (const Field id = call["id"]; id.given()) {
      const auto text = id.text();
      if (!text) return fail(Error::InvalidChunk);
      if (!text->empty() && text->size() <= maxId) {
        if (!partial.id.empty() && partial.id != *text) return fail(Error::ConflictingIdentity);
        partial.id = *text;
      }
    }
    const Field function = call["function"];
    if (!function.given()) continue;
    if (!function.is(Kind::object)) return fail(Error::InvalidChunk);
    const auto append = [&](std::string_view member, std::string& text, std::size_t limit,
                            Error tooLarge) -> Result<> {
      const Field piece = function[member];
      if (!piece.given()) return {};
      if (!piece.text()) return fail(Error::InvalidChunk);
      return appendBounded(text, *piece.text(), limit, tooLarge);
    };
    TRY(append("name", partial.name, maxToolName, Error::IdentityTooLarge));
    TRY(append("arguments", partial.arguments, maxArguments, Error::ArgumentsTooLarge));
  }
  return {};
}

Result<> Decoder::readFinish(Field reason) {
  const auto word = reason.text();
  if (!word) return fail(Error::InvalidChunk);
  finish_ = parseFinishReason(*word);
  const bool known = finish_ && *finish_ != FinishReason::providerError && *finish_ != FinishReason::other;
  return known ? Result<>() : fail(Error::InvalidFinishReason);
}

// Some servers repeat the end of the answer once more, with the usage.
Result<> Decoder::afterFinish(Field chunk, Field choice) {
  const Field reason = choice["finish_reason"];
  if (reason.given() && !reason.text()) return fail(Error::InvalidChunk);
  bool consistent = !reason.given() || reason.text() == finishReasonName(*finish_);
  for (const auto [name, value] : choice["delta"].members()) {
    const bool empty = name == "role"            ? value.text() == "assistant"
                       : name == "content"       ? !value.given() || value.text() == ""
                       : name == "function_call" ? emptyFunctionCall(value)
                                                 : false;
    consistent = consistent && empty;
  }
  if (!consistent || !chunk["usage"].given()) return fail(Error::InconsistentFinishReason);
  return usage_.read(chunk["usage"], true);
}

void Decoder::sendPieces(Field delta) {
  const std::string_view pieces[] = {delta["reasoning"].text().value_or(""),
                                     delta["reasoning_content"].text().value_or("")};
  const bool reasons = !pieces[0].empty() || !pieces[1].empty() || delta["reasoning_details"].size() > 0;
  if (reasons && !std::exchange(reasoningStarted_, true)) stream_.send(stream::ReasoningStarted{});
  for (const std::string_view piece : pieces) {
    if (!piece.empty()) stream_.send(stream::ReasoningPiece{piece});
  }
  if (const auto text = delta["content"].text(); text && !text->empty())
    stream_.send(stream::TextPiece{*text});
}

std::string Decoder::replay() const {
  std::string out;
  if (!reasoning_.seen && !reasoningContent_.seen && !reasoningDetails_.seen) return out;
  json::JsonWriter w(out);
  w.beginObject();
  const auto write = [&w](std::string_view name, const ReasoningField& field) {
    if (!field.seen) return;
    w.key(name);
    field.given ? w.value(field.text) : w.null();
  };
  write("reasoning", reasoning_);
  write("reasoning_content", reasoningContent_);
  if (reasoningDetails_.seen) {
    w.key("reasoning_details");
    reasoningDetails_.given ? w.raw("[" + reasoningDetails_.text + "]") : w.null();
  }
  w.key("_tool_call_ids").beginArray();
  for (const PartialCall& call : calls_) w.value(call.id);
  w.endArray().endObject();
  return out;
}

Result<ModelReply> Decoder::reply() {
  if (finish_ == FinishReason::contentFilter) return fail(Error::ContentFiltered);
  if (refused_) return fail(Error::Refused);
  if (finish_ != FinishReason::length) {
    if ((finish_ == FinishReason::toolCalls) == calls_.empty()) return fail(Error::InconsistentFinishReason);
    if (calls_.empty() && request_.options.toolChoice == ToolChoice::required)
      return fail(Error::RequiredToolMissing);
  }
  for (const PartialCall& call : calls_) {
    if (!isToolName(call.name)) return fail(Error::InvalidToolName);
    if (json::textNestsDeeperThan(call.arguments, maxJsonDepth)) return fail(Error::JsonTooDeep);
  }
  ToolCallIdRegistry ids(request_.messages);
  for (PartialCall& call : calls_) {
    if (!ids.repeatsHistoryCall(call.id, call.name, call.arguments)) call.id = ids.assignId(call.id);
  }

  ModelReply reply;
  reply.replay = replay();
  if (reply.replay.size() > maxReplay) return fail(Error::ReplayTooLarge);
  reply.text = std::move(text_);
  for (PartialCall& call : calls_) {
    reply.calls.push_back(
        {.id = std::move(call.id), .name = std::move(call.name), .arguments = std::move(call.arguments)});
  }
  reply.generationId = std::move(id_);
  reply.servedModel = markIfSameName(request_.model.model, model_);
  reply.usage = usage_.counts();
  reply.finish = finish_;
  reply.completed = true;
  return reply;
}

}  // namespace

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request, const Secrets&) {
  EventStream stream(body, request, rules);
  Decoder decoder(stream, request);
  while (true) {
    const auto data = TRY(stream.next());
    if (!data || *data == "[DONE]") break;
    const Field chunk = TRY(stream.parse(*data));
    if (const Field error = chunk["error"]; error.given())
      return ProviderFailure{.kind = errorKind(error), .message = std::string(*data)};
    TRY(decoder.chunk(chunk));
  }
  if (!decoder.finished()) return fail(Error::IncompleteStream);
  return TRY(decoder.reply());
}

}  // namespace tarv::openaiChat
