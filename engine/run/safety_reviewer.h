// Has the provider's reviewer model look at the actions of a run.
#pragma once

#include "engine/permissions/review_background.h"
#include "engine/permissions/safety_review.h"
#include "engine/run/run_base.h"

namespace tarv {

// Several actions may be reviewed at once.
class SafetyReviewer {
 public:
  explicit SafetyReviewer(const RunBase& base) : base_(base) {}

  // Takes over what the user has asked for, up to this turn, and who reviews for its provider.
  void beginTurn(std::span<const ConversationFrame> history, const UserInput& prompt);
  void sawResult(const ToolCall& call, std::string_view text) { results_.add(call.id, call.name, text); }

  // `waiting` hears why the review takes long. Error: Cancelled.
  Result<ReviewVerdict> review(const ToolCall& call, const permissions::ReviewEvidence& action,
                               const CancelToken& cancel,
                               const std::function<void(std::string_view)>& waiting) const;

 private:
  const RunBase& base_;
  std::optional<std::string> model_;
  std::string requests_;
  permissions::RecentResults results_;
};

}  // namespace tarv
