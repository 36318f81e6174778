/*
 * Takes a planned call through a row of checks and ends in an Admission with either a permit or
 * the answer that the call gets instead. Refusals that need no question come first, so nobody is
 * asked about a call that could not run anyway. File changes are prepared before the question;
 * other calls go to it directly. Both paths meet in judge, which turns the decision into a permit
 * or a refusal. Refusals are remembered in the object, so one object has to serve the whole turn.
 */
#include "engine/agent/calls/call_admission.h"

#include "engine/agent/calls/call_hooks.h"
#include "engine/agent/calls/call_preparation.h"
#include "engine/agent/calls/call_targets.h"
#include "engine/agent/turn/run_observer.h"
#include "engine/base/system/trace.h"
#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_error.h"
#include "engine/permissions/decision.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/dispatch.h"
#include "engine/tools/failure_text.h"

namespace tarv {
namespace {

constexpr unsigned mostHookRetries = 3;  // in a turn

Admission notRun(CallOutcome outcome) {
  return {.answer = std::move(outcome)};
}

// Where a run that seems to hang may be waiting for somebody.
void traceWait(const ToolCall& call, PermissionMode mode) {
  log::trace("permission", "event=permission_requested call={} tool={} mode={}", call.id, call.name,
             values::modeName(mode));
}

// The same change of the same file, however its arguments were written.
std::string fingerprint(const FileMutationRequest& request, const ApprovedTarget& target) {
  // Each part is preceded by its length, so that parts can't run into each other: "ab", "c" gives
  // 2:ab1:c, while "a", "bc" gives 1:a2:bc.
  digest::Sha256 sum;
  const auto add = [&](std::string_view text) {
    sum.update(std::to_string(text.size())).update(":").update(text);
  };
  add(request.edit ? "edit" : "write");
  add(target.path);
  add(request.content);
  for (const EditReplacement& replacement : request.replacements) {
    add(replacement.oldText);
    add(replacement.newText);
    add(replacement.all ? "all" : "one");
  }
  const digest::Bytes32 bytes = sum.finish();
  return {bytes.begin(), bytes.end()};
}

}  // namespace

Result<Admission> CallAdmission::admit(const PlannedCall& planned, const CancelToken& cancel) {
  const ToolCall& call = planned.runs;
  TRY(checkCancelled(cancel));
  if (planned.answer) return notRun(*planned.answer);
  // Has to come before the next check, which would report a denied tool as an unsupported one.
  if (!planned.tool && host_.tools.isDenied(call.name))
    return judge(call, PermissionDecision{.outcome = PermissionOutcome::policyDenied}, cancel);
  if (!planned.tool)
    return notRun(
        {.run = tools::unsupportedTool(host_.tools.offered(), call.name), .end = ToolOutcome::failed});
  if (const auto problem = toolCalls::targetProblem(planned, host_.tools.workspace()); !problem.empty())
    return notRun(CallOutcome::notRun(std::string(problem), ToolOutcome::denied, "Not executed"));
  if (auto refusal = host_.tools.refusal(call)) return notRun(CallOutcome::notRun(std::move(*refusal)));
  // A decision held from before is judged again without asking anybody.
  if (auto held = held_.replay(call)) return judge(call, std::move(*held), cancel);
  // The tool can be dereferenced: both cases without one have returned above.
  if (tools::isFileMutationTool(call.name)) return admitChange(call, *planned.tool, cancel);
  traceWait(call, host_.tools.permissionMode());
  return judge(call,
               decide(call, [&] { return host_.tools.decidePermission(call, host_.tools.permissionMode()); }),
               cancel);
}

// The user agrees to what will become of the file, not to a wish.
Result<Admission> CallAdmission::admitChange(const ToolCall& call, const ToolDef& tool,
                                             const CancelToken& cancel) {
  ToolContext context = toolCalls::readingContext(host_, call);
  auto request = tool.parse(context, call.arguments);
  if (!request)
    return notRun({.run = {.output = std::move(request.error()), .ran = false}, .end = ToolOutcome::failed});
  if (auto mistake = (*request)->check(context)) return notRun(CallOutcome::notRun(std::move(*mistake)));

  const FileMutationRequest& wish = *(*request)->fileMutation();
  // A refusal quotes lines of the file only where the model may read it.
  const auto target = workspaceTarget::resolve(host_.tools.workspace(), wish.path, !wish.edit);
  // Outside the workspace a file counts as near only with full access. A path that can't be
  // resolved is not near, and then mayRead isn't asked.
  const bool near =
      target && (!target->outsideWorkspace || host_.tools.permissionMode() == PermissionMode::fullAccess);
  const bool readable = near && host_.tools.mayRead(target->path);
  auto change = fileMutation::prepare(call, wish, host_.tools.workspace(), nullptr, readable);
  if (!change) {
    const fileMutation::Refusal& refusal = change.error();
    return notRun(CallOutcome::notRun(
        refusal.error == Error::None ? refusal.text : conversation::failureResult(call.name, refusal.error)));
  }
  if (auto unseen = host_.tools.refusal(**change)) return notRun(CallOutcome::notRun(std::move(*unseen)));
  // Taken from the resolved target, so two spellings of one path give the same mark.
  const std::string mark = fingerprint(wish, (*change)->target);
  // The user has refused this very change before in this turn: it is denied again without a
  // question.
  if (refusedChanges_.contains(mark))
    return judge(call, PermissionDecision{.outcome = PermissionOutcome::deny}, cancel);

  traceWait(call, host_.tools.permissionMode());
  auto decision =
      decide(call, [&] { return host_.tools.decideMutation(call, **change, host_.tools.permissionMode()); });
  // Only a refusal by the user is marked, not one by a policy or a review. This has to happen
  // before judge, which takes the decision over.
  if (decision && decision->outcome == PermissionOutcome::deny &&
      decision->reason() == DenialReason::userDenied)
    refusedChanges_.insert(mark);
  Admission admission = TRY(judge(call, std::move(decision), cancel));
  if (admission.answer) return admission;
  admission.change = std::move(*change);
  // The permit holds a plain pointer to what admission.change owns. Moving the Admission leaves it
  // valid, since the prepared change stays where it is on the heap; the permit must not outlive
  // it.
  admission.permit.change = admission.change.get();
  return admission;
}

// Whoever watches hears of the question and of its answer.
Result<PermissionDecision> CallAdmission::decide(
    const ToolCall& call, const std::function<Result<PermissionDecision>()>& ask) const {
  if (host_.observer) host_.observer->permissionAsked(call);
  auto decision = ask();
  // Told of errors too, so a question that was announced doesn't stay open for the observer.
  if (host_.observer) host_.observer->permissionDecided(call, decision);
  return decision;
}

Result<Admission> CallAdmission::judge(const ToolCall& call, Result<PermissionDecision> decision,
                                       const CancelToken& cancel) {
  // Asking may have taken long: a turn cancelled meanwhile gets no permit, even if the answer was
  // yes.
  TRY(checkCancelled(cancel));
  if (!decision) {  // a target that can't be found has words of its own
    const auto text = tools::failureText(decision.error(), call);
    // An error without words for the model is passed on and ends the turn; the others become the
    // call's result, and the turn goes on.
    if (!text) return fail(decision.error());
    CallOutcome outcome = CallOutcome::notRun(text->text);
    outcome.run.displayText = text->displayText;
    return notRun(std::move(outcome));
  }
  // For a file change the permit is not complete yet: admitChange adds the change.
  if (decision->allowed())
    return Admission{.permit = {.grants = std::move(decision->grants),
                                .cancel = cancel,
                                .unasked = std::move(decision->unasked)}};
  const DenialReason reason = decision->reason();
  const bool judged = reason == DenialReason::autoDenied || reason == DenialReason::reviewCaution ||
                      reason == DenialReason::reviewEvidenceIncomplete;
  // The hooks are asked last, so they don't run for a refusal by the user or once the retries of
  // the turn are used up.
  const bool mayRetry =
      judged && hookRetries_ < mostHookRetries &&
      toolCalls::hooksAllowRetry(call, permissions::denialReasonName(reason), host_, cancel);
  // A call that may be retried is not held, or the next attempt would be answered with the old
  // decision.
  if (mayRetry)
    ++hookRetries_;
  else
    held_.remember(call, *decision);
  // Noted before the text is moved out, as it is needed again below.
  const bool hasReason = !decision->failureText.empty();
  std::string text =
      hasReason ? std::move(decision->failureText) : permissions::writeDenialResult(call.name, *decision);
  log::trace("permission", "event=execution_result call={} tool={} reason={} bytes={}", call.id, call.name,
             permissions::denialReasonName(reason), text.size());
  if (hasReason) return notRun(CallOutcome::notRun(std::move(text)));  // which the user reads, too
  CallOutcome refused = CallOutcome::notRun(std::move(text), ToolOutcome::denied,
                                            std::string(permissions::denialLabel(reason)));
  if (mayRetry) refused.run.modelNote = permissions::hookRetryNote(call.name);
  return notRun(std::move(refused));
}

}  // namespace tarv
