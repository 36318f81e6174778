// Asks a model for the notes of a compaction. What fails on the way is tried again like the turn's own calls.
#pragma once

#include "engine/agent/model/call_status.h"
#include "engine/compaction/compaction.h"
#include "engine/providers/call.h"

namespace tarv {

class SummaryCaller {
 public:
  // Whether there is a new credential after a refusal.
  using RenewCredential = std::function<Result<bool>(const ProviderFailure&)>;

  // `request` is the turn's next one, ready to be sent: notes are asked for behind it, too.
  SummaryCaller(TurnState& turn, const ModelCallRequest& request, RenewCredential renew)
      : turn_(turn), request_(request), renew_(std::move(renew)), status_(turn) {}

  // The reply; of one that was cut off the whole lines. The gateway's other models help out. Errors:
  // Cancelled; SummaryTooLong; RetryLimitExceeded when the provider can't be reached; else ModelFailed.
  Result<std::string> ask(const compaction::NotesRequest& notes);

  // What the provider itself makes of the conversation's first messages. See compaction::AskProvider.
  Result<std::optional<compaction::ProviderBlock>> askProvider(std::size_t messages);

 private:
  Result<std::string> askModel(const compaction::NotesRequest& notes, const std::string& model, bool insist);
  ModelCallRequest makeRequest(const compaction::NotesRequest& notes, const std::string& model) const;
  ModelCallOutcome call(ModelCallRequest request, CallFailureNote& note);
  std::string otherModel() const;

  TurnState& turn_;
  const ModelCallRequest& request_;
  const RenewCredential renew_;
  CallStatus status_;
  bool renewed_ = false;
  bool unreachable_ = false;  // the turn's own model, whatever was tried
};

}  // namespace tarv
