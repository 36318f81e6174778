/*
 * Decides whether a tool call may run: allowed, refused, or put to a safety review or a person.
 * decideCall() judges ordinary calls and decideMutation() prepared file changes, while
 * decideForChild() sends a subagent's request down one of these two paths. Rules, hook advice,
 * stored answers and the mode are tried first; what they leave open becomes a Question, which
 * settle() answers from session grants, the review or askPerson(). Grants and stored answers are
 * guarded by mutex_, which is not held while someone is asked; asking_ lets one question through
 * at a time and is taken before mutex_.
 */
#include "engine/permissions/session_permissions.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/permissions/approval_request.h"
#include "engine/permissions/call_subject.h"
#include "engine/permissions/command_parts.h"
#include "engine/permissions/file_scope.h"
#include "engine/permissions/judge_by_mode.h"
#include "engine/permissions/review_evidence.h"
#include "engine/permissions/review_texts.h"
#include "engine/permissions/stored_decisions.h"
#include "engine/tools/arguments.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/failure_text.h"
#include "engine/tools/mutation.h"
#include "engine/tools/tool_paths.h"
#include "engine/tools/toolbox.h"

namespace tarv {

using permissions::allow;
using permissions::CallSubject;

namespace {

// settle() gives this sentence with every question that carries `otherwise`, so it fits only as
// long as judgeByMode() holds calls back for this reason alone.
constexpr std::string_view gitExplanation =
    "This repository's config may name programs that git starts, and tarv could not switch them off.";

// The route is the reason of a refusal or the source of a grant, and empty for a grant without a
// source. Errors are traced as well, since they end a call without any decision.
void trace(const ToolCall& call, PermissionMode mode, const Result<PermissionDecision>& decision) {
  if (!log::enabled()) return;
  if (!decision) {
    log::trace("permission", "event=permission_error call={} tool={} mode={} error={}", call.id, call.name,
               values::modeName(mode), errorName(decision.error()));
    return;
  }
  const std::string_view route = !decision->allowed() ? permissions::denialReasonName(decision->reason())
                                 : decision->source   ? permissions::grantSourceName(*decision->source)
                                                      : "";
  log::trace("permission", "event=permission_decision call={} tool={} mode={} decision={} route={}", call.id,
             call.name, values::modeName(mode), permissions::outcomeName(decision->outcome), route);
}

// A refusal with words for the model. It is a decision and not an error, so the caller goes on
// with it as with any other denial.
PermissionDecision failed(std::string text) {
  return {.outcome = PermissionOutcome::policyDenied, .failureText = std::move(text)};
}

// Any kind besides allow, deny and stop also refuses, but then the hook's reason is dropped and
// the text stays empty.
PermissionDecision decisionOf(const HookPermissionAnswer& answer) {
  using enum HookPermissionAnswer::Kind;
  // Inside this function the plain name `allow` is the hook's kind, hence the full name of the
  // function.
  if (answer.kind == allow) return permissions::allow(GrantSource::hook);
  const std::string_view lead = answer.kind == deny   ? "A hook denied this request: "
                                : answer.kind == stop ? "Request stopped: "
                                                      : "";
  return {.outcome = PermissionOutcome::deny,
          .failureText = lead.empty() ? std::string() : std::string(lead) + answer.reason};
}

}  // namespace

// What rules and mode left open about one call. `describe` and `evidence` refer to locals of the
// function that built the question, so it must be settled before that function returns. Both are
// called only when needed.
struct SessionPermissions::Question {
  std::string kind;      // of the grant that settles it
  std::string subject;   // what a grant must cover
  bool exactly = false;  // a grant for a whole folder does not settle it
  bool byRule = false;
  std::vector<SessionGrant> scopes;  // of "for this session"
  std::string coverage;              // of the scopes, where that is more than was asked; a sentence
  std::optional<permissions::ActionIdentity> action;  // under which an answer for the session is stored
  std::optional<PermissionDecision> otherwise;        // the answer where nobody can be asked
  std::function<ApprovalRequest()> describe;
  std::function<permissions::ReviewEvidence()> evidence;  // for the safety review; empty: a person decides
};

// Read-only becomes plain deny rules, so that evaluateRules() and the other readers of the rules
// need no special case for it.
PermissionSetup SessionPermissions::completed(PermissionSetup setup) {
  if (!setup.readOnly) return setup;
  // "edit" is the kind under which judgeChange() looks up every file change, whatever the tool is
  // called.
  for (const char* tool : {"edit", "bash", "shell", "terminal", "monitor", "subagent", "install_skill",
                           "ask_user_question", "mcp_*"})
    setup.rules.push_back({tool, "*", RuleAction::deny});
  return setup;
}

// stored_ is copied from setup_ after that was moved into place, so setup_ has to be declared
// before stored_ in the class.
SessionPermissions::SessionPermissions(PermissionSetup setup)
    : setup_(completed(std::move(setup))), stored_(setup_.stored) {
  // The judging functions read this list without a lock, so it is filled here, before the first
  // call. An empty workspace adds nothing.
  if (!setup_.workspace.empty()) writable_.push_back(setup_.workspace);
  writable_.insert(writable_.end(), setup_.addedFolders.begin(), setup_.addedFolders.end());
}

// Kind and pattern together make a grant unique. Giving one again never lowers its generation: a
// grant known with 3 and repeated with 1 stays at 3.
void SessionPermissions::remember(const SessionGrant& grant) {
  std::lock_guard lock(mutex_);
  const auto known = std::ranges::find_if(grants_, [&](const SessionGrant& other) {
    return other.kind == grant.kind && other.pattern == grant.pattern;
  });
  if (known == grants_.end())
    grants_.push_back(grant);
  else
    known->generation = std::max(known->generation, grant.generation);
}

std::vector<SessionGrant> SessionPermissions::grants() const {
  std::lock_guard lock(mutex_);
  return grants_;
}

// Works on a copy, so the allowed entries dropped here remain in stored_.
PermissionState SessionPermissions::refusals() const {
  std::lock_guard lock(mutex_);
  PermissionState state = stored_;
  std::erase_if(state.rules, [](const StoredPermission& rule) { return !rule.deny; });
  return state;
}

// An equal pattern always settles the question; a folder's pattern does so only where `exactly` is
// false. An empty subject matches nothing, so a call that cannot say what it touches is never
// covered by an earlier answer.
bool SessionPermissions::granted(const Question& question) const {
  std::lock_guard lock(mutex_);
  return std::ranges::any_of(grants_, [&](const SessionGrant& grant) {
    if (grant.kind != question.kind || question.subject.empty()) return false;
    return grant.pattern == question.subject ||
           (!question.exactly && permissions::folderGrantCovers(grant.pattern, question.subject));
  });
}

std::optional<RuleAction> SessionPermissions::storedDecision(
    const permissions::ActionIdentity& action) const {
  std::lock_guard lock(mutex_);
  // The result points into stored_, so it must be read before the lock is released.
  const StoredPermission* found = permissions::findDecision(stored_, action);
  if (!found) return std::nullopt;
  return found->deny ? RuleAction::deny : RuleAction::allow;
}

void SessionPermissions::store(const permissions::ActionIdentity& action, std::string_view display) {
  PermissionState state;
  {
    // The new state is copied under the lock and written after it, so a slow write does not hold
    // up other decisions. When addAllowed() reports no success, nothing is written. The caller has
    // to make sure that setup_.store is set.
    std::lock_guard lock(mutex_);
    if (!permissions::addAllowed(stored_, action, display)) return;
    state = stored_;
  }
  setup_.store(state);
}

// The order matters: an earlier session grant spares both review and person, and a question with
// an answer of its own in `otherwise`, or without evidence, goes to a person and never to the
// review.
Result<PermissionDecision> SessionPermissions::settle(const Question& question, const ToolCall& call) {
  if (granted(question)) return allow(GrantSource::sessionGrant);
  if (question.otherwise) return askPerson(question, call, *question.otherwise, gitExplanation);
  if (!question.evidence)
    return askPerson(question, call,
                     {.outcome = PermissionOutcome::permissionRequired, .ruleAsks = question.byRule}, "");

  ReviewVerdict verdict;
  // An error of the review, such as a cancelled one, is passed up and does not count as a verdict.
  // Without a reviewer the default verdict is used.
  if (setup_.review) verdict = TRY(setup_.review(call, question.evidence()));
  PermissionDecision held{.outcome = PermissionOutcome::deny};
  switch (verdict.kind) {
    case ReviewVerdict::Kind::clear:
      return allow(GrantSource::autoClassifier);
    // A caution is a refusal and no person is asked; the reviewer's rationale goes along as
    // advice. Only a failed review gets as far as askPerson().
    case ReviewVerdict::Kind::caution:
      held.explicitReason = DenialReason::reviewCaution;
      held.advice = std::move(verdict.rationale);
      return held;
    case ReviewVerdict::Kind::evidenceIncomplete:
      held.explicitReason = DenialReason::reviewEvidenceIncomplete;
      return held;
    case ReviewVerdict::Kind::failure:
      break;
  }
  // Where nobody can be asked either, this denial is the answer, so a failed review never lets a
  // call run.
  held.explicitReason = DenialReason::reviewUnavailable;
  held.reviewFailure = verdict.failure;
  return askPerson(question, call, held,
                   permissions::reviewUnavailableText(verdict.failure, verdict.attempts));
}

// `problem` is why the safety review did not decide; where nobody can be asked, `otherwise` is the answer.
Result<PermissionDecision> SessionPermissions::askPerson(const Question& question, const ToolCall& call,
                                                         const PermissionDecision& otherwise,
                                                         std::string_view problem) {
  if (!setup_.ask) return otherwise;

  // Held until the answer is dealt with, so that questions come one after another and a waiting
  // one can profit from the grants just given.
  std::lock_guard lock(asking_);
  if (granted(question)) return allow(GrantSource::sessionGrant);  // by the answer to another question
  ApprovalRequest request = question.describe();
  request.scopes = question.scopes;
  // Adds a space only between two texts that are both there, so neither an empty explanation nor
  // an empty sentence leaves a stray one.
  const auto explain = [&](std::string_view sentence) {
    if (!request.explanation.empty() && !sentence.empty()) request.explanation += ' ';
    request.explanation += sentence;
  };
  explain(problem);
  explain(question.coverage);
  // A hook may answer in the person's place. Its yes holds for this call only: no grant is
  // remembered or stored. If it has no answer, the person is asked.
  if (setup_.hook) {
    if (const auto answer = setup_.hook(call, request.title)) return decisionOf(*answer);
  }
  auto answer = setup_.ask(request, call);
  // Only the lack of a prompt falls back to `otherwise`; every other error is passed up, so that
  // it is not taken for a refusal.
  if (!answer && answer.error() == Error::PermissionPromptUnavailable) return otherwise;
  if (!answer) return fail(answer.error());
  switch (answer->answer) {
    case ApprovalAnswer::once:
      return allow(GrantSource::interactiveOnce);
    case ApprovalAnswer::session:
      // The grants take effect in memory first. The answer is kept beyond that only if the action
      // has an identity and there is somewhere to store it.
      for (const SessionGrant& grant : question.scopes) remember(grant);
      if (question.action && setup_.store) store(*question.action, request.title);
      return PermissionDecision{.outcome = PermissionOutcome::always,
                                .source = GrantSource::interactiveAlways,
                                .grants = question.scopes};
    case ApprovalAnswer::refused:
      break;
  }
  return PermissionDecision{.outcome = PermissionOutcome::deny, .feedback = std::move(answer->reason)};
}

Result<PermissionDecision> SessionPermissions::decideCall(const ToolCall& outer, PermissionMode mode,
                                                          const std::string* receiver) {
  // Judging and tracing both use the inner call, so wrapping a call does not get it past the rules
  // for the tool it really names.
  const ToolCall call = toolbox::unwrapRunCall(outer);
  auto decision = judgeCall(call, mode, receiver);
  trace(call, mode, decision);
  return decision;
}

// Goes from what binds most to what binds least: refusals by rule or stored answer, then asking,
// then the various grants, and a question at the end. Moving a grant above a refusal would let it
// override that refusal.
Result<PermissionDecision> SessionPermissions::judgeCall(const ToolCall& call, PermissionMode mode,
                                                         const std::string* receiver) {
  // A file change must be judged by its resolved target, which this path does not have.
  if (tools::isFileMutationTool(call.name)) return fail(Error::TypedFileMutationTargetRequired);
  const auto advice = setup_.advice ? setup_.advice(call) : std::nullopt;
  // Full access skips the rules and stored answers below; only advice to ask leads past this line.
  if (allowsAll(mode) && advice != RuleAction::ask) return allow(GrantSource::fullAccess);

  const ToolDef* tool = ToolDef::find(setup_.tools, call.name);
  // A name that no list knows must not run unjudged, should another list know it.
  if (!tool && !call.name.starts_with("mcp_"))
    return failed(TwoFormText::naming("Unsupported tool: {}", call.name).text);
  auto subject = permissions::describeSubject(call, tool, setup_.workspace);
  if (!subject) {
    const auto text = tools::failureText(subject.error(), call);
    return text ? Result<PermissionDecision>(failed(text->text)) : fail(subject.error());
  }

  // Rules for a command are matched against its parts. If the command could not be taken apart
  // completely, an allow would vouch for parts that nobody saw, so it is lowered to ask. A deny
  // stays a deny.
  bool wholeSeen = true;
  if (subject->rule.command && !setup_.rules.empty()) {
    auto parts = permissions::commandParts(subject->rule.text);
    subject->rule.parts = std::move(parts.texts);
    wholeSeen = parts.complete;
  }
  auto rule = permissions::evaluateRules(setup_.rules, subject->rule);
  if (rule == RuleAction::allow && !wholeSeen) rule = RuleAction::ask;
  auto action = permissions::identityOf(call, *subject, setup_.workspace);
  const auto stored = action ? storedDecision(*action) : std::nullopt;
  if (rule == RuleAction::deny || stored == RuleAction::deny)
    return PermissionDecision{.outcome = PermissionOutcome::policyDenied};
  // Comes after the refusals, so advice cannot soften a deny, and before the grant, so it can turn
  // a rule's allow into a question.
  if (advice == RuleAction::ask) rule = RuleAction::ask;
  if (rule == RuleAction::allow) return allow(GrantSource::configuredRule);
  if (!subject
           ->readable) {  // the tool has better words for it, but must not find a meaning where there is none
    const bool known = call.name == "shell" || !tool->needsReview;
    return known ? allow(GrantSource::autoMode)
                 : failed(tools::failureText(Error::InvalidToolArguments, call)->text);
  }
  // A hook's allow counts only where no rule matched; a rule that says ask still leads to a
  // question.
  if (advice == RuleAction::allow && !rule) return allow(GrantSource::hook);
  std::optional<PermissionDecision> settled;
  if (!rule && tool) {
    settled = permissions::judgeByMode(*tool, *subject, writable_, mode);
    // The mode's yes is final. Its no is final only where nobody can be asked; otherwise it
    // travels on as the question's `otherwise`.
    if (settled && (settled->allowed() || !setup_.ask)) return std::move(*settled);
  }
  // A stored deny has already returned above, so what is left here is an allow.
  if (!rule && stored) return allow(GrantSource::sessionState);
  if (rule) action.reset();  // a later run could not tell whether the rule is newer than the answer

  // With `exactly` set, a grant for a folder does not settle a call like this; only one for the
  // same subject does.
  Question question{.kind = std::string(subject->rule.kind()),
                    .subject = subject->grant,
                    .exactly = true,
                    .byRule = rule.has_value(),
                    .action = std::move(action),
                    .otherwise = std::move(settled),
                    .describe = [&] {
                      ApprovalRequest request = permissions::describeApproval(call, tool, *subject);
                      if (receiver && !receiver->empty())
                        request.explanation += " It is: " + text::sanitized(*receiver);
                      return request;
                    }};
  // Only what automatic mode itself left open goes to the review. A rule that says ask means a
  // person, so such a question gets no evidence.
  if (!rule && !question.otherwise && mode == PermissionMode::automatic) {
    question.evidence = [&] {
      // Input typed into a running session carries no command of its own. What it means depends on
      // what receives it, so the reviewer is also given the receiver named by the child, or else
      // the command running in that session.
      const bool types = subject->shell && subject->command.empty();
      if (types && receiver) return permissions::evidenceOf(call, tool, *subject, *receiver);
      const auto own =
          types && setup_.runningCommand ? setup_.runningCommand(subject->shell->sessionId) : std::nullopt;
      return permissions::evidenceOf(call, tool, *subject, own.value_or(""));
    };
  }
  // Without a subject there is nothing to remember, so "for this session" then counts for this
  // call alone.
  if (!subject->grant.empty()) question.scopes.push_back({question.kind, subject->grant});
  if (subject->grant == call.name)
    question.coverage = "Allowing it for this session covers every call of this tool.";
  return settle(question, call);
}

// Rules may name a tool by its kind or by its own name, so all the names it goes by are tried. For
// the shell that is "bash", "run_command" and "shell".
bool SessionPermissions::neverAllows(std::string_view toolName, PermissionMode mode) const {
  if (allowsAll(mode)) return false;
  std::vector<std::string> names{std::string(tools::activityKindForTool(toolName)), std::string(toolName)};
  if (toolName == "shell") names = {"bash", "run_command", "shell"};
  if (toolName == "monitor") names.push_back("shell");
  return permissions::isToolDeniedOutright(setup_.rules, std::move(names));
}

bool SessionPermissions::mayReadInstructions(std::string_view path, PermissionMode mode) {
  // Without the tool, or with another under its name, nobody has said that the session may read.
  const ToolDef* reader = ToolDef::find(setup_.tools, "read_file");
  if (!reader || reader->kind != ToolKind::read) return false;
  if (allowsAll(mode)) return true;
  const auto rule = permissions::evaluateRules(
      setup_.rules, permissions::fileSubject("read", "read_file", setup_.workspace, path));
  // Nobody is asked here, so a rule that says ask counts as a no. Without a matching rule reading
  // is allowed.
  return !rule || rule == RuleAction::allow;
}

// An empty function means that nothing needs filtering, which spares the check of every path when
// there is no deny rule at all.
std::function<bool(std::string_view)> SessionPermissions::searchFilter(PermissionMode mode) const {
  if (allowsAll(mode)) return {};
  if (std::ranges::find(setup_.rules, RuleAction::deny, &PermissionRule::action) == setup_.rules.end())
    return {};
  // The filter refers to this object and must not outlive it.
  return [this](std::string_view path) {
    const auto denied = [&](std::string_view kind, std::string_view tool) {
      return permissions::evaluateRules(setup_.rules, permissions::fileSubject(kind, tool, setup_.workspace,
                                                                               path)) == RuleAction::deny;
    };
    // A path is left out if either reading or searching it is denied. A rule that says ask does
    // not hide it.
    return !denied("read", "read_file") && !denied("grep", "grep_files");
  };
}

Result<PermissionDecision> SessionPermissions::decideMutation(const ToolCall& call,
                                                              const PreparedFileMutation& prepared,
                                                              PermissionMode mode) {
  // The target and the preview were made from certain arguments. If the call has changed since, a
  // yes would be given for something other than what was shown, so id, name and digest all have to
  // agree.
  if (call.id != prepared.callId || call.name != prepared.toolName ||
      digest::sha256(call.arguments) != prepared.argumentsDigest)
    return failed("prepared file mutation no longer matches tool call");
  auto decision = judgeChange(
      call, prepared.target, mode, [&] { return permissions::describeApproval(prepared, setup_.workspace); },
      [&] { return permissions::evidenceOf(prepared); });
  trace(call, mode, decision);
  return decision;
}

Result<PermissionDecision> SessionPermissions::decideForChild(const ToolCall& call,
                                                              const ApprovalRequest& request,
                                                              PermissionMode mode) {
  // Any other tool takes the ordinary path. The request's receiver goes along, because the parent
  // has to learn from the child what its typed input reaches.
  if (!tools::isFileMutationTool(call.name)) return decideCall(call, mode, &request.receiver);
  const tools::Arguments arguments(call.name, call.arguments);
  const std::string* path = json::stringMember(arguments.object(), "path");
  if (!path) return fail(Error::InvalidToolArguments);
  // Resolved here from the child's arguments, so that the decision rests on the parent's workspace
  // and not on what the request claims.
  const ApprovedTarget target = TRY(workspaceTarget::resolve(setup_.workspace, *path, true));
  // LATER: the child's change as a whole, for the review; what it asked shows a few lines of it.
  return judgeChange(
      call, target, mode, [&] { return request; },
      [&] {
        // The gap is marked, so that the reviewer's evidence does not pass for the whole change.
        permissions::ReviewEvidence evidence;
        evidence.missing("change");
        return evidence;
      });
}

Result<PermissionDecision> SessionPermissions::judgeChange(
    const ToolCall& call, const ApprovedTarget& target, PermissionMode mode,
    const std::function<ApprovalRequest()>& describe,
    const std::function<permissions::ReviewEvidence()>& evidence) {
  const std::string& path = target.path;
  // Stands before full access and all rules, so no mode, rule or hook opens a protected place.
  if (auto refusal = permissions::protectedPlace(path, setup_.controlDir))
    return failed(std::string(*refusal));
  const auto advice = setup_.advice ? setup_.advice(call) : std::nullopt;
  if (allowsAll(mode) && advice != RuleAction::ask) return allow(GrantSource::fullAccess);

  const auto judge = [&](std::string_view kind, std::string_view tool) {
    auto subject = permissions::fileSubject(kind, tool, setup_.workspace, path);
    // If the path as named leads elsewhere, both are put to the rules. Otherwise a rule for the
    // one could be avoided by way of the other.
    if (target.named != path) subject.parts.push_back(toolPaths::displayPath(setup_.workspace, target.named));
    return permissions::evaluateRules(setup_.rules, subject);
  };
  const auto rule = judge("edit", call.name);
  // A file that may not be read may not be changed either, and a read rule that says ask makes the
  // change ask too. A read rule that allows does not allow the change.
  const auto read = judge("read", "read_file");
  if (rule == RuleAction::deny || read == RuleAction::deny)
    return PermissionDecision{.outcome = PermissionOutcome::policyDenied};
  const bool byRule = rule == RuleAction::ask || read == RuleAction::ask || advice == RuleAction::ask;
  if (rule == RuleAction::allow && !byRule) return allow(GrantSource::configuredRule);

  const bool inside = permissions::liesInAny(writable_, path);
  const bool sensitive = permissions::isSensitiveTarget(path, writable_);
  // In automatic mode an ordinary file in a writable folder is changed without review. Sensitive
  // files, files elsewhere and those with a rule or advice to ask go on to the question, even if a
  // hook advises allow.
  if (inside && !sensitive && !byRule) {
    if (mode == PermissionMode::automatic) return allow(GrantSource::autoMode);
    if (advice == RuleAction::allow) return allow(GrantSource::hook);
  }

  // A sensitive file, or one that a rule or advice asks about, is not covered by an earlier grant
  // for its folder; it needs a yes for itself.
  Question question{.kind = "edit",
                    .subject = path,
                    .exactly = sensitive || byRule,
                    .byRule = byRule,
                    .describe = describe};
  if (!byRule && mode == PermissionMode::automatic) question.evidence = evidence;
  std::string scope = path;
  // For a file outside the workspace the scope is its own folder, so /srv/a/b.txt gives /srv/a.
  // Inside, it is the whole workspace. A path without a parent gives "/", which is then too wide.
  const std::string_view folder =
      target.outsideWorkspace ? paths::parent(path).value_or("/") : setup_.workspace;
  // One file there does not stand for everything that the user has.
  const bool tooWide = target.outsideWorkspace && (folder == "/" || folder == env::homeDir());
  // If this does not hold, the scope stays the single path and no coverage sentence is needed, as
  // the grant then covers just what was asked.
  if (!question.exactly && !tooWide) {
    scope = permissions::folderPattern(folder);
    question.coverage =
        fmt::format("Allowing it for this session covers every file below {}.", text::sanitized(folder));
  }
  question.scopes.push_back({"edit", std::move(scope)});
  return settle(question, call);
}

}  // namespace tarv
