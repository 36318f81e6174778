// The stream of an OpenAI-style chat completions call. Every server speaks its own dialect of it: what can be
// understood is taken.
#include "engine/base/text/text.h"
#include "engine/providers/call_ids.h"
#include "engine/providers/chat_completions.h"
#include "engine/providers/chat_replay.h"
#include "engine/providers/event_stream.h"
#include "engine/providers/failure.h"
#include "engine/providers/request_rules.h"

namespace tarv::openaiChat {
namespace {

using namespace providers;
using json::Kind;

// Limits on what a server can make this side hold. The one on arguments is for a single call, the
// one on content for the text of the whole answer.
constexpr std::size_t maxCalls = 128;
// A longer answer id is cut to this length; a longer call id is treated as missing.
constexpr std::size_t maxId = 256;
constexpr std::size_t maxArguments = 1 << 20;
constexpr std::size_t maxContent = 8 << 20;

constexpr StreamRules rules{.invalid = Error::InvalidChunk,
                            .malformed = Error::MalformedChatCompletionsChunk};

// A call while its pieces arrive. id is the one this side assigned, providerId the server's own,
// empty when it sent none or one that is too long. Until the call is told, its name may still
// grow.
struct PartialCall {
  std::uint64_t index;
  std::string id;
  std::string providerId = {};
  std::string name = {};
  std::string arguments = {};
  std::string extra = {};  // what the provider wants back with the call, as JSON
  bool told = false;       // to whoever watches
};

// Tells whether a call's arguments are complete: {"a":1} is, {"a": is not, and neither is a bare
// number.
bool isWholeObject(std::string_view text) {
  const auto value = json::parse(text, maxJsonDepth);
  return value && value->object();
}

// The old way to call a tool, which some servers still send along, empty.
bool emptyFunctionCall(Field call) {
  return call["name"].text().value_or("").empty() && call["arguments"].text().value_or("").empty();
}

// Some servers report trouble in the middle of a stream, without an error field: a text under
// message or detail counts as one if the chunk has no choices.
bool isError(Field chunk) {
  if (chunk["error"].given() || chunk["object"].text() == "error") return true;
  return !chunk["choices"].exists() && (chunk["message"].text() || chunk["detail"].text());
}

// Puts one answer together. decodeStream feeds it the chunks in their order; what can be shown
// goes to the stream at once, and the rest gathers in the fields until reply() checks it and
// builds the result.
class Decoder {
 public:
  Decoder(EventStream& stream, const ModelCallRequest& request)
      : stream_(stream),
        request_(request),
        contentLimit_(std::min<std::uint64_t>(request.answerLimit.value_or(maxContent), maxContent)),
        ids_(request.messages) {}

  Result<> chunk(Field chunk);
  // The model has said all: the server told why it ended, or at least counted the whole answer.
  bool finished() const { return finish_ || counted_; }
  // The same without trouble, whose words may still come.
  bool answered() const { return finished() && finish_ != FinishReason::providerError; }
  // Moves the gathered parts out, so it can be called once, when no more chunks follow.
  Result<ModelReply> reply();

 private:
  Result<> readDelta(Field delta);
  Result<> readReasoning(Field delta);
  Result<> readContent(Field content);
  Result<> readCall(Field piece, std::uint64_t position);
  Result<PartialCall*> callOf(Field piece, std::uint64_t position);
  void tell(PartialCall& call);
  void readUsage(Field usage);
  Result<> addText(std::string_view text);
  Result<> chargeReplay(std::size_t bytes);
  void sendReasoning(std::string_view text);

  EventStream& stream_;
  const ModelCallRequest& request_;
  const std::uint64_t contentLimit_;
  ToolCallIdRegistry ids_;

  std::string id_;
  std::string model_;
  std::string text_;
  std::vector<PartialCall> calls_;
  ReplayWriter replay_;
  std::size_t replayBytes_ = 0;
  bool reasoningStarted_ = false;
  bool refused_ = false;
  bool counted_ = false;
  std::optional<FinishReason> finish_;
  std::string rawFinish_;
  TokenUsage usage_;
};

// Takes one chunk. The usage is read before the choices are looked at, because the chunk with the
// counts often has an empty list of them.
Result<> Decoder::chunk(Field chunk) {
  if (!chunk.is(Kind::object)) return fail(Error::InvalidChunk);
  if (id_.empty()) id_ = chunk["id"].text().value_or("").substr(0, maxId);
  if (model_.empty()) model_ = chunk["model"].text().value_or("");
  const Field choices = chunk["choices"];
  readUsage(chunk["usage"]);
  if (choices.given() && (!choices.is(Kind::array) || choices.size() > 1)) return fail(Error::InvalidChunk);
  if (choices.size() == 0) {
    // Counts without choices end an answer if something has been said. The same chunk before the
    // first text or call ends nothing, as a server may send counts early.
    counted_ = counted_ || (chunk["usage"].given() && (!text_.empty() || !calls_.empty()));
    return {};
  }
  const Field choice = *choices.elements().begin();
  if (!choice.is(Kind::object) || choice["index"].count().value_or(0) != 0) return fail(Error::InvalidChunk);
  // A server that doesn't stream sends the whole message.
  TRY(readDelta(choice["delta"].given() ? choice["delta"] : choice["message"]));

  // Read after the delta, so that text in the same chunk as the reason is kept.
  const std::string_view reason = choice["finish_reason"].text().value_or("");
  // A later reason may replace stop or toolCalls, but not trouble: contentFilter followed by stop
  // stays contentFilter.
  const bool trouble = finish_ && *finish_ != FinishReason::stop && *finish_ != FinishReason::toolCalls;
  if (!reason.empty() && !trouble) {
    finish_ = finishOf(reason);
    rawFinish_ = keptFinishText(reason);
  }
  return {};
}

Result<> Decoder::readDelta(Field delta) {
  if (!delta.given()) return {};
  const std::string_view role = delta["role"].text().value_or("");
  if (!delta.is(Kind::object) || (!role.empty() && role != "assistant")) return fail(Error::InvalidChunk);
  // An empty function_call passes. One with a name or arguments fails, as does audio, since
  // dropping them would lose part of the answer unnoticed.
  if (!emptyFunctionCall(delta["function_call"]) || delta["audio"].given()) return fail(Error::InvalidChunk);
  TRY(readReasoning(delta));
  TRY(readContent(delta["content"]));
  // Just noted here; reply() turns it into the error, so the words of the refusal are not taken
  // for text.
  refused_ = refused_ || !delta["refusal"].text().value_or("").empty();
  const Field calls = delta["tool_calls"];
  if (calls.given() && !calls.is(Kind::array)) return fail(Error::InvalidChunk);
  if (calls.size() > 0 && request_.options.toolChoice == ToolChoice::none)
    return fail(Error::UnexpectedToolCall);
  // The place within this chunk stands in for a missing index.
  std::uint64_t position = 0;
  for (const Field piece : calls.elements()) TRY(readCall(piece, position++));
  return {};
}

// One budget for reasoning, details and extra content together. Comparing with what is left avoids
// a sum that could overflow, and holds because replayBytes_ stays within maxReplay.
Result<> Decoder::chargeReplay(std::size_t bytes) {
  if (bytes > maxReplay - replayBytes_) return fail(Error::ReplayTooLarge);
  replayBytes_ += bytes;
  return {};
}

// Handles two things at once: the replay gets the fields under the names they came with, to be
// sent back later, while the watcher gets one text.
Result<> Decoder::readReasoning(Field delta) {
  std::string_view shown;
  for (const std::string_view name : ReplayWriter::texts) {
    const Field value = delta[name];
    if (!value.exists()) continue;
    const auto text = value.text();
    if (value.given() && !text) return fail(Error::InvalidChunk);
    TRY(chargeReplay(text.value_or("").size()));
    replay_.addText(name, text);
    if (shown.empty()) shown = text.value_or("");  // some servers say it under both names
  }
  const Field details = delta["reasoning_details"];
  if (details.given() && !details.is(Kind::array)) return fail(Error::InvalidChunk);
  if (details.exists()) replay_.addDetails(details.given());
  for (const Field element : details.elements()) {
    if (!element.is(Kind::object)) return fail(Error::InvalidChunk);
    const std::string text = json::toText(element.value());
    TRY(chargeReplay(text.size() + 1));
    replay_.addDetail(text);
  }
  // A later extra_content replaces the earlier one; it is not joined to it.
  if (const Field extra = delta["extra_content"]; extra.is(Kind::object)) {
    const std::string text = json::toText(extra.value());
    TRY(chargeReplay(text.size()));
    replay_.extra = text;
  }
  // Details without a readable text still announce that reasoning has begun, through an empty
  // piece.
  if (!shown.empty() || details.size() > 0) sendReasoning(shown);
  return {};
}

// The start is sent once per answer, before the first piece; an empty text sends no piece.
void Decoder::sendReasoning(std::string_view text) {
  if (!std::exchange(reasoningStarted_, true)) stream_.send(stream::ReasoningStarted{});
  if (!text.empty()) stream_.send(stream::ReasoningPiece{text});
}

Result<> Decoder::addText(std::string_view text) {
  // Stored first: a piece that breaks the limit fails here and is not shown.
  TRY(appendBounded(text_, text, contentLimit_, Error::ContentTooLarge));
  if (!text.empty()) stream_.send(stream::TextPiece{text});
  return {};
}

// A text, or a list of parts: {"type":"text","text":…}, {"type":"thinking","thinking":[{"type":"text",…}]}.
Result<> Decoder::readContent(Field content) {
  if (!content.given()) return {};
  if (const auto text = content.text()) return addText(*text);
  if (!content.is(Kind::array)) return fail(Error::InvalidChunk);
  for (const Field part : content.elements()) {
    // The type of a part is not looked at, just its fields. Thinking found here is shown, but goes
    // neither into the text nor into the replay.
    if (const auto text = part["text"].text()) TRY(addText(*text));
    const Field thinking = part["thinking"];
    if (const auto text = thinking.text()) sendReasoning(*text);
    for (const Field thought : thinking.elements()) sendReasoning(thought["text"].text().value_or(""));
  }
  return {};
}

// Most servers number the calls of an answer. Some give all of them the number 0, or none: there a call
// begins with a new id and a name, or behind one whose arguments are complete.
Result<PartialCall*> Decoder::callOf(Field piece, std::uint64_t position) {
  // Finds the call that a piece belongs to, or opens a new one. Without an index, the first piece
  // of a chunk counts as 0, the second as 1.
  const std::uint64_t index = piece["index"].count().value_or(position);
  const std::string_view id = piece["id"].text().value_or("");
  const Field function = piece["function"];
  const bool named = !function["name"].text().value_or("").empty();
  // Searched from the back: where several calls share the number 0, a piece continues the latest
  // of them.
  const auto last = std::ranges::find(calls_.rbegin(), calls_.rend(), index, &PartialCall::index);
  if (last != calls_.rend()) {
    const bool otherId = !id.empty() && !last->providerId.empty() && id != last->providerId;
    // Arguments sent as an object have no text, which differs from "" and so counts as more.
    const bool moreArguments = function["arguments"].given() && function["arguments"].text() != "";
    // Say the last call has {"a":1}. A piece with a name and {"a":2} opens a second call, even
    // without an id. Had the last call only {"a": so far, the piece would continue it, as it would
    // without a name.
    if (!named || !(otherId || (moreArguments && isWholeObject(last->arguments)))) return &*last;
  }
  if (calls_.size() == maxCalls) return fail(Error::TooManyTools);
  // Calls without arguments have not been told yet. Telling them now keeps the starts in the order
  // of the calls.
  for (PartialCall& before : calls_) tell(before);
  const std::string_view usable = id.size() <= maxId ? id : "";
  calls_.push_back({.index = index, .id = ids_.assignId(usable), .providerId = std::string(usable)});
  // Points into the vector, so it holds until the next call is added; readCall is done with it by
  // then.
  return &calls_.back();
}

Result<> Decoder::readCall(Field piece, std::uint64_t position) {
  if (!piece.is(Kind::object)) return fail(Error::InvalidChunk);
  PartialCall& call = *TRY(callOf(piece, position));
  if (const Field extra = piece["extra_content"]; extra.is(Kind::object)) {
    call.extra = json::toText(extra.value());
    TRY(chargeReplay(call.extra.size()));
  }
  const Field function = piece["function"];
  // A name may come in pieces: "re" and "ad" make "read". A piece equal to the name so far adds
  // nothing.
  const std::string_view name = function["name"].text().value_or("");
  // Some servers repeat the name in every piece; what was told has lost its marks.
  if (name != call.name && !(call.told && toolNameOf(name) == call.name))
    TRY(appendBounded(call.name, name, maxToolName, Error::IdentityTooLarge));
  const Field arguments = function["arguments"];
  // Some servers send the arguments as an object instead of a text; its JSON is then handled like
  // a text.
  const std::string object = arguments.is(Kind::object) ? json::toText(arguments.value()) : "";
  const std::string_view more = object.empty() ? arguments.text().value_or("") : std::string_view(object);
  // Without arguments the call is not told yet, because more of its name may follow.
  if (more.empty()) return {};
  TRY(appendBounded(call.arguments, more, maxArguments, Error::ArgumentsTooLarge));
  tell(call);
  stream_.send(stream::ArgumentsPiece{more});
  return {};
}

// Announces a call once: at its first arguments, when a later call begins, or at the latest in
// reply(). The name is put into its final form first, so the watcher and the reply see the same
// one.
void Decoder::tell(PartialCall& call) {
  if (std::exchange(call.told, true)) return;
  call.name = toolNameOf(call.name);
  stream_.send(stream::CallStarted{call.id, call.name, {}, {}});
}

// Counts never end an answer: the last ones that can be read hold.
void Decoder::readUsage(Field usage) {
  const auto prompt = usage["prompt_tokens"].count();
  const auto completion = usage["completion_tokens"].count();
  const auto total = usage["total_tokens"].count();
  const auto cached = usage["prompt_tokens_details"]["cached_tokens"].count();
  const auto reasoning = usage["completion_tokens_details"]["reasoning_tokens"].count();
  // A count missing from this chunk leaves the earlier one in place.
  if (prompt) usage_.input = prompt;
  if (completion) usage_.output = completion;
  // A part larger than its whole can't be right and is left out.
  if (cached && cached <= usage_.input) usage_.cacheRead = cached;
  // Some servers count the reasoning only in the total.
  if (prompt && completion && total && *total > *prompt + *completion) {
    // With 100 for the prompt, 20 for the completion and 150 in total, 30 are reasoning and the
    // output becomes 50.
    usage_.reasoning = *total - *prompt - *completion;
    usage_.output = *total - *prompt;
  }
  // The server's own number comes last and wins over the one worked out above. It is compared with
  // the output after that correction.
  if (reasoning && reasoning <= usage_.output) usage_.reasoning = reasoning;
}

// Checks the whole answer and hands it over. A filtered or refused answer fails before anything
// else, whatever text came with it.
Result<ModelReply> Decoder::reply() {
  if (finish_ == FinishReason::contentFilter) return fail(Error::ContentFiltered);
  if (refused_) return fail(Error::Refused);
  ModelReply reply;
  // An answer that ended by its counts alone has no reason, and is taken as stop before it is
  // matched with the calls.
  reply.finish = TRY(fittingFinish(finish_.value_or(FinishReason::stop), !calls_.empty()));
  if (reply.finish == FinishReason::stop && request_.options.toolChoice == ToolChoice::required)
    return fail(Error::RequiredToolMissing);
  for (PartialCall& call : calls_) {
    // Calls that got no arguments are announced here. It has to come before the check of the name,
    // which tell() may change.
    tell(call);
    if (call.name.empty()) return fail(Error::InvalidToolName);
    if (json::textNestsDeeperThan(call.arguments, maxJsonDepth)) return fail(Error::JsonTooDeep);
    ToolCall made{
        .id = std::move(call.id), .name = std::move(call.name), .arguments = std::move(call.arguments)};
    // The replay refers to a call by the id it has after this step, so the extra content is added
    // behind it.
    reply.calls.push_back(ids_.settled(std::move(made), std::move(call.providerId)));
    replay_.addCall(reply.calls.back().id, call.extra);
  }
  reply.replay = replay_.write();
  // Checked again in written form: the budget counted the values, not the keys and marks around
  // them.
  if (reply.replay.size() > maxReplay) return fail(Error::ReplayTooLarge);
  reply.text = std::move(text_);
  reply.generationId = std::move(id_);
  reply.servedModel = markIfSameName(request_.model.model, model_);
  reply.usage = usage_;
  reply.rawFinish = std::move(rawFinish_);
  reply.completed = true;
  return reply;
}

}  // namespace

// Reads events until the answer ends. A finish reason alone doesn't stop the loop, because the
// counts may follow in a later chunk.
ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const Secrets& secrets) {
  EventStream stream(body, request, rules);
  Decoder decoder(stream, request);
  while (true) {
    const auto data = stream.next();
    // A cancel wins even over an answer that is already finished.
    if (!data && data.error() == Error::Cancelled) return fail(Error::Cancelled);
    // Three things end the reading: an error, the end of the stream, and the [DONE] mark.
    if (!data || !*data || **data == "[DONE]") {
      // Nothing that goes wrong after its end can spoil an answer.
      if (decoder.finished()) return TRY(decoder.reply());
      return fail(data ? Error::IncompleteStream : data.error());
    }
    const auto chunk = stream.parse(**data);
    const bool unusable = !chunk || isError(*chunk);
    // Asks for answered(), not finished(): after a finish of providerError, the error chunk is
    // what explains it, and is read below.
    if (unusable && decoder.answered()) return TRY(decoder.reply());
    if (!chunk) return fail(chunk.error());
    if (unusable) return readFailure({}, **data, secrets);
    TRY(decoder.chunk(*chunk));
  }
}

}  // namespace tarv::openaiChat
