// The stream of an interaction: numbered steps between interaction.created and interaction.completed.
#include "engine/providers/call_ids.h"
#include "engine/providers/gemini.h"

namespace tarv::gemini {
namespace {

using namespace providers;
using json::Kind;

constexpr std::size_t maxSteps = 1024;
constexpr std::size_t maxCalls = 128;
constexpr std::size_t maxId = 256;
constexpr std::size_t maxArguments = 1 << 20;
// 8 MiB of answer text. The caller's own limit can lower this but not raise it.
constexpr std::size_t maxContent = 8 << 20;
// Longer details are replaced by a fixed sentence, not cut.
constexpr std::size_t maxFailure = 65536;

constexpr StreamRules rules{.malformed = Error::MalformedInteractionsEvent};

// `other` stands for step types not handled here. Such a step still takes its place in the
// numbering, but its deltas are skipped.
enum class StepKind : std::uint8_t { output, thought, call, other };

// Steps are kept in the order of their index in the stream and are not removed, so the index finds
// them directly.
struct Step {
  StepKind kind;
  // A position in thoughts_ or calls_, depending on the kind: a thought followed by two calls
  // gives 0, 0, 1. It has no meaning for the other kinds.
  std::size_t item = 0;  // of its thought or call
  // Cleared by step.stop; a later delta or second stop for the step is then an error.
  bool open = true;
};

struct Thought {
  std::string summary;
  std::string signature;
};

// `id` is the one that tarv uses and `providerId` the one that came over the wire, which may be
// empty. `arguments` grows piece by piece and takes precedence over `input`.
struct PendingCall {
  std::string id;
  std::string providerId;
  std::string name;
  std::string arguments;
  std::string input;  // what the step began with, if it was more than {}
};

// Codes must match exactly; one that isn't in the table becomes the general providerError.
ProviderErrorKind errorKind(std::string_view code) {
  using enum ProviderErrorKind;
  constexpr std::pair<std::string_view, ProviderErrorKind> kinds[] = {
      {"invalid_request", invalidRequest},
      {"invalid_argument", invalidRequest},
      {"unauthorized", unauthorized},
      {"unauthenticated", unauthorized},
      {"forbidden", forbidden},
      {"permission_denied", forbidden},
      {"request_too_large", requestTooLarge},
      {"payload_too_large", requestTooLarge},
      {"too_many_requests", rateLimited},
      {"resource_exhausted", rateLimited},
      {"rate_limit_exceeded", rateLimited},
      {"internal", serverError},
      {"server_error", serverError},
      {"internal_error", serverError},
      {"bad_gateway", badGateway},
      {"overloaded", unavailable},
      {"unavailable", unavailable},
      {"service_unavailable", unavailable},
      {"gateway_timeout", gatewayTimeout},
      {"deadline_exceeded", gatewayTimeout},
  };
  const auto found = std::ranges::find(kinds, code, &std::pair<std::string_view, ProviderErrorKind>::first);
  return found == std::end(kinds) ? providerError : found->second;
}

// The view belongs to the event, so whatever outlives the event has to be copied.
Result<std::string_view> requiredText(Field object, std::string_view name) {
  const auto text = object[name].text();
  return text ? Result<std::string_view>(*text) : fail(Error::InvalidEvent);
}

// Takes events one by one and builds up the reply. The state goes from start to created to
// completed, and an error event leads to failed from anywhere. reply() and takeFailure() move the
// contents out, so each is good for one call, after completed or failed respectively.
class Decoder {
 public:
  // The stream and the request are held by reference and must outlive the decoder. With no limit
  // from the caller contentLimit_ is 8 MiB; a limit of 1000 stays 1000.
  Decoder(EventStream& stream, const ModelCallRequest& request)
      : stream_(stream),
        request_(request),
        contentLimit_(std::min<std::uint64_t>(request.answerLimit.value_or(maxContent), maxContent)),
        ids_(request.messages) {}

  enum class State : std::uint8_t { start, created, completed, failed };

  Result<> event(Field event, std::string_view data);
  State state() const { return state_; }
  ProviderFailure takeFailure() { return std::move(failure_); }
  Result<ModelReply> reply();

 private:
  Result<> checkId(Field interaction);
  Result<> startStep(Field event);
  Result<> startCall(Field step);
  Result<> startThought(Field step);
  Result<> delta(Field event);
  Result<> complete(Field event, std::string_view data);
  Result<> readUsage(Field usage);
  Result<Step*> openStep(Field event);
  template <class Append>
  Result<> appendItems(Field items, Append append);
  Result<> appendText(std::string_view text);
  Result<> appendSummary(Thought& thought, std::string_view text);
  Result<> appendReplay(std::string& to, std::string_view text);
  Result<> checkFinish() const;
  std::string replay() const;
  void recordFailure(ProviderErrorKind kind, std::string_view data);

  EventStream& stream_;
  const ModelCallRequest& request_;
  const std::uint64_t contentLimit_;
  ToolCallIdRegistry ids_;

  State state_ = State::start;
  std::vector<Step> steps_;
  std::vector<PendingCall> calls_;
  std::vector<Thought> thoughts_;
  // Bytes of all summaries and signatures together, checked against maxReplay.
  std::size_t replayBytes_ = 0;
  std::string text_;
  std::string id_;
  std::string status_;
  // Empty means that the provider gave no such count, which is not the same as zero.
  std::optional<std::uint64_t> input_, output_, cached_, thinking_;
  FinishReason finish_ = FinishReason::other;
  ProviderFailure failure_;
};

// The message is the whole event as it came, not just its message field. The failed state is what
// ends the loop in decodeStream.
void Decoder::recordFailure(ProviderErrorKind kind, std::string_view data) {
  failure_.kind = kind;
  failure_.message = data.size() <= maxFailure ? data : "Provider error details exceeded the local limit";
  state_ = State::failed;
}

Result<> Decoder::event(Field event, std::string_view data) {
  const std::string_view type = TRY(requiredText(event, "event_type"));
  // Checked before the state, so an error is accepted even ahead of interaction.created or after
  // completion.
  if (type == "error") {
    recordFailure(errorKind(event["error"]["code"].text().value_or("")), data);
    return {};
  }
  if (type == "interaction.created") {
    if (state_ != State::start) return fail(Error::InvalidEvent);
    state_ = State::created;
    return checkId(event["interaction"]);
  }
  const bool start = type == "step.start";
  const bool stop = type == "step.stop";
  const bool end = type == "interaction.completed";
  // Unknown event types are skipped before the state check, so they may come at any point without
  // breaking the stream.
  if (!start && !stop && !end && type != "step.delta") return {};  // what is new
  // Steps count only between creation and completion; after interaction.completed a further step
  // event is an error.
  if (state_ != State::created) return fail(Error::InvalidEvent);
  if (start) return startStep(event);
  if (end) return complete(event, data);
  if (!stop) return delta(event);
  TRY(openStep(event))->open = false;
  return readUsage(event["usage"]);
}

// The id may be missing, and it may first appear at completion, but once known it can't change: a,
// then none, keeps a, while a, then b, is ConflictingIdentity.
Result<> Decoder::checkId(Field interaction) {
  if (!interaction.is(Kind::object)) return fail(Error::InvalidEvent);
  const Field given = interaction["id"];
  if (given.given() && !given.text()) return fail(Error::InvalidEvent);
  const std::string_view id = given.text().value_or("");
  if (id.size() > maxId) return fail(Error::IdentityTooLarge);
  if (!id.empty() && !id_.empty() && id != id_) return fail(Error::ConflictingIdentity);
  if (!id.empty()) id_ = id;
  return {};
}

// Runs at each step.stop and at completion. A new count replaces the old one, so 100 followed by
// 120 gives 120, not 220. A malformed input or output total is an error, whereas a malformed
// cached or thought count is ignored.
Result<> Decoder::readUsage(Field usage) {
  if (!usage.given()) return {};
  if (!usage.is(Kind::object)) return fail(Error::InvalidEvent);
  for (const auto& [name, count] :
       {std::pair{"total_input_tokens", &input_}, {"total_output_tokens", &output_}}) {
    const Field value = usage[name];
    if (value.given() && !value.count()) return fail(Error::InvalidEvent);
    if (value.given()) *count = value.count();
  }
  if (const auto count = usage["total_cached_tokens"].count()) cached_ = count;
  if (const auto count = usage["total_thought_tokens"].count()) thinking_ = count;
  return {};
}

Result<> Decoder::startStep(Field event) {
  // The index must be the number of steps so far: after two steps, the next is 2. A missing index
  // is unequal to any number and fails here too.
  if (event["index"].count() != steps_.size()) return fail(Error::InvalidEvent);
  if (steps_.size() == maxSteps) return fail(Error::TooManySteps);
  const Field step = event["step"];
  const std::string_view type = TRY(requiredText(step, "type"));
  if (type == "function_call") return startCall(step);
  if (type == "thought") return startThought(step);
  // Recorded even for an unknown type, or the next index would no longer fit.
  steps_.push_back({type == "model_output" ? StepKind::output : StepKind::other});
  if (type != "model_output") return {};
  return appendItems(step["content"], [this](std::string_view text) { return appendText(text); });
}

Result<> Decoder::startCall(Field step) {
  const Field id = step["id"];
  if (id.given() && !id.text()) return fail(Error::InvalidEvent);
  const std::string_view name = TRY(requiredText(step, "name"));
  // Only the length is checked here; checkFinish looks at the form of the name.
  if (name.size() > maxToolName) return fail(Error::IdentityTooLarge);
  if (request_.options.toolChoice == ToolChoice::none) return fail(Error::UnexpectedToolCall);
  if (calls_.size() == maxCalls) return fail(Error::TooManyTools);

  PendingCall call{.providerId = std::string(id.text().value_or("")), .name = std::string(name)};
  // An overlong id of a call is dropped, not refused as for an interaction, and the call goes on
  // as if it had come without one.
  if (call.providerId.size() > maxId) call.providerId.clear();
  call.id = ids_.assignId(call.providerId);
  const Field input = step["arguments"];
  if (input.given() && !input.is(Kind::object)) return fail(Error::InvalidEvent);
  // An empty object is not kept, since reply() puts in {} anyway when no arguments arrive.
  if (input.size() > 0) call.input = json::toText(input.value());
  if (call.input.size() > maxArguments) return fail(Error::ArgumentsTooLarge);
  // Taken before the push below, so the size is the position that the call is about to get.
  steps_.push_back({StepKind::call, calls_.size()});
  calls_.push_back(std::move(call));
  // Read from the stored call, because `call` has been moved from.
  stream_.send(stream::CallStarted{calls_.back().id, calls_.back().name, {}, {}});
  return {};
}

Result<> Decoder::startThought(Field step) {
  steps_.push_back({StepKind::thought, thoughts_.size()});
  // This reference holds because nothing below adds a thought. Later deltas go by position
  // instead, as the vector may have moved its elements by then.
  Thought& thought = thoughts_.emplace_back();
  stream_.send(stream::ReasoningStarted{});
  if (step["signature"].exists()) TRY(appendReplay(thought.signature, TRY(requiredText(step, "signature"))));
  return appendItems(step["summary"], [&](std::string_view text) { return appendSummary(thought, text); });
}

// Of a list of parts the texts.
template <class Append>
Result<> Decoder::appendItems(Field items, Append append) {
  // A missing list is fine and parts of other types are skipped, but a part without a type is an
  // error.
  if (!items.given()) return {};
  if (!items.is(Kind::array)) return fail(Error::InvalidEvent);
  for (const Field item : items.elements()) {
    if (TRY(requiredText(item, "type")) == "text") TRY(append(TRY(requiredText(item, "text"))));
  }
  return {};
}

// The pointer goes into steps_ and is good only until the next step is added.
Result<Step*> Decoder::openStep(Field event) {
  const auto index = event["index"].count();
  if (!index || *index >= steps_.size() || !steps_[*index].open) return fail(Error::InvalidEvent);
  return &steps_[*index];
}

Result<> Decoder::delta(Field event) {
  const Step& step = *TRY(openStep(event));
  const Field delta = event["delta"];
  const std::string_view type = TRY(requiredText(delta, "type"));
  constexpr std::pair<std::string_view, StepKind> kinds[] = {{"text", StepKind::output},
                                                             {"arguments_delta", StepKind::call},
                                                             {"thought_summary", StepKind::thought},
                                                             {"thought_signature", StepKind::thought}};
  const auto known = std::ranges::find(kinds, type, &std::pair<std::string_view, StepKind>::first);
  // Unknown deltas are skipped, and so is whatever belongs to an unknown step.
  if (known == std::end(kinds) || step.kind == StepKind::other) return {};
  // Also guards the lookups below: the item of a call is a position in calls_ and would pick a
  // wrong or absent thought.
  if (known->second != step.kind) return fail(Error::InvalidEvent);

  if (type == "text") return appendText(TRY(requiredText(delta, "text")));
  // A signature may come in several pieces, which are joined in order.
  if (type == "thought_signature")
    return appendReplay(thoughts_[step.item].signature, TRY(requiredText(delta, "signature")));
  if (type == "thought_summary") {
    const Field content = delta["content"];
    if (TRY(requiredText(content, "type")) != "text") return {};
    return appendSummary(thoughts_[step.item], TRY(requiredText(content, "text")));
  }
  const std::string_view text = TRY(requiredText(delta, "arguments"));
  // Checked against the limit before the piece is sent on, so no listener sees arguments beyond
  // it.
  TRY(appendBounded(calls_[step.item].arguments, text, maxArguments, Error::ArgumentsTooLarge));
  if (!text.empty()) stream_.send(stream::ArgumentsPiece{text});
  return {};
}

// The text of all output steps runs together into one string, and the limit is for the sum.
Result<> Decoder::appendText(std::string_view text) {
  TRY(appendBounded(text_, text, contentLimit_, Error::ContentTooLarge));
  if (!text.empty()) stream_.send(stream::TextPiece{text});
  return {};
}

Result<> Decoder::appendSummary(Thought& thought, std::string_view text) {
  TRY(appendReplay(thought.summary, text));
  if (!text.empty()) stream_.send(stream::ReasoningPiece{text});
  return {};
}

// Written as a subtraction so that the sum can't overflow; replayBytes_ never exceeds maxReplay.
// With 10 bytes left, a piece of 10 fits and one of 11 fails before anything is added.
Result<> Decoder::appendReplay(std::string& to, std::string_view text) {
  if (text.size() > maxReplay - replayBytes_) return fail(Error::ReplayTooLarge);
  replayBytes_ += text.size();
  to += text;
  return {};
}

Result<> Decoder::complete(Field event, std::string_view data) {
  const Field interaction = event["interaction"];
  TRY(checkId(interaction));
  TRY(readUsage(interaction["usage"]));
  const std::string_view status = TRY(requiredText(interaction, "status"));
  // The interaction can end without an error event and still have failed; this too becomes a
  // provider failure.
  if (status == "failed" || status == "cancelled") {
    recordFailure(ProviderErrorKind::providerError, data);
    return {};
  }
  if (status == "completed") {
    finish_ = FinishReason::stop;
  } else if (status == "incomplete") {
    finish_ = FinishReason::length;
  } else if (status == "requires_action") {
    finish_ = FinishReason::toolCalls;
  } else {
    // Unlike an unknown event, an unknown status can't be skipped, since the reply needs a finish
    // reason.
    return fail(Error::InvalidFinishReason);
  }
  status_ = keptFinishText(status);
  state_ = State::completed;
  return {};
}

// The status and the calls must agree: requires_action needs at least one call, and completed
// allows none. An incomplete answer may have calls or not, so a required tool is missed only after
// completed.
Result<> Decoder::checkFinish() const {
  if (finish_ == FinishReason::toolCalls && calls_.empty()) return fail(Error::InconsistentFinishReason);
  if (finish_ == FinishReason::stop) {
    if (!calls_.empty()) return fail(Error::InconsistentFinishReason);
    if (request_.options.toolChoice == ToolChoice::required) return fail(Error::RequiredToolMissing);
  }
  for (const PendingCall& call : calls_) {
    if (!isToolName(call.name)) return fail(Error::InvalidToolName);
    if (json::textNestsDeeperThan(call.arguments, maxJsonDepth)) return fail(Error::JsonTooDeep);
  }
  return {};
}

// Without thoughts this is an empty string, not []. The summary pieces of a thought become one
// text part: "ab" and "cd" are written as "abcd". A thought without a summary keeps its place,
// with an empty list.
std::string Decoder::replay() const {
  std::string out;
  if (thoughts_.empty()) return out;
  json::JsonWriter w(out);
  w.beginArray();
  for (const Thought& thought : thoughts_) {
    w.beginObject().member("type", "thought").member("signature", thought.signature);
    w.key("summary").beginArray();
    if (!thought.summary.empty())
      w.beginObject().member("type", "text").member("text", thought.summary).endObject();
    w.endArray().endObject();
  }
  w.endArray();
  return out;
}

Result<ModelReply> Decoder::reply() {
  // Must come first, as the calls are moved out below.
  TRY(checkFinish());
  ModelReply reply;
  reply.replay = replay();
  // Measured again, because keys and escapes make the written form longer than the bytes counted:
  // a line break is one byte there and two in JSON.
  if (reply.replay.size() > maxReplay) return fail(Error::ReplayTooLarge);
  reply.text = std::move(text_);
  for (PendingCall& call : calls_) {
    // Streamed arguments win, then those the step began with, then an empty object.
    if (call.arguments.empty()) call.arguments = call.input.empty() ? "{}" : std::move(call.input);
    ToolCall made{
        .id = std::move(call.id), .name = std::move(call.name), .arguments = std::move(call.arguments)};
    reply.calls.push_back(ids_.settled(std::move(made), std::move(call.providerId)));
  }
  reply.finish = finish_;
  reply.rawFinish = status_;
  reply.generationId = std::move(id_);
  reply.usage.input = input_;
  reply.usage.cacheRead = cached_;
  reply.usage.reasoning = thinking_;
  // Thought tokens are counted apart from the output, so they are added: 100 and 40 give 140. If
  // only one count came, the other is taken as zero; if neither did, the sum stays empty.
  reply.usage.output =
      output_ || thinking_ ? std::optional(output_.value_or(0) + thinking_.value_or(0)) : std::nullopt;
  reply.completed = true;
  return reply;
}

}  // namespace

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request, const Secrets&) {
  EventStream stream(body, request, rules);
  Decoder decoder(stream, request);
  // A failure ends the loop at once, but completion doesn't: reading goes on to the end of the
  // stream or [DONE], so an error that comes late still counts.
  while (decoder.state() != Decoder::State::failed) {
    const auto data = TRY(stream.next());
    if (!data || *data == "[DONE]") {
      // A stream that breaks off before interaction.completed gives an error, not the text
      // received so far.
      if (decoder.state() != Decoder::State::completed) return fail(Error::IncompleteStream);
      return TRY(decoder.reply());
    }
    TRY(decoder.event(TRY(stream.parse(*data)), *data));
  }
  // Returned as a value of the outcome, so callers can tell a failure told by the provider from an
  // error in reading the stream.
  return decoder.takeFailure();
}

}  // namespace tarv::gemini
