// In auto mode a model looks at each action that would otherwise need a person. Only its own clear word, in
// the right form, lets the action run; whatever else happens holds it.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "engine/base/cancel.h"
#include "engine/permissions/review_evidence.h"
#include "engine/permissions/review_verdict.h"
#include "engine/permissions/stored_answers.h"
#include "engine/providers/call.h"

namespace tarv::permissions {

struct ReviewRequest {
  std::string callId;
  bool subagent = false;     // who wants to act
  std::string userRequests;  // see trustedRequests(); may be empty
  std::string priorResults;
  std::vector<StoredAnswers> answers;  // offered for reading
  ReviewEvidence action;
};

// How a reviewer is reached.
struct ReviewTransport {
  // One short model call. It gets the policy, the conversation and the one tool to answer with.
  std::function<ModelCallOutcome(ModelCallRequest)> call;
  // Before it is tried again: "no answer yet (server_error), next try in 2 s". May be empty.
  std::function<void(std::string_view)> waiting;
  ModelRef model = {};
  bool confirms = true;  // a caution takes a second word
};

// A caution is asked for twice, so that one slip does not stop the work. Error: Cancelled.
Result<ReviewVerdict> review(const ReviewRequest& request, const ReviewTransport& transport,
                             const CancelToken& cancel);

// What one answer says; a failure where it is not exactly one decision.
ReviewVerdict readDecision(const ModelReply& reply);

}  // namespace tarv::permissions
