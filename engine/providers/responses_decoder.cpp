// The stream of an OpenAI Responses call.
#include "engine/base/text/text.h"
#include "engine/conversation/tool_schema.h"
#include "engine/providers/answer_text.h"
#include "engine/providers/call_ids.h"
#include "engine/providers/failure.h"
#include "engine/providers/responses.h"
#include "engine/providers/responses_items.h"

namespace tarv::openaiResponses {
namespace {

using namespace providers;
using json::Kind;

// The check in callAdded runs before a call is added, so 128 calls fit in an answer and the 129th
// fails.
constexpr std::size_t maxCalls = 128;
// 4 << 20 is 4,194,304 bytes. The bound is per call and holds both for the sum of the deltas and
// for the arguments told whole.
constexpr std::size_t maxArguments = 4 << 20;

constexpr StreamRules rules{
    .eventTooLarge = Error::ResponsesEventTooLarge,
    .tooDeep = Error::InvalidResponsesEvent,
    .invalid = Error::InvalidResponsesEvent,
    .malformed = Error::MalformedResponsesEvent,
};

constexpr Error invalid = Error::InvalidResponsesEvent;

// There are three outcomes: a number, nothing when the member is absent, and InvalidResponsesEvent
// when it is there but is no count. The caller decides what absence means: argumentsDelta ignores
// such an event, while "response.content_part.done" fails.
Result<std::optional<std::uint64_t>> readIndex(Field event, std::string_view name) {
  const Field value = event[name];
  if (!value.exists()) return std::nullopt;
  if (!value.count()) return fail(invalid);
  return value.count();
}

// An unknown word counts as no phase, but a phase that is no text is an error. The view returned
// is of the literal in the list and not of the event's text, so Item::phase stays valid after the
// event is gone.
Result<std::string_view> readPhase(Field item) {
  const Field phase = item["phase"];
  if (!phase.given()) return std::string_view();
  const std::string_view text = TRY(readText(phase));
  for (const std::string_view known : {"commentary", "final_answer"}) {
    if (text == known) return known;
  }
  return std::string_view();
}

// Turns the events of one answer into pieces for the stream and, at the end, into one ModelReply.
// Events go into event() until finished() is true; then takeFailure() is asked first, and reply()
// only when there was no failure. The stream, request and secrets are held by reference and must
// outlive the decoder.
class Decoder {
 public:
  Decoder(EventStream& stream, const ModelCallRequest& request, const Secrets& secrets)
      : stream_(stream),
        request_(request),
        secrets_(secrets),
        ids_(request.messages),
        answer_(request.answerLimit) {}

  Result<> event(Field event);
  bool finished() const { return finish_ || failure_; }
  // Moving from an optional leaves it engaged, so finished() stays true afterwards, but the
  // failure can be taken only once.
  std::optional<ProviderFailure> takeFailure() { return std::move(failure_); }
  Result<ModelReply> reply();

 private:
  Result<> itemAdded(Field event);
  Result<> itemDone(std::uint64_t index, Field item);
  Result<> messageDone(std::uint64_t index, Field item);
  Result<> callAdded(std::uint64_t index, Field item);
  Result<> callDone(std::uint64_t index, Field item);
  Result<> argumentsDelta(Field event);
  Result<> argumentsDone(Item& call, Field arguments);
  Result<> contentDone(Position at, Field part);
  Result<> textEvent(Field event, bool refusal, bool done);
  Result<> text(Position at, std::string_view text, bool refusal, bool done);
  Result<> reasoningText(Field event, std::string_view text);
  Result<> finish(Field response, std::string_view event);
  void recordFailure(Field holder);

  EventStream& stream_;
  const ModelCallRequest& request_;
  const Secrets& secrets_;
  ToolCallIdRegistry ids_;

  AnswerText answer_;
  OutputItems items_;
  std::optional<FinishReason> finish_;
  std::optional<ProviderFailure> failure_;
  ModelReply reply_;
};

// Picks the handler by the event's type. Types that aren't listed are passed over without an
// error, so new kinds of event don't break the stream.
Result<> Decoder::event(Field event) {
  const std::string_view type = event["type"].text().value_or("");
  if (type == "response.output_text.delta") return textEvent(event, false, false);
  if (type == "response.refusal.delta") return textEvent(event, true, false);
  if (type == "response.function_call_arguments.delta") return argumentsDelta(event);
  if (type == "response.reasoning_summary_text.delta" || type == "response.reasoning_text.delta") {
    return reasoningText(event, event["delta"].text().value_or(""));
  }
  // The end of a summary part goes out as a paragraph break, on the same way as the reasoning's
  // text, so that parts don't run together.
  if (type == "response.reasoning_summary_part.done") return reasoningText(event, "\n\n");
  if (type == "response.output_text.done") return textEvent(event, false, true);
  if (type == "response.refusal.done") return textEvent(event, true, true);
  if (type == "response.output_item.added") return itemAdded(event);
  // Both indexes are needed here, since together they are the position under which the text is
  // kept.
  if (type == "response.content_part.done") {
    const auto output = TRY(readIndex(event, "output_index"));
    const auto content = TRY(readIndex(event, "content_index"));
    if (!event["part"].is(Kind::object) || !output || !content) return fail(invalid);
    return contentDone({*output, *content}, event["part"]);
  }
  if (type == "response.function_call_arguments.done") {
    const auto index = TRY(readIndex(event, "output_index"));
    if (!index) return {};
    // Unlike a delta, the finished arguments must belong to a known call: for an index that was
    // never added, call() fails with ResponsesToolCallConflict.
    Item& call = *TRY(items_.call(*index));
    TRY(checkCall(call, event));
    return argumentsDone(call, event["arguments"]);
  }
  if (type == "response.output_item.done") {
    const auto index = TRY(readIndex(event, "output_index"));
    return index ? itemDone(*index, event["item"]) : Result<>();
  }
  if (type == "response.completed" || type == "response.done" || type == "response.incomplete" ||
      type == "response.failed") {
    return finish(event["response"], type);
  }
  if (type == "error" || (type.empty() && event["error"].given())) recordFailure(event);
  // The answer of a server that doesn't stream.
  if (event["object"].text() == "response") return finish(event, "response.done");
  return {};
}

Result<> Decoder::itemAdded(Field event) {
  const auto index = TRY(readIndex(event, "output_index"));
  const Field added = event["item"];
  const auto type = added["type"].text();
  // An item without a place or a type can't be tracked, so it is passed over.
  if (!index || !type) return {};
  if (*type == "function_call") return callAdded(*index, added);
  if (*type == "reasoning") {
    TRY(items_.open(*index, ItemKind::reasoning));
    stream_.send(stream::ReasoningStarted{});
    return {};
  }
  if (*type == "message") {
    Item& message = *TRY(items_.open(*index, ItemKind::message));
    if (const auto phase = TRY(readPhase(added)); !phase.empty()) message.phase = phase;
    return {};
  }
  // An item of another type is ignored and not remembered, unless its place is already taken by a
  // message, reasoning or call.
  return items_.contains(*index) ? fail(Error::ResponsesOutputItemConflict) : Result<>();
}

// Serves both the done events of a stream and, through finish(), the output of an answer that came
// in one piece. That is why each branch can also make an item that was never announced.
Result<> Decoder::itemDone(std::uint64_t index, Field item) {
  const auto type = item["type"].text();
  if (!type) return {};
  if (*type == "function_call") return callDone(index, item);
  if (*type == "reasoning") {
    Item& reasoning = *TRY(items_.open(index, ItemKind::reasoning));
    return items_.keepReasoning(reasoning, item);
  }
  if (*type == "message") return messageDone(index, item);
  return items_.contains(index) ? fail(Error::ResponsesOutputItemConflict) : Result<>();
}

// Tells a message's parts again as finished text, so text whose deltas never came is still taken
// in.
Result<> Decoder::messageDone(std::uint64_t index, Field message) {
  Item& known = *TRY(items_.open(index, ItemKind::message));
  if (const auto phase = TRY(readPhase(message)); !phase.empty()) {
    // A phase may be learned late, but one that is already known may not change.
    if (!known.phase.empty() && known.phase != phase) return fail(Error::ResponsesTextConflict);
    known.phase = phase;
  }
  if (!message["content"].is(Kind::array)) return fail(invalid);
  std::uint64_t position = 0;
  for (const Field part : message["content"].elements()) {
    if (!part.is(Kind::object)) return fail(invalid);
    // The position counts every part, also the ones that contentDone skips, so it matches the
    // content_index of the deltas.
    TRY(contentDone({index, position++}, part));
  }
  return {};
}

Result<> Decoder::callAdded(std::uint64_t index, Field call) {
  const Field callId = call["call_id"];
  const auto name = call["name"].text();
  Item* const known = TRY(items_.find(index, ItemKind::call));
  // A call without a usable name or id is not added and gives no error here. Its deltas are then
  // dropped, and callDone can still add it when the finished item is complete.
  if (!name || (callId.given() && !callId.text())) return {};
  // A call announced twice only has to agree with the first telling; CallStarted isn't sent again.
  if (known) return checkCall(*known, call);
  if (items_.calls().size() == maxCalls || name->empty() || name->size() > maxId)
    return fail(Error::ToolCallLimitExceeded);

  Item& added = items_.addCall(index);
  added.name = toolNameOf(*name);
  added.providerId = callId.text().value_or("");
  // An id that is too long is dropped rather than refused. With an empty providerId, checkCall
  // accepts whatever call_id later events give.
  if (added.providerId.size() > maxId) added.providerId.clear();
  added.localId = ids_.assignId(added.providerId);
  if (const Field arguments = call["arguments"]; arguments.given()) {
    TRY(appendBounded(added.arguments, TRY(readText(arguments)), maxArguments, Error::ToolArgumentsTooLarge));
  }
  stream_.send(stream::CallStarted{added.localId, added.name, {}, {}});
  return {};
}

// Adds the call first if only its end was told. If callAdded passes it over for want of a name,
// the lookup that follows fails with ResponsesToolCallConflict.
Result<> Decoder::callDone(std::uint64_t index, Field call) {
  if (!items_.contains(index)) TRY(callAdded(index, call));
  Item& known = *TRY(items_.call(index));
  TRY(checkCall(known, call));
  return call["arguments"].given() ? argumentsDone(known, call["arguments"]) : Result<>();
}

Result<> Decoder::argumentsDelta(Field event) {
  const auto delta = event["delta"].text();
  const auto index = TRY(readIndex(event, "output_index"));
  Item* const found = TRY(items_.find(index, ItemKind::call));
  if (!found || !delta) return {};
  Item& call = *found;
  TRY(checkCall(call, event));
  // This comes before the test for completeness, so an empty delta after the end is harmless,
  // while one with text is a conflict.
  if (delta->empty()) return {};
  if (call.complete) return fail(Error::ResponsesToolCallConflict);
  TRY(appendBounded(call.arguments, *delta, maxArguments, Error::ToolArgumentsTooLarge));
  stream_.send(stream::ArgumentsPiece{*delta});
  return {};
}

// Settles the arguments and sends only what the deltas left out. With {"a" received and {"a":1} as
// the whole, the piece sent is :1} and the whole is kept.
Result<> Decoder::argumentsDone(Item& call, Field arguments) {
  const std::string_view whole = TRY(readText(arguments));
  if (whole.size() > maxArguments) return fail(Error::ToolArgumentsTooLarge);
  // A second telling is compared as JSON, so other spacing is no conflict. Nothing is sent or
  // changed.
  if (call.complete)
    return sameJson(call.arguments, whole) ? Result<>() : fail(Error::ResponsesToolCallConflict);
  if (whole.starts_with(call.arguments) && whole.size() > call.arguments.size()) {
    stream_.send(stream::ArgumentsPiece{whole.substr(call.arguments.size())});
  }
  // Must follow the sending above, which measures the missing rest by the old length.
  call.arguments = whole;
  call.complete = true;
  return {};
}

// Parts of other types are skipped, but a part whose type is no text is an error.
Result<> Decoder::contentDone(Position at, Field part) {
  const std::string_view type = TRY(readText(part["type"]));
  if (type == "refusal") return text(at, TRY(readText(part["refusal"])), true, true);
  if (type == "output_text") return text(at, TRY(readText(part["text"])), false, true);
  return {};
}

Result<> Decoder::textEvent(Field event, bool refusal, bool done) {
  const auto output = event["output_index"].count();
  const auto content = event["content_index"].count();
  if (!output || !content) return fail(invalid);
  // A delta has its text in "delta"; a finished event has it in "refusal" or "text", after its
  // kind.
  const std::string_view piece = TRY(readText(event[!done ? "delta" : refusal ? "refusal" : "text"]));
  return text({*output, *content}, piece, refusal, done);
}

// The one way for answer text, whether it came as a delta, a finished part or a whole message. The
// message is opened first, so an index held by reasoning or a call fails before the answer
// changes.
Result<> Decoder::text(Position at, std::string_view text, bool refusal, bool done) {
  Item& message = *TRY(items_.open(at.first, ItemKind::message));
  const AnswerText::Added added = TRY(answer_.add(at, text, refusal, done));
  // Nothing is left to send, so the message's place in the answer stays as it is.
  if (added.text.empty()) return {};
  // A length of zero means the message has no place yet. The offset is set by its first kept text
  // and then stays, while the length grows by what was kept, not by what was sent.
  if (message.length == 0) message.offset = added.offset;
  message.length += added.kept;
  // The separator goes out before the text but isn't counted in the message's length. With "Hi" at
  // offset 0 and "Bye" after a two-byte separator, the places are 0 with length 2 and 4 with
  // length 3, as writeReplay in the encoder expects.
  if (!added.separator.empty()) stream_.send(stream::TextPiece{added.separator});
  stream_.send(stream::TextPiece{added.text});
  return {};
}

Result<> Decoder::reasoningText(Field event, std::string_view text) {
  const auto index = TRY(readIndex(event, "output_index"));
  // Only the conflict matters here: the item itself isn't used, and reasoning at an unknown or
  // absent index is still sent.
  TRY(items_.find(index, ItemKind::reasoning));
  if (!text.empty()) stream_.send(stream::ReasoningPiece{text});
  return {};
}

// What the response itself says of its end holds more than the name of the event.
Result<> Decoder::finish(Field response, std::string_view event) {
  if (!response.is(Kind::object)) return fail(invalid);
  // A status outside the list, such as "in_progress", gives way to the event's name:
  // "response.completed" then counts as "completed".
  std::string_view status = response["status"].text().value_or("");
  if (!text::isOneOf(status, {"completed", "incomplete", "failed", "cancelled"}))
    status = event.substr(std::string_view("response.").size());
  const Field incomplete = response["incomplete_details"];
  // A given error outweighs the status, even "completed".
  if (response["error"].given()) status = "failed";
  // "done" doesn't say how the answer ended, so the presence of incomplete_details decides.
  if (status == "done") status = incomplete.given() ? "incomplete" : "completed";
  // finish_ stays unset here; the recorded failure is what ends the loop in decodeStream.
  if (status == "failed") {
    recordFailure(response);
    return {};
  }
  // After a stream the output only repeats what has come.
  if (items_.empty()) {
    std::uint64_t index = 0;
    // The place in the output stands in for output_index, so an answer that wasn't streamed fills
    // the same items and sends its text in the same way.
    for (const Field item : response["output"].elements()) TRY(itemDone(index++, item));
  }
  // The reason for whatever the next lines don't settle: a cancelled answer, or an incomplete one
  // for a cause other than length or content filter.
  FinishReason reason = FinishReason::providerError;
  if (status == "completed") reason = items_.calls().empty() ? FinishReason::stop : FinishReason::toolCalls;
  if (status == "incomplete") {
    // An incomplete answer that gives no cause is taken to have reached its token limit.
    const FinishReason why = finishOf(incomplete["reason"].text().value_or("max_output_tokens"));
    if (why == FinishReason::length || why == FinishReason::contentFilter) reason = why;
  }
  if (reason == FinishReason::providerError) reply_.streamFailure = StreamFailure::errorFinish;
  const Field usage = response["usage"];
  reply_.usage = {.input = usage["input_tokens"].count(),
                  .output = usage["output_tokens"].count(),
                  .cacheRead = usage["input_tokens_details"]["cached_tokens"].count(),
                  .cacheWrite = usage["input_tokens_details"]["cache_write_tokens"].count(),
                  .reasoning = usage["output_tokens_details"]["reasoning_tokens"].count()};
  if (const auto id = response["id"].text()) reply_.generationId = *id;
  if (const auto model = response["model"].text()) reply_.servedModel = *model;
  finish_ = reason;
  return {};
}

// The words stand in "error", or beside it.
void Decoder::recordFailure(Field holder) {
  // Wraps both forms in the same body for readFailure: an "error" member as it stands, or the
  // whole event when its words lie beside the type.
  const Field error = holder["error"].given() ? holder["error"] : holder;
  const json::Object body{{"error", error.value()}};
  failure_ = readFailure({}, json::toText(body), secrets_);
}

// Call it once, after finish(): the calls' strings are moved out of the items. Calls follow the
// order in which they were added, which needn't be that of their indexes.
Result<ModelReply> Decoder::reply() {
  reply_.replay = TRY(items_.replay());
  reply_.text = answer_.take();
  for (const std::uint64_t index : items_.calls()) {
    Item& call = *TRY(items_.call(index));
    // A call that never got any arguments becomes one with an empty object, so that its arguments
    // are still JSON.
    if (!call.complete && call.arguments.empty()) call.arguments = "{}";
    ToolCall made{
        .id = std::move(call.localId), .name = std::move(call.name), .arguments = std::move(call.arguments)};
    reply_.calls.push_back(ids_.settled(std::move(made), std::move(call.providerId)));
  }
  // With a replay, ids go back as they came: some models read the tool's name out of theirs.
  const bool ownIds = !std::ranges::all_of(reply_.calls, conversation::isProviderSafeName, &ToolCall::id);
  // An empty array is still a replay. The encoder finds no items in it and writes the text as one
  // plain message. An answer without calls never gets it, since all_of holds for an empty list.
  if (ownIds && reply_.replay.empty()) reply_.replay = "[]";
  reply_.servedModel = markIfSameName(request_.model.model, reply_.servedModel);
  reply_.finish = finish_;
  reply_.completed = true;
  return std::move(reply_);
}

}  // namespace

// Reads until the answer ends or fails. A failure told by the provider comes back as a
// ProviderFailure, while broken or conflicting events come back as errors through TRY.
ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const Secrets& secrets) {
  EventStream stream(body, request, rules);
  Decoder decoder(stream, request, secrets);
  while (!decoder.finished()) {
    const auto data = TRY(stream.next());
    // The loop ends by itself after a final event, so an end of data or a "[DONE]" seen here means
    // that the answer was cut off.
    if (!data || *data == "[DONE]") return fail(Error::ResponsesStreamIncomplete);
    TRY(decoder.event(TRY(stream.parse(*data))));
  }
  if (auto failure = decoder.takeFailure()) return std::move(*failure);
  return TRY(decoder.reply());
}

}  // namespace tarv::openaiResponses
