// The gateway's stream: parts named by type, whichever provider answers behind it.
#include "engine/base/system/trace.h"
#include "engine/providers/call_ids.h"
#include "engine/providers/gateway.h"
#include "engine/providers/gateway_errors.h"
#include "engine/providers/gateway_replay.h"

namespace tarv::gateway {
namespace {

using namespace providers;
using json::Kind;

// 4 << 20 is 4194304 bytes, for the arguments of one call. It bounds both the streamed pieces and
// the input given whole; exactly this size still passes.
constexpr std::size_t maxArguments = 4 << 20;

constexpr StreamRules rules{
    .eventTooLarge = Error::GatewaySseEventTooLarge,
    .tooDeep = Error::InvalidGatewaySseEvent,
    .invalid = Error::InvalidGatewaySseEvent,
    .malformed = Error::MalformedGatewaySseEvent,
};

// A call's input while it streams in.
struct StreamedInput {
  // The local id from localId(), not the gateway's.
  std::string id;
  std::string name;
  std::string text;
  // Deltas are taken only while open; the end part moves it to ended, the tool call to consumed.
  // Entries stay in the list afterwards, so that late parts are recognised.
  enum class State : std::uint8_t { open, ended, consumed } state = State::open;
};

// "gen_" and 26 characters make 30. The letters leave out I, L, O and U, and lower case is
// refused.
bool isGenerationId(std::string_view id) {
  constexpr std::string_view letters = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
  return id.size() == 30 && id.starts_with("gen_") && id.find_first_not_of(letters, 4) == id.npos;
}

// Several names share a tier; an unknown or empty one gives no tier instead of the standard one.
std::optional<ServiceTier> tierOf(std::string_view name) {
  if (name == "default" || name == "standard") return ServiceTier::standard;
  if (name == "flex") return ServiceTier::flex;
  if (name == "priority" || name == "fast") return ServiceTier::priority;
  if (name == "ultrafast") return ServiceTier::ultrafast;
  return std::nullopt;
}

// One to 128 printable ASCII characters without the space, so control characters and bytes beyond
// ASCII are refused.
bool isProviderName(std::string_view name) {
  return !name.empty() && name.size() <= 128 &&
         std::ranges::all_of(name, [](char c) { return c >= '!' && c <= '~'; });
}

// Whether the upstream provider told which of its output items a text belongs to.
bool namesItem(Field metadata) {
  // The gateway's own entry is skipped, as it says nothing of the upstream's items. An empty
  // itemId or phase counts as none.
  for (const auto [provider, value] : metadata.members()) {
    if (provider == "gateway") continue;
    if (!value["itemId"].text().value_or("").empty() || !value["phase"].text().value_or("").empty())
      return true;
  }
  return false;
}

// The first value in the arguments if it is a text, for a status line: mostly the path or the command.
std::string_view firstText(std::string_view arguments) {
  // {"path":"a.txt"} is cut to the colon, then to "a.txt"}, and gives a.txt. Without a colon
  // find() returns npos, which min() turns into the whole length, so the view ends up empty and is
  // never cut past its end. A number or an object as first value gives an empty view.
  arguments.remove_prefix(std::min(arguments.find(':'), arguments.size()));
  arguments.remove_prefix(std::min(arguments.find_first_not_of(": "), arguments.size()));
  const std::size_t end = arguments.find('"', 1);
  return arguments.starts_with('"') && end != arguments.npos ? arguments.substr(1, end - 1)
                                                             : std::string_view();
}

// Builds one reply from parts handed over in stream order. Each piece of text, reasoning or input
// is sent on at once and also collected here; oddities in calls and results are mostly noted in
// the reply, while limits and replay failures end the decoding. The stream and the secrets are
// held by reference and must outlive the decoder. reply() moves the collected state out, so it
// comes last and only once.
class Decoder {
 public:
  Decoder(EventStream& stream, const ModelCallRequest& request, const Secrets& secrets)
      : stream_(stream), secrets_(secrets), ids_(request.messages), text_(request.answerLimit) {}

  Result<> part(Field part);
  bool finished() const { return finished_; }
  ModelReply reply();

 private:
  void readIdentity(Field part, std::string_view type);
  std::string localId(std::string_view id, bool byProvider);
  Result<> textPart(Field part, std::string_view type);
  Result<> reasoningPart(Field part, std::string_view type);
  Result<> toolInputPart(Field part, std::string_view type);
  Result<> toolCall(Field part);
  Result<> readInput(Field input, StreamedInput* streamed, ToolCall& call);
  void takeArguments(ToolCall& call, std::string_view text);
  void toolResult(Field part);
  // The first problem stays; later ones do not replace it.
  void noteProblem(CallProblem problem) {
    if (!reply_.callProblem) reply_.callProblem = problem;
  }
  void noteError(Field part);
  void finish(Field part);
  StreamedInput* streamedInput(std::string_view id);

  EventStream& stream_;
  const Secrets& secrets_;
  ToolCallIdRegistry ids_;
  std::vector<std::pair<std::string, std::string>> localIds_;  // by the gateway's id
  std::vector<StreamedInput> inputs_;
  // Grows together with reply_.calls, so one index serves both. True once a result that is not
  // preliminary was taken.
  std::vector<bool> finalResult_;  // by call
  ReplayRecorder replay_;

  LimitedText text_;
  ModelReply reply_;
  // Kept only to notice a change of model; it does not go into the reply.
  std::string model_;
  std::optional<StreamErrorClass> error_;
  bool timedOut_ = false;
  bool finished_ = false;
  bool partNamesItem_ = false;  // the open text part
  bool partHasText_ = false;
  bool earlierItemText_ = false;  // an earlier part that named its item
};

// Identity is read from each part before its type is looked at. Unknown types are passed over as
// success, so a new kind of part does not end the stream.
Result<> Decoder::part(Field part) {
  const std::string_view type = part["type"].text().value_or("");
  readIdentity(part, type);
  if (type.starts_with("text-")) return textPart(part, type);
  if (type.starts_with("reasoning-")) return reasoningPart(part, type);
  if (type.starts_with("tool-input-")) return toolInputPart(part, type);
  if (type == "tool-call") return toolCall(part);
  // These three return nothing: what is wrong with them goes into the reply and does not stop the
  // decoding.
  if (type == "tool-result") toolResult(part);
  if (type == "error") noteError(part);
  if (type == "finish") finish(part);
  if (type == "custom" && part["kind"].text() == "openai.compaction") {
    return replay_.note(ReplayRecorder::Kind::compaction, part["id"].text().value_or("compaction"),
                        part["providerMetadata"]);
  }
  return {};
}

void Decoder::readIdentity(Field part, std::string_view type) {
  // The first value is kept, and a different later one sets the mark for good: after A, B, A the
  // kept value is A and identityChanged stays true.
  const auto keep = [this](std::string& kept, std::string_view text) {
    if (kept.empty()) kept = text;
    reply_.identityChanged = reply_.identityChanged || kept != text;
  };
  const auto id = part["providerMetadata"]["gateway"]["generationId"].text();
  // An id of another form is ignored, so it neither becomes the reply's id nor counts as a change.
  if (id && isGenerationId(*id)) keep(reply_.generationId, *id);
  const auto model = type == "response-metadata" ? part["modelId"].text() : std::nullopt;
  if (model && !model->empty() && model->size() <= 1024) keep(model_, *model);
}

// The gateway's ids are kept where the history has no such call yet; what a provider ran itself keeps its id.
std::string Decoder::localId(std::string_view id, bool byProvider) {
  // The start, deltas, end and call of one input all carry the same gateway id and must reach the
  // same local one. So an id is assigned at its first sight and looked up from then on.
  if (byProvider || id.empty()) return std::string(id);
  const auto known = std::ranges::find(localIds_, id, &std::pair<std::string, std::string>::first);
  if (known != localIds_.end()) return known->second;
  return localIds_.emplace_back(id, ids_.assignId(id)).second;
}

Result<> Decoder::textPart(Field part, std::string_view type) {
  const std::string_view id = part["id"].text().value_or("");
  TRY(replay_.note(ReplayRecorder::Kind::text, id, part["providerMetadata"]));
  if (type == "text-start") {
    // Decided at the start of the part, since the deltas that follow need not repeat the metadata.
    partNamesItem_ = namesItem(part["providerMetadata"]);
    partHasText_ = false;
  }
  const std::string_view delta = type == "text-delta" ? part["delta"].text().value_or("") : "";
  // Leaves before the marks below are touched, so a part without text neither causes a blank line
  // nor counts as an earlier item.
  if (delta.empty()) return {};

  // Runs at the first delta with text in each part. Two parts that each name their item, with "A"
  // and "B", give "A\n\nB"; if either names none, the texts are joined directly. The break goes to
  // both the reply and the stream, to keep them alike.
  if (!std::exchange(partHasText_, true)) {
    if (partNamesItem_ && earlierItemText_) {
      text_.append("\n\n");
      stream_.send(stream::TextPiece{"\n\n"});
    }
    earlierItemText_ = partNamesItem_;
  }
  // Measured after the break was added, so the replayed range covers the delta alone. Both ends
  // are read from the kept text and not from the delta's length.
  const std::size_t from = text_.view().size();
  text_.append(delta);
  replay_.extendText(id, from, text_.view().size());
  stream_.send(stream::TextPiece{delta});
  return {};
}

// Reasoning goes to the replay and the stream but not into the reply's text. Its start is
// announced even if no delta follows.
Result<> Decoder::reasoningPart(Field part, std::string_view type) {
  const std::string_view id = part["id"].text().value_or("");
  TRY(replay_.note(ReplayRecorder::Kind::reasoning, id, part["providerMetadata"]));
  if (type == "reasoning-start") stream_.send(stream::ReasoningStarted{});
  const std::string_view delta = type == "reasoning-delta" ? part["delta"].text().value_or("") : "";
  if (delta.empty()) return {};
  // Comes before the sending, so a piece that the replay refuses is not shown.
  TRY(replay_.appendReasoning(id, delta));
  stream_.send(stream::ReasoningPiece{delta});
  return {};
}

// The pointer leads into a vector and holds only until the next input is added.
StreamedInput* Decoder::streamedInput(std::string_view id) {
  const auto found = std::ranges::find(inputs_, id, &StreamedInput::id);
  return found == inputs_.end() ? nullptr : &*found;
}

// Parts out of order are traced and dropped without failing, because the later tool call may still
// bring the whole input itself.
Result<> Decoder::toolInputPart(Field part, std::string_view type) {
  const auto misplaced = [](std::string_view what) {
    log::trace("sse", "event=tool_input_sequence failure={}", what);
    return Result<>();
  };
  const std::string id = localId(part["id"].text().value_or(""), false);
  StreamedInput* input = id.empty() ? nullptr : streamedInput(id);
  if (type == "tool-input-start") {
    const std::string_view name = part["toolName"].text().value_or("");
    if (id.empty()) return misplaced("invalid_start");
    // Starting an id again must not reset the text collected for it.
    if (input)
      return misplaced(input->state != StreamedInput::State::open ? "late_start" : "conflicting_start");
    inputs_.push_back({.id = id, .name = std::string(name)});
    // Without a name nothing is announced yet; toolCall() announces the call later in any case
    // unless the provider ran it.
    if (!name.empty()) stream_.send(stream::CallStarted{id, name, {}, {}});
    return {};
  }
  // Whatever else begins with "tool-input-" is handled as an end.
  const bool delta = type == "tool-input-delta";
  if (!input || input->state != StreamedInput::State::open) {
    return misplaced(delta ? "unmatched_or_late_delta" : "unmatched_or_duplicate_end");
  }
  if (!delta) {
    input->state = StreamedInput::State::ended;
    return {};
  }
  const std::string_view text = part["delta"].text().value_or("");
  // The limit is checked before the piece is sent on, so nothing beyond it reaches the stream.
  TRY(appendBounded(input->text, text, maxArguments, Error::ArgumentsTooLarge));
  stream_.send(stream::ArgumentsPiece{text});
  stream_.send(stream::ArgumentsSoFar{input->id, input->name, input->text});
  return {};
}

Result<> Decoder::toolCall(Field part) {
  ToolCall call;
  const Field executed = part["providerExecuted"];
  // A mark that is no boolean is noted and then read as false, so the call is treated as one for
  // us to run.
  if (executed.exists() && !executed.boolean()) noteProblem(CallProblem::invalidExecutedMark);
  call.providerExecuted = executed.boolean().value_or(false);

  const Field id = part["toolCallId"];
  // A call without a usable id is still kept, with an empty id; the state tells which of the three
  // cases it was.
  if (!id.exists()) {
    call.idState = CallIdState::absent;
  } else if (!id.text()) {
    call.idState = CallIdState::wrongType;
  } else if (id.text()->empty()) {
    call.idState = CallIdState::empty;
  }
  call.id = localId(id.text().value_or(""), call.providerExecuted);
  // A second call with the same id does not get the streamed input, which belongs to the first
  // one.
  const bool repeated = std::ranges::find(reply_.calls, call.id, &ToolCall::id) != reply_.calls.end();
  StreamedInput* streamed = repeated || call.id.empty() ? nullptr : streamedInput(call.id);

  const auto name = part["toolName"].text();
  // The call's own name wins over the streamed one, even when the two conflict.
  call.name = name ? std::string(*name) : streamed ? streamed->name : std::string();
  if (name && streamed && !streamed->name.empty() && streamed->name != *name)
    noteProblem(CallProblem::conflictingName);
  // Has to come before the state is set to consumed: readInput() takes the streamed text only
  // while the state is ended.
  TRY(readInput(part["input"], streamed, call));
  if (streamed) streamed->state = StreamedInput::State::consumed;
  TRY(replay_.note(ReplayRecorder::Kind::toolCall, call.id, part["providerMetadata"]));
  // This announcement carries the complete arguments and may follow one made at the input's start.
  // A call that the provider ran is first reported by toolResult(), with its result.
  if (!call.providerExecuted) {
    stream_.send(stream::CallStarted{call.id, call.name, firstText(call.arguments), call.arguments});
  }
  reply_.calls.push_back(std::move(call));
  finalResult_.push_back(false);
  return {};
}

// The call's own input goes first; the streamed text serves only if there is none. An input such
// as 7 leaves "{}" as arguments, marked nonObjectJson, so the arguments stay parseable while the
// state tells of the fault.
Result<> Decoder::readInput(Field input, StreamedInput* streamed, ToolCall& call) {
  call.arguments = "{}";
  if (input.is(Kind::string)) {
    takeArguments(call, *input.text());
  } else if (input.is(Kind::object) || input.is(Kind::array)) {
    call.arguments = json::toText(input.value());
    if (input.is(Kind::array)) call.argumentsState = ArgumentsState::nonObjectJson;
  } else if (input.exists()) {
    call.argumentsState = ArgumentsState::nonObjectJson;
  } else if (streamed && streamed->state == StreamedInput::State::ended) {
    takeArguments(call, streamed->text);
  } else {
    // An input still open was cut off before its end; with no streamed input at all there was
    // nothing to read. Either way the call stays, with "{}".
    noteProblem(streamed && streamed->state == StreamedInput::State::open ? CallProblem::incompleteInput
                                                                          : CallProblem::invalidInput);
  }
  // Checked here too, as an input given whole never went through the bounded append.
  return call.arguments.size() <= maxArguments ? Result<>() : fail(Error::ArgumentsTooLarge);
}

// Also what is no JSON: the model will be told what was wrong with it.
void Decoder::takeArguments(ToolCall& call, std::string_view text) {
  json::Document json;
  call.arguments = text;
  if (const auto parsed = json.parse(text)) {
    // [1] is valid JSON but no set of named arguments, so it is kept and marked.
    if (!parsed->is(Kind::object)) call.argumentsState = ArgumentsState::nonObjectJson;
    return;
  }
  call.argumentsState = ArgumentsState::malformedJson;
  log::trace("sse", "event=tool_argument_integrity call_id={} tool_name={} bytes={} failure=malformed_json",
             call.id, call.name, text.size());
}

// The checks run from the id to the content, and the first that fails is noted and drops the
// result; the stream goes on.
void Decoder::toolResult(Field part) {
  const Field id = part["toolCallId"];
  if (!id.exists()) return noteProblem(CallProblem::absentId);
  if (!id.text()) return noteProblem(CallProblem::wrongTypeId);
  if (id.text()->empty()) return noteProblem(CallProblem::emptyId);
  const std::string known = localId(*id.text(), false);
  // Calls run by the provider keep the gateway's id while others hold the local one, so both forms
  // are compared.
  const auto answers = [&](const ToolCall& call) { return call.id == *id.text() || call.id == known; };
  const auto call = std::ranges::find_if(reply_.calls, answers);
  if (call == reply_.calls.end()) return noteProblem(CallProblem::unmatched);
  // With two calls of the same id the result could belong to either, so neither gets it.
  if (std::ranges::count_if(reply_.calls, answers) > 1) return noteProblem(CallProblem::ambiguous);
  const auto index = static_cast<std::size_t>(call - reply_.calls.begin());
  if (!call->providerExecuted) return noteProblem(CallProblem::notProviderExecuted);
  if (finalResult_[index]) return noteProblem(CallProblem::repeatedResult);
  const Field preliminary = part["preliminary"];
  if (preliminary.exists() && !preliminary.boolean()) return noteProblem(CallProblem::invalidPreliminaryMark);
  if (!part["result"].given()) return noteProblem(CallProblem::missingResult);
  // A preliminary result is stored as well, and later ones overwrite it until a final one arrives.
  call->providerResult = json::toText(part["result"].value());
  finalResult_[index] = !preliminary.boolean().value_or(false);
  // Once any problem was noted for the reply, the result is stored but no longer announced.
  if (finalResult_[index] && !reply_.callProblem) stream_.send(stream::CallComplete{*call});
}

void Decoder::noteError(Field part) {
  const json::Value value = part.value();
  const StreamErrorClass found = classifyStreamError(value);
  // Only a higher rank replaces the kept error; among equals the first stays. The detail changes
  // along with the class, so both describe the same error.
  if (error_ && rankOf(found) <= rankOf(*error_)) return;
  error_ = found;
  reply_.failureDetail = failureDetail(value, secrets_);
}

void Decoder::finish(Field part) {
  finished_ = true;
  const Field reason = part["finishReason"];
  reply_.finish = parseFinishReasonEvent(reason["unified"].text().value_or(""));
  const std::string_view raw = reason["raw"].text().value_or("");
  reply_.rawFinish = keptFinishText(raw);
  // With an unknown reason the stream is over but the reply is not completed: usage, provider,
  // tier and timeout stay unset, and only the raw reason is kept.
  if (!reply_.finish) return;
  reply_.completed = true;
  // The detail of an earlier error part is preferred to this one.
  if (reply_.finish == FinishReason::providerError && reply_.failureDetail.empty()) {
    reply_.failureDetail = failureDetail(part.value(), secrets_);
  }
  const Field usage = part["usage"];
  const Field input = usage["inputTokens"];
  const Field output = usage["outputTokens"];
  reply_.usage = {.input = input["total"].count(),
                  .output = output["total"].count(),
                  .cacheRead = input["cacheRead"].count(),
                  .cacheWrite = input["cacheWrite"].count(),
                  .reasoning = output["reasoning"].count()};
  Field own = part["providerMetadata"]["gateway"];
  const Field routing = own["routing"];
  const auto served =
      routing["finalProvider"].text() ? routing["finalProvider"].text() : routing["resolvedProvider"].text();
  if (served && isProviderName(*served)) reply_.servedBy = *served;
  // Only the tier is looked up under the second spelling; the routing above has already been read
  // from the first.
  if (!own["serviceTier"].exists()) own = part["provider_metadata"]["gateway"];
  reply_.tier = tierOf(own["serviceTier"].text().value_or(""));

  constexpr std::string_view timeout = "gateway_stream_timeout";
  // The timeout may be named in the raw reason or in a code or type, within either error object or
  // the part itself.
  timedOut_ = raw == timeout;
  for (const Field holder : {part["error"], part["providerError"], part}) {
    timedOut_ = timedOut_ || holder["code"].text() == timeout || holder["type"].text() == timeout;
  }
}

ModelReply Decoder::reply() {
  reply_.text = text_.take();
  reply_.streamFailure = streamFailure(reply_.finish, error_, timedOut_);
  const auto finish = reply_.finish;
  // A replay is written only for a reply that ended in order. After an error, an unknown reason or
  // a stream without a finish it stays unset, so a broken reply is not replayed; "other" counts
  // only for a compaction.
  const bool whole = finish == FinishReason::stop || finish == FinishReason::length ||
                     finish == FinishReason::toolCalls ||
                     (finish == FinishReason::other && reply_.rawFinish == "compaction");
  if (whole) reply_.replay = replay_.write();
  return std::move(reply_);
}

}  // namespace

// Reads until the finish part and takes nothing after it. A failure to read, parse or decode
// returns at once, and what was collected so far is lost.
ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const Secrets& secrets) {
  EventStream stream(body, request, rules);
  Decoder decoder(stream, request, secrets);
  while (!decoder.finished()) {
    const auto data = TRY(stream.next());
    // An end without a finish part is no failure: the reply is returned with what arrived, but not
    // marked as completed.
    if (!data || *data == "[DONE]") {
      log::trace("gateway", "event=stream_ended reason={}",
                 data ? "done_without_finish" : "eof_without_finish");
      break;
    }
    TRY(decoder.part(TRY(stream.parse(*data))));
  }
  return decoder.reply();
}

}  // namespace tarv::gateway
