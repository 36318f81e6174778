// Has the provider's reviewer model look at the actions of a run.
#pragma once

#include <mutex>

#include "engine/permissions/review_background.h"
#include "engine/permissions/safety_review.h"
#include "engine/run/run_base.h"

namespace tarv {

// Several actions may be reviewed at once.
class SafetyReviewer {
 public:
  SafetyReviewer(const RunBase& base, bool subagent) : base_(base), subagent_(subagent) {}

  // What the user has asked for, up to this prompt.
  static std::string requestsOf(std::span<const ConversationFrame> history, const UserInput& prompt);
  // Takes that over, and who reviews for the provider.
  void beginTurn(std::string userRequests);
  std::string userRequests() const { return turn().requests; }
  std::optional<std::string> model() const { return turn().model; }  // nothing where the provider has none
  void sawResult(const ToolCall& call, std::string_view text) { results_.add(call.id, call.name, text); }

  // `waiting` hears why the review takes long. Error: Cancelled.
  Result<ReviewVerdict> review(const ToolCall& call, const permissions::ReviewEvidence& action,
                               const CancelToken& cancel,
                               const std::function<void(std::string_view)>& waiting,
                               ModelCallObserver* observer = nullptr) const;

 private:
  struct Turn {
    std::optional<std::string> model;
    std::string requests;
  };
  Turn turn() const {
    const std::lock_guard lock(mutex_);
    return turn_;
  }
  Result<ReviewVerdict> askService(const ToolCall& call, const permissions::ReviewRequest& request,
                                   permissions::ReviewTransport transport, const CancelToken& cancel) const;

  const RunBase& base_;
  const bool subagent_;
  mutable std::mutex mutex_;  // guards the next one: a command's call may be reviewed while a turn begins
  Turn turn_;
  permissions::RecentResults results_;
};

}  // namespace tarv
