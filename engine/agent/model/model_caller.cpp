/*
 * Repeats a model request until there is a usable answer or a reason to end the turn. Each pass of
 * ask builds and encodes the request, lets the compactor and the input limit judge it, sends it
 * through callModel and gives the outcome to onBrokenCall, onRefusal or onReply. A handler returns
 * an ending to stop, or nothing to go round again after changing what the next request is built
 * from, such as tuning_, the credential or the turn's memory. Waits go through waitOrEnd, which
 * saves a checkpoint first. Flags cleared at the start of ask keep one-time mends from repeating
 * within a step.
 */
#include "engine/agent/model/model_caller.h"

#include <fmt/format.h>

#include "engine/agent/model/cache_warmer.h"
#include "engine/agent/model/failure_class.h"
#include "engine/agent/turn/steering.h"
#include "engine/auth/credentials.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/providers/failure.h"
#include "engine/tools/call_titles.h"

namespace tarv {
namespace {

constexpr std::string_view callCutOff =
    "The previous response ended during an incomplete tool call. tarv did not execute that call. Recreate it "
    "only if it is still needed.";
constexpr std::string_view searchCutOff =
    "The previous response ended while a search was running at the provider, and tarv did not run any other "
    "call from it. Use a search result shown above, or search again if you still need one.";

// What the model is told about calls that it had begun when its answer broke off.
std::string_view instructionAfter(const std::vector<BegunCall>& begun) {
  // Must come first, because all_of is true for an empty list and would give the search text. A
  // mix of searches and other calls gets the general text.
  if (begun.empty()) return {};
  const bool searches = std::ranges::all_of(begun, tools::isHostedSearch, &BegunCall::name);
  return searches ? searchCutOff : callCutOff;
}

// Others than these are renewed by their own provider, or by nobody.
bool isRenewable(CredentialKind kind) {
  return auth::isSignIn(kind) || kind == CredentialKind::storedKey || kind == CredentialKind::configured;
}

}  // namespace

// Leaves in three ways: a usable answer, an ending that the user reads, or an error passed up by
// TRY, such as a cancellation.
Result<ModelAnswer> ModelCaller::ask(RequestTuning tuning) {
  tuning_ = std::move(tuning);
  // limitRefused_ is not cleared with the flags below, so an output limit that was refused once is
  // not asked for again in later steps.
  if (limitRefused_) tuning_.outputLimit.reset();
  tuning_.withoutEffortChange = turn_.memory.refusesEffortChanges;
  credentialRenewed_ = prefillMended_ = misreadOnce_ = false;
  repeats_ = 0;
  status_.begin();
  compactor_.beginStep();
  while (true) {
    // Built anew on each pass, because the handlers and the compactor change what it is made from.
    ModelCallRequest request = TRY(model::assembleRequest(turn_, tuning_));
    TRY(body_.encode(request));
    // Before the compactor's check, so that it judges the request against the window that the
    // server really has.
    heedLoadedContext();
    const Compactor::Next next = TRY(compactor_.check(request, body_));
    if (next == Compactor::Next::makeAgain) continue;
    if (next == Compactor::Next::tooLong) return tooLong();
    // After the compactor, so that only a request about to be sent counts towards the limit.
    if (MaybeEnding ending = checkLimits()) return std::move(*ending);
    std::optional<ModelCallRequest> toWarm;
    // Copied because the request is moved into the call below. Warming starts only once the answer
    // proves usable.
    if (turn_.warmer && turn_.warmer->onRequest(request)) toWarm = request;
    const std::int64_t sentAt = clock::nowMs();
    CallEnd end = model::callModel(turn_, std::move(request), status_, tuning_.continuesText);
    // One that was held back for its language counts when the user stops it.
    const bool cancelled = !end.outcome && end.outcome.error() == Error::Cancelled;
    // Keeps only text that is not blank and that the user saw, with the exception above for a
    // stop.
    partial_ = (end.showed() || cancelled) && !text::isBlank(end.text) ? end.text : "";

    MaybeEnding ending;
    if (!end.outcome) {
      ending = TRY(onBrokenCall(end));
    } else if (const auto failure = model::refusalIn(*end.outcome)) {
      ending = TRY(onRefusal(end, *failure));
    } else {
      ModelReply& reply = std::get<ModelReply>(*end.outcome);
      // Needed because no ending can mean two things: the reply is accepted, or it is to be asked
      // for again.
      bool usable = false;
      ending = TRY(onReply(reply, end.heldBack, usable));
      if (usable) {
        status_.succeeded();
        heedLoadedContext();
        unreadableCalls_ = 0;
        body_.accepted(reply.usage.input);
        // The last entry is the one that callModel appended for this call.
        turn_.record.turn.modelCalls.back().estimate = body_.estimate(reply.usage.input);
        if (toWarm) turn_.warmer->start(std::move(*toWarm), sentAt);
        partial_.clear();
        // Reads the reply, so it must come before the move into the answer.
        noteServedTier(reply);
        return Answer{std::move(reply), std::move(end.begunCalls)};
      }
    }
    // Reached only when the reply is not used; with a usable one the begun calls travel in the
    // answer.
    closeBegunCalls(end);
    const std::string partial = takePartialText();
    if (ending) {
      // Only a failed end carries the partial text as its answer.
      if (ending->end == TurnEnd::failed) ending->answer = partial;
      return std::move(*ending);
    }
    // The user has read part of an answer that now begins again, so a mark separates the two.
    if (!partial.empty()) {
      turn_.host.view.assistantOutput(
          {.kind = AssistantOutput::Kind::restarted, .text = "\n\n↻ Restarted the answer\n\n"});
    }
  }
}

// A local server may remember less than the model could take.
void ModelCaller::heedLoadedContext() {
  constexpr std::uint32_t least = 16384;  // instructions, tools and some conversation
  const std::string& model = turn_.options.model.model;
  const auto loaded = turn_.options.provider->loadedContext(model);
  if (!loaded) return;
  if (*loaded >= least) {
    // The window can only shrink: 32768 loaded against a known 131072 gives 32768, and 200000
    // loaded leaves 131072. If no window was known, the loaded one is taken. Below the minimum the
    // window stays as it is and the user gets a warning.
    turn_.capabilities.contextWindow = std::min(*loaded, turn_.capabilities.contextWindow.value_or(*loaded));
    return;
  }
  turn_.host.view.notice(
      fmt::format(
          "The server runs {} with a context of {} tokens. That is less than an agent needs: it forgets "
          "its instructions. Start it with more, for example OLLAMA_CONTEXT_LENGTH=32768 ollama serve",
          text::sanitized(model), *loaded),
      NoticeLevel::warning, true);
}

// Works outside of ask's loop with default tuning. The request must be encoded first, since the
// compactor is given the body along with it.
Result<> ModelCaller::compact() {
  ModelCallRequest request = TRY(model::assembleRequest(turn_, {}));
  TRY(body_.encode(request));
  return compactor_.compact(request, body_);
}

// The client was told of calls that will never run.
void ModelCaller::closeBegunCalls(const CallEnd& end) const {
  // Picks one of three reasons for each call. Unreadable arguments come first, as the most exact;
  // then a completed reply or a cancellation counts as cancelled, and everything else as an
  // interrupted connection.
  const ModelReply* reply = end.outcome ? std::get_if<ModelReply>(&*end.outcome) : nullptr;
  const bool dropped =
      (reply && reply->completed) || (!end.outcome && end.outcome.error() == Error::Cancelled);
  for (const BegunCall& call : end.begunCalls) {
    const bool unreadable = reply && std::ranges::any_of(reply->calls, [&](const ToolCall& given) {
                              return given.id == call.id && !given.usable();
                            });
    const std::string tool = tools::shownName(call.name);
    if (unreadable)
      model::closeCall(turn_, call, ToolOutcome::failed, tool + " failed: invalid JSON arguments");
    else if (dropped)
      model::closeCall(turn_, call, ToolOutcome::cancelled, "Cancelled " + tool);
    else
      model::closeCall(turn_, call, ToolOutcome::failed,
                       fmt::format("Connection interrupted before {} ran", tool));
  }
}

Ending ModelCaller::tooLong() {
  log::event(turn_.trace(), "agent", "no_compactable_context", "request_bytes={} estimated_tokens={}",
             body_.bytes(), body_.tokens());
  status_.gaveUp(FailureClass::tooLong);
  // Set when the provider itself refused for length and compaction was tried after it; its wording
  // is more exact than the general one below.
  if (refusal_) return std::move(*refusal_);
  return Ending::failed(
      "context_full",
      fmt::format(
          "This conversation is too long for {}, and there is nothing in it to sum up.\n└ Start a new "
          "session, or choose a model with a larger context window.",
          turn_.options.model.model),
      Error::ContextCapacityExceeded);
}

// Zero means no limit. With a limit of 100000 and 70000 already sent, a request of 30000 tokens
// passes and one of 30001 ends the turn. The inner min keeps the unsigned subtraction from
// wrapping once more than the limit was sent.
ModelCaller::MaybeEnding ModelCaller::checkLimits() {
  const std::uint64_t tokens = body_.tokens();
  const std::uint64_t limit = turn_.inputLimit;
  if (limit != 0 && tokens > limit - std::min(limit, sentTokens_)) {
    return Ending{
        .reason = "input_limit",
        .message =
            "Estimated input limit reached. Reduce the context or adjust the limit in Agent & Runtime, or in "
            "TARV_TURN_INPUT_LIMIT.",
        .stop = StopReason::maxTurnRequests};
  }
  // Counted before the call, so tries that fail use up the limit as well.
  sentTokens_ += tokens;
  turn_.host.view.event(event::ContextUsage{tokens, turn_.capabilities.contextWindow.value_or(0)});
  return std::nullopt;
}

Result<ModelCaller::MaybeEnding> ModelCaller::onBrokenCall(const CallEnd& end) {
  const Error error = end.outcome.error();
  if (error == Error::ContentFiltered)
    return waitOrEnd({.failure = FailureClass::contentFilter}, error, model::blockedAnswer());
  if (error == Error::Refused) {
    status_.gaveUp(FailureClass::refused);
    Ending ending =
        Ending::failed("provider_error",
                       "The model refused to answer. Rephrase your message, or choose another model.", error);
    ending.stop = StopReason::refusal;
    return ending;
  }
  const auto failure = model::classifyError(error, end.note);
  const bool answered = end.note.requestSent && error != Error::OutOfMemory;
  // Cancellations, and errors that neither have a failure class nor followed a sent request, leave
  // as plain errors. The begun calls must be closed here, because the error leaves ask through TRY
  // before it reaches its own closeBegunCalls.
  if (error == Error::Cancelled || (!failure && !answered)) {
    closeBegunCalls(end);
    return fail(error);
  }
  // Set before waitOrEnd, because keepFailedTry reads it to tell whether calls were cut off. With
  // no begun calls it becomes empty and clears what an earlier try left.
  tuning_.instruction = instructionAfter(end.begunCalls);
  if (!failure) {
    Ending ending = Ending::failed("provider_error", model::unreadableAnswerText(error), error);
    // The first unreadable answer of a step may be tried again; the second ends the turn.
    if (!std::exchange(misreadOnce_, true))
      return waitOrEnd({.failure = FailureClass::unreadable}, error, std::move(ending));
    status_.gaveUp(FailureClass::unreadable);
    return ending;
  }
  Ending ending = Ending::failed("stream_interrupted", model::brokenCallText(error, end.note), error);
  // Ends at the third identical partial answer in a row. A break without text does not count.
  if (saysTheSame(end.text, 2)) {
    status_.gaveUp(failure->failure);
    return ending;
  }
  return waitOrEnd(*failure, error, std::move(ending));
}

// Tries the mends that need no wait first, each of which returns nothing so that ask sends again
// at once. Only then is the failure worded and classified, and it ends the turn or waits.
Result<ModelCaller::MaybeEnding> ModelCaller::onRefusal(const CallEnd& end, const ProviderFailure& failure) {
  const int status = providers::statusCode(failure);
  log::event(turn_.trace(), "agent", "route_failure", "status={} kind={}", status,
             providers::errorKindName(failure.kind));
  // The order of the conditions matters: the flag is set just for an unauthorized call without
  // text, and the renewal runs only if the flag was still clear. A renewal that fails is therefore
  // not tried again in this step.
  if (end.text.empty() && failure.kind == ProviderErrorKind::unauthorized &&
      !std::exchange(credentialRenewed_, true) && TRY(renewCredential(failure))) {
    log::event(turn_.trace(), "agent", "authenticated_request_replayed");
    return std::nullopt;
  }
  const auto tool = providers::prefillRefusal(status, failure.message, turn_.messages);
  // The added message changes the end of the conversation, which the provider had refused; sending
  // it unchanged would meet the same refusal.
  if (tool && !std::exchange(prefillMended_, true)) {
    log::event(turn_.trace(), "agent", "assistant_prefill_recovery", "tool={} status={}", *tool, status);
    turn::tellModel(turn_, "Continue from the preceding tool result.");
    return std::nullopt;
  }

  if (end.text.empty() && body_.sendAgain(failure)) return std::nullopt;
  // Stored in the turn's memory and not in tuning_, so it outlasts this step. The exchange lets it
  // cause one repeat only.
  if (failure.message.contains("reasoning_content") && !std::exchange(turn_.memory.wantsReasoning, true))
    return std::nullopt;

  // The raised limit was a guess.
  if (failure.kind == ProviderErrorKind::invalidRequest && tuning_.outputLimit) {
    tuning_.outputLimit.reset();
    limitRefused_ = true;
    return std::nullopt;
  }

  Ending ending = Ending::failed("http_error", wording(failure));
  ending.status = status;
  auto retry = model::classifyFailure(
      failure, turn_.credential ? std::optional(turn_.credential->kind) : std::nullopt);
  const bool tooLong = retry && retry->failure == FailureClass::tooLong;
  if (tooLong) ending.error = Error::ContextCapacityExceeded;
  // The refusal is kept in case compaction finds nothing to shorten; tooLong then returns it. If
  // the compactor declines, the turn ends below.
  if (tooLong && compactor_.onRefusal()) {
    refusal_ = std::move(ending);
    return std::nullopt;
  }
  // An overloaded server says the same for minutes, too; one that fails with status 500 will go on so.
  const bool stuck = failure.kind == ProviderErrorKind::serverError && saysTheSame(failure.message, 5);
  // Reached from the sixth equal message in a row on. If the body has nothing else to try, the
  // turn ends below.
  if (stuck && end.text.empty() && body_.sendAgain(failure, true)) return std::nullopt;
  if (!retry || tooLong || stuck) {
    // A failure without a class is reported as signIn, since classifyFailure gives none where
    // another credential is needed.
    status_.gaveUp(retry ? retry->failure : FailureClass::signIn);
    return ending;
  }
  // Only a request that still carried a change of effort can have been refused for it.
  retry->effortChanged =
      !tuning_.withoutEffortChange && providers::isUnsupportedConfigurationUpdate(failure.message);
  return waitOrEnd(*retry, Error::None, std::move(ending));
}

// Whether these very bytes have come more than `most` times in a row for one request: no other try would
// change them.
bool ModelCaller::saysTheSame(std::string_view bytes, int most) {
  // With most = 2 the same bytes give false, false, true; different bytes start the count again at
  // one. Empty bytes leave the count as it is. Partial answers and server messages share this
  // count.
  if (bytes.empty()) return false;
  if (bytes != lastSaid_) repeats_ = 0;
  lastSaid_ = bytes;
  return ++repeats_ > most;
}

Result<bool> ModelCaller::renewCredential(const ProviderFailure& failure) {
  if (failure.credentialRefused) return true;  // the provider gets a fresh one by itself
  if (!turn_.credential || !isRenewable(turn_.credential->kind)) return false;
  // Another process may have renewed it already.
  for (const CredentialRefresh mode : {CredentialRefresh::reload, CredentialRefresh::force}) {
    const auto renewed = turn_.host.facts.refreshCredential(turn_.credential->kind, mode);
    // A cancellation stops the renewal at once; any other failure, or no credential, goes on to
    // the next mode.
    if (!renewed && renewed.error() == Error::Cancelled) return fail(Error::Cancelled);
    if (!renewed || !*renewed) continue;
    if ((*renewed)->teamId != turn_.credential->teamId)
      log::event(turn_.trace(), "agent", "request_team_changed");
    log::event(turn_.trace(), "agent", "credential_refreshed", "mode={}",
               mode == CredentialRefresh::reload ? "reload" : "force");
    // Replaced in the turn, so that later classification, wording and renewal go by the new
    // credential.
    turn_.credential = **renewed;
    return true;
  }
  return false;
}

// Returns nothing when ask should try again, and the given ending when no further try is left.
Result<ModelCaller::MaybeEnding> ModelCaller::waitOrEnd(const RetryFailure& failure, Error error,
                                                        Ending ending) {
  // Whoever can act needs to know what about, before the wait.
  const bool needsUser =
      failure.failure >= FailureClass::tooLong && failure.failure <= FailureClass::dailyLimit;
  // The range test above relies on the order of FailureClass: a class put between tooLong and
  // dailyLimit would get this notice too.
  if (turn_.signals && needsUser) turn_.host.view.notice(ending.message, NoticeLevel::warning, false);
  TRY(keepFailedTry(failure.failure));
  auto waited = status_.waitAfter(failure, error);
  while (!waited && waited.error() == Error::Cancelled && TRY(joinSteering())) waited = status_.goOnWaiting();
  // A cancellation that brought no steering message comes out here as an error.
  const auto next = TRY(std::move(waited));
  if (!next) {
    status_.gaveUp();
    return ending;
  }
  // Joined with or, so that what was given up stays given up for this step. The refused effort
  // change also goes into the turn's memory, from which ask sets it for later steps.
  tuning_.withoutFast |= next->withoutFast;
  tuning_.withoutEffortChange |= next->withoutEffortChange;
  turn_.memory.refusesEffortChanges |= next->withoutEffortChange;
  return std::nullopt;
}

// Whether the wait was only cancelled so that the user could say something. The next request tells it.
Result<bool> ModelCaller::joinSteering() {
  // Any decision other than continueTurn returns false, which lets the cancellation stand in
  // waitOrEnd.
  TakenSteering taken = TRY(turn::takeSteering(turn_, SteeringBoundary::cancelled));
  if (taken.decision != SteeringDecision::continueTurn) return false;
  turn::addSteering(turn_, std::move(taken), takePartialText());
  return true;
}

// A crash during the wait must not lose what the user has read. What the session notes of the wait belongs to
// the call that it follows.
Result<> ModelCaller::keepFailedTry(FailureClass failure) {
  // Writes to the turn's shared record, saves it and then clears the fields that describe only
  // this try.
  RecoveryCheckpoint& record = turn_.record;
  record.assistant = partial_;
  record.cause = model::recoveryCause(failure);
  const bool calls = !tuning_.instruction.empty();  // were cut off before they ran
  record.action = calls ? RecoveryAction::regeneratingTool : RecoveryAction::retryingRequest;
  record.toolState = calls ? RecoveryToolState::provenUnexecuted : RecoveryToolState::none;
  record.usedAttempts = status_.tries();
  const Result<> saved = turn_.host.recorder.saveStep(record);
  log::event(turn_.trace(), "agent", "recovery_checkpoint_set", "tries={} partial_bytes={} calls_cut_off={}",
             record.usedAttempts, partial_.size(), calls);
  // Cleared even if saving failed, which is why the result is returned only afterwards. Otherwise
  // a later save would carry this try's text and tool state.
  record.assistant.clear();
  record.toolState = RecoveryToolState::none;
  return saved;
}

std::string_view model::instructionAfter(RecoveryToolState state) {
  switch (state) {
    case RecoveryToolState::none:
      return {};
    case RecoveryToolState::provenUnexecuted:
      return callCutOff;
    case RecoveryToolState::confirmed:
      return "Continue from the confirmed tool result above without repeating the tool.";
    // Leaves the switch for the careful text below, so a state that matches no case gets it as
    // well.
    case RecoveryToolState::uncertain:
      break;
  }
  return "Reconcile the available tool evidence above before continuing. Do not repeat the tool unless the "
         "evidence proves it is safe.";
}

// The replay data is moved out and replaced by what the provider's filter keeps for these calls;
// if it keeps nothing, the replay ends up empty.
Result<> model::fitReplay(const TurnState& turn, ModelReply& reply, bool keepText) {
  if (reply.replay.empty()) return {};
  const ProviderReplay whole{.source = turn.options.model, .parts = std::move(reply.replay)};
  reply.replay = TRY(turn.options.provider->filterReplay(whole, reply.calls, keepText, true)).value_or("");
  return {};
}

std::string ModelCaller::wording(const ProviderFailure& failure) const {
  const auto kind = turn_.credential ? std::optional(turn_.credential->kind) : std::nullopt;
  std::string text;
  // The view may have its own wording for the error; the general text is only for when it has
  // none. Advice is added to either.
  text = turn_.host.view.providerError(providers::statusCode(failure), failure.message, kind);
  if (text.empty()) text = model::rejectionText(failure, turn_.options.model.model, turn_.capabilities);
  if (const std::string advice = model::adviceAfter(failure); !advice.empty()) text += "\n└ " + advice;
  // The login may be good, but for another team.
  if (turn_.signals && failure.kind == ProviderErrorKind::unauthorized && turn_.credential &&
      turn_.credential->teamId) {
    // A team without a name is described in general words, so the sentence never has a gap.
    const std::string name = turn_.credential->teamSlug.value_or("");
    text += fmt::format(
        "\ntarv sent this request for {}.\n└ Wrong team? Press Esc twice, run /login, choose another team, "
        "and send it again.",
        name.empty() ? "this login's Quorvel team" : "the Quorvel team " + name);
  }
  return text;
}

}  // namespace tarv
