// Has the conversation of a turn summarised before it fills the model's context.
#pragma once

#include "engine/agent/model/request_body.h"
#include "engine/agent/model/summary_call.h"

namespace tarv {

class Compactor {
 public:
  Compactor(TurnState& turn, SummaryCaller::RenewCredential renew) : turn_(turn), renew_(std::move(renew)) {}

  void beginStep() { tried_ = refused_ = forced_ = false; }

  enum class Next : std::uint8_t {
    send,
    makeAgain,  // the conversation is shorter now
    tooLong     // and nothing more can go
  };
  // Before the request is sent. Errors: Cancelled, and those of a session that can't be written.
  Result<Next> check(const ModelCallRequest& request, const RequestBody& body);

  // The provider has refused the request as too long. Whether the next check can help.
  bool onRefusal();

  // Now, whatever the conversation's size. Errors: those of compaction::compact and of saving the result.
  Result<> compact(const ModelCallRequest& request, const RequestBody& body);

 private:
  compaction::CompactionBudget budgetOf(const ModelCallRequest& request, const RequestBody& body) const;
  Result<> replace(const compaction::Compacted& compacted);

  TurnState& turn_;
  const SummaryCaller::RenewCredential renew_;
  bool tried_ = false;  // in this step
  bool refused_ = false;
  bool forced_ = false;  // tried after a refusal, which lets less stay
};

}  // namespace tarv
