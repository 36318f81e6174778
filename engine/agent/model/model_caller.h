// Gets an answer from the model, whatever it takes: failed calls are repaired, repeated, or given up with a
// sentence that says what to do.
#pragma once

#include <variant>

#include "engine/agent/model/call_status.h"
#include "engine/agent/model/compactor.h"
#include "engine/agent/model/model_call.h"
#include "engine/agent/model/reply_check.h"
#include "engine/agent/model/request.h"

namespace tarv {

struct Answer {
  ModelReply reply;
  std::vector<BegunCall> begunCalls;
};
using ModelAnswer = std::variant<Answer, Ending>;

// Lives as long as its turn.
class ModelCaller {
 public:
  explicit ModelCaller(TurnState& turn)
      : turn_(turn),
        status_(turn),
        body_(turn),
        compactor_(turn, [this](const ProviderFailure& failure) { return renewCredential(failure); }) {}

  // An answer that the turn can act on: complete, or cut at the output limit. Errors: Cancelled, and those of
  // a request that can't be made.
  Result<ModelAnswer> ask(RequestTuning tuning);

  // Sums the conversation up now. Errors: those of Compactor::compact.
  Result<> compact();

  // An answer that a cancel cut off, as far as it came.
  std::string takePartialText() { return std::exchange(partial_, {}); }

 private:
  using MaybeEnding = std::optional<Ending>;  // nothing: ask again

  Result<MaybeEnding> onBrokenCall(const CallEnd& end);
  Result<MaybeEnding> onRefusal(const CallEnd& end, const ProviderFailure& failure);
  // `foreign`: it is in another language than the prompt, and nobody has seen it.
  Result<MaybeEnding> onReply(ModelReply& reply, bool foreign, bool& usable);
  Result<MaybeEnding> onBadReply(const ModelReply& reply, ReplyClass kind);
  Result<MaybeEnding> onUnreadableCall(const ModelReply& reply);
  Result<MaybeEnding> onForeignReply(ModelReply& reply, bool& usable);
  Result<MaybeEnding> checkCalls(ModelReply& reply);
  bool numbersCallsAnew() const;
  bool readsForeignTexts() const;
  void noteServedTier(const ModelReply& reply);

  MaybeEnding checkLimits();
  Ending tooLong();
  bool saysTheSame(std::string_view bytes, int most);
  Result<bool> renewCredential(const ProviderFailure& failure);
  Result<MaybeEnding> waitOrEnd(const RetryFailure& failure, Error error, Ending ending);
  Result<bool> joinSteering();
  Result<> keepFailedTry(FailureClass failure);
  void closeBegunCalls(const CallEnd& end) const;
  void heedLoadedContext();
  std::string wording(const ProviderFailure& failure) const;

  TurnState& turn_;
  CallStatus status_;
  RequestBody body_;
  Compactor compactor_;
  std::uint64_t sentTokens_ = 0;  // estimated, of all requests of the turn
  std::string partial_;
  RequestTuning tuning_;  // of the request at hand

  std::optional<Ending> refusal_;  // of a request that was too long

  std::string lastSaid_;  // by a server that failed
  int repeats_ = 0;       // of it

  // Repairs that are tried once: for each answer, and for the whole turn.
  bool credentialRenewed_ = false;
  bool prefillMended_ = false;
  bool misreadOnce_ = false;
  bool languageRetried_ = false;
  bool limitRefused_ = false;
  int unreadableCalls_ = 0;
  bool repeatsDropped_ = false;
  bool slowerTierTold_ = false;
};

namespace model {
// The end of a turn whose answer a content filter held back.
Ending blockedAnswer();
// What the model is told about a tool call of an answer that nobody saw the end of.
std::string_view instructionAfter(RecoveryToolState state);
// After calls, or the text, were taken out of a reply: what the provider wants back of it has to fit the
// rest.
Result<> fitReplay(const TurnState& turn, ModelReply& reply, bool keepText);
}  // namespace model

}  // namespace tarv
