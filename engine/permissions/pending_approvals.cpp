/*
 * Holds a subagent's thread in ask() until its request is answered or cancelled. ask() adds a
 * slot, announces it and sleeps on the slot's `done` token; settle() and refuseAll() store an
 * answer and cancel `done`, which wakes the sleeper. The woken thread takes the answer and erases
 * its own slot, so a settled slot stays in the list for a moment, and the other methods pass over
 * it by looking at `done`. approveChild() and refuseChild() build on waiting() and settle() and
 * word the outcome for the parent.
 */
#include "engine/permissions/pending_approvals.h"

#include <fmt/format.h>

namespace tarv {
namespace {

constexpr std::size_t mostWaiting = 64;

ApprovalDecision refused(std::string reason) {
  return {.answer = ApprovalAnswer::refused, .reason = std::move(reason)};
}

}  // namespace

Result<ApprovalDecision> PendingApprovals::ask(std::string_view agent, const ApprovalRequest& request,
                                               const ToolCall& call, const CancelToken& cancel) {
  std::unique_lock lock(mutex_);
  // A settled slot still counts here until its thread has erased it.
  if (closed_ || slots_.size() == mostWaiting)
    return refused("tarv could not hold this request for your parent's answer, so it was refused.");
  // A list keeps this iterator valid while other requests come and go.
  const auto slot = slots_.insert(
      slots_.end(),
      Slot{.entry = {.id = ++lastId_, .agent = std::string(agent), .request = request, .call = call},
           .done = CancelSource(cancel)});
  slot->entry.request.subagent = agent;
  // Copied while the mutex is held. It has to be free during the wait, since settle() takes it
  // too.
  const Entry entry = slot->entry;
  const CancelToken done = slot->done.token();
  lock.unlock();

  if (announce_) announce_(entry);
  constexpr std::int64_t anHour = 3'600'000;
  while (!done.waitFor(anHour)) continue;

  lock.lock();
  const auto answer = std::move(slot->answer);
  slots_.erase(slot);
  // Without an answer, it was the subagent's own cancel that ended the wait.
  if (!answer) return fail(Error::Cancelled);
  return *answer;
}

std::optional<PendingApprovals::Entry> PendingApprovals::waiting(std::string_view agent) const {
  std::lock_guard lock(mutex_);
  for (const Slot& slot : slots_) {
    if (slot.entry.agent == agent && !slot.done.cancelled()) return slot.entry;
  }
  return std::nullopt;
}

bool PendingApprovals::anyWaiting() const {
  std::lock_guard lock(mutex_);
  return !std::ranges::all_of(slots_, [](const Slot& slot) { return slot.done.cancelled(); });
}

bool PendingApprovals::settle(std::uint64_t id, ApprovalDecision answer) {
  std::lock_guard lock(mutex_);
  const auto slot = std::ranges::find(slots_, id, [](const Slot& each) { return each.entry.id; });
  // The first answer stands; a later one is dropped.
  if (slot == slots_.end() || slot->done.cancelled()) return false;
  slot->answer = std::move(answer);
  slot->done.cancel();
  return true;
}

void PendingApprovals::refuseAll(std::string_view reason) {
  std::lock_guard lock(mutex_);
  for (Slot& slot : slots_) {
    if (slot.done.cancelled()) continue;
    slot.answer = refused(std::string(reason));
    slot.done.cancel();
  }
}

void PendingApprovals::close() {
  {
    std::lock_guard lock(mutex_);
    // Set before the refusals, so that ask() turns away a request that arrives between the two
    // steps. The other way round, it could wait with nobody left to answer. The block frees the
    // mutex, which refuseAll() locks again.
    closed_ = true;
  }
  refuseAll("");
}

namespace permissions {
namespace {

// What the parent reads; `settled` is false when the subagent has stopped waiting meanwhile.
std::string report(const PendingApprovals::Entry& entry, bool settled, std::string_view word,
                   std::string_view more = {}) {
  if (!settled)
    return fmt::format("{}'s request: {} is no longer waiting.", entry.agent, entry.request.title);
  return fmt::format("{} {}'s request: {}.{}", word, entry.agent, entry.request.title, more);
}

std::string nothingWaits(std::string_view agent) {
  return fmt::format("{} has no approval request waiting.", agent);
}

}  // namespace

std::string approveChild(PendingApprovals& approvals, std::string_view agent, const ParentCheck& check) {
  const auto entry = approvals.waiting(agent);
  if (!entry) return nothingWaits(agent);
  // Runs without the mutex, as the check may ask the user. The subagent may be cancelled
  // meanwhile, so the report depends on what settle() returns.
  const Result<PermissionDecision> decision =
      check ? check(*entry) : fail(Error::PermissionPromptUnavailable);
  if (!decision) {
    const bool settled = approvals.settle(
        entry->id,
        refused("tarv could not check this request against your parent's permissions, so it was refused."));
    return report(*entry, settled, "Refused", " tarv cannot check it against your permissions here.");
  }
  if (decision->allowed())
    return report(*entry, approvals.settle(entry->id, {.answer = ApprovalAnswer::once}), "Allowed");
  const std::string reason =
      decision->failureText.empty()
          ? permissions::denialText(entry->call.name, decision->reason(), decision->feedback)
          : decision->failureText;
  return report(*entry, approvals.settle(entry->id, refused(reason)), "Refused",
                " Your permissions did not allow it: " + reason);
}

std::string refuseChild(PendingApprovals& approvals, std::string_view agent, std::string reason) {
  const auto entry = approvals.waiting(agent);
  if (!entry) return nothingWaits(agent);
  return report(*entry, approvals.settle(entry->id, refused(std::move(reason))), "Refused");
}

}  // namespace permissions
}  // namespace tarv
