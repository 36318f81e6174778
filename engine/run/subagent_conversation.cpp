/*
 * Runs the turns of one subagent, from its parent's plan to the report that goes back. SubagentRun
 * copies the lead's settings into a base of its own; its first turn chooses the profile, opens or
 * creates the child session and builds the tools, which later turns use again. Each turn gets a
 * fresh SubagentView that notes failure and stop reason, and ended makes the report from these,
 * the answer and the last frame of the history. While a turn runs, word reaches the parent through
 * ParentMail and through the view's notes on shell calls.
 */
#include "engine/run/subagent_conversation.h"

#include <fmt/format.h>

#include "engine/agent/context/system_prompt.h"
#include "engine/agent/subagents/reports.h"
#include "engine/agent/turn/file_touches.h"
#include "engine/agent/turn/run_observer.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/conversation/result_text.h"
#include "engine/providers/error_words.h"
#include "engine/run/run_mcp.h"
#include "engine/run/subagent_profile.h"
#include "engine/sessions/store.h"

namespace tarv {
namespace {

using sessions::ChildOutcome;

// Clients see the tools of a subagent at work; else only warnings are seen. Of what the provider says against
// it, its parent has to hear.
class SubagentView final : public TurnView {
 public:
  // The text is redacted before it is kept, because failureOf puts it into the report to the
  // parent.
  std::string providerError(int status, std::string_view said, std::optional<CredentialKind>) override {
    const bool denied = status == 401 || status == 403;
    failure = redact::redactSecrets(
        providers::describeFailure(status, said, denied ? "API access denied" : "API request failed"));
    return failure;
  }
  // Notices below a warning are dropped. `warn` has to be set before a turn runs, as it is called
  // without a test.
  void notice(std::string_view text, NoticeLevel level, bool) override {
    if (level == NoticeLevel::warning) warn(text);
  }
  void turnFinished(std::uint64_t, TurnEnd, std::optional<StopReason> reason) override { stop = reason; }
  void toolEvent(const ToolEvent& event) override {
    if (show) show(event);
    // Only a shell call that has ended can give the parent a note; the client has seen the event
    // by then, whatever its kind.
    if (event.kind != ToolEvent::Kind::ended || event.toolName != "shell" || !tell) return;
    if (const auto note = subagents::quietNote(event)) tell(*note);
  }

  std::string failure;
  std::optional<StopReason> stop;
  std::function<void(const std::string&)> tell;  // the parent
  std::function<void(std::string_view)> warn;    // the user
  std::function<void(ToolEvent)> show;           // the client; may be empty
};

// The provider's list of models is the lead's.
class SubagentFacts final : public RunFacts {
 public:
  // Keeps a reference to the capabilities, which therefore have to outlive the turn.
  SubagentFacts(RunBase& base, TurnTools& tools, const ModelCapabilities& model, const CancelToken& cancel)
      : RunFacts(base, tools, false, cancel), model_(model) {}

  Result<ModelCapabilities> modelInfo(std::string_view, bool) override { return model_; }
  std::optional<CatalogFailureReason> catalogueFailure() override { return std::nullopt; }

 private:
  const ModelCapabilities& model_;
};

// As much as a record of the parent's log has room for.
std::string failureField(std::string_view code, std::string_view detail) {
  // The code counts towards this limit, the two bytes of ": " do not: "agent_turn_failed" has 17
  // bytes, which leaves 237 for the detail and 256 in all. The code itself must not be longer than
  // the limit, since the subtraction is unsigned. A detail that is not valid UTF-8 is left out as
  // a whole.
  constexpr std::size_t most = 254;
  if (detail.empty() || !utf8::isValid(detail)) return std::string(code);
  return fmt::format("{}: {}", code, utf8::prefix(detail, most - code.size()));
}

// The most telling reason wins: what the provider said, then a reply cut off at its limit, then
// the turn's own message, and the bare name of the error only if there is no message.
std::string failureOf(const TurnResult& turn, const SubagentView& view) {
  if (!view.failure.empty()) return failureField("provider_http_error", view.failure);
  if (view.stop == StopReason::maxTokens)
    return "output_limit: the reply was cut off at its output-token limit";
  const std::string_view error = turn.error ? errorName(*turn.error) : "";
  return failureField("agent_turn_failed", turn.message.empty() ? error : std::string_view(turn.message));
}

// By the calls themselves: a turn that a crash has ended holds no list of its files.
std::vector<std::string> changedFiles(const ConversationFrame& turn) {
  // Results are matched with calls of the same step by id, and a result without its call is
  // skipped. Reads and failed changes do not count, and a path edited twice is listed once, at its
  // first place. The frame has to hold a record, as the pointer is not tested.
  std::vector<FileChange> files;
  for (const ModelStep& step : recordOf(turn)->steps) {
    for (const ToolResult& result : step.results) {
      const auto call = std::ranges::find(step.calls, result.callId, &ToolCall::id);
      if (call != step.calls.end()) turn::recordFileTouch(files, *call, result.failed, false);
    }
  }
  std::vector<std::string> paths;
  for (const FileChange& file : files) {
    const bool changed =
        (file.action == FileAction::write || file.action == FileAction::edit) && !file.failed;
    if (changed && std::ranges::find(paths, file.path) == paths.end()) paths.push_back(file.path);
  }
  return paths;
}

// The answer is kept however the turn ended, so a failed or cancelled one still reports the text
// it had. Ends other than failed and completed count as cancelled.
SubagentTurn ended(TurnResult turn, const SubagentView& view, const ConversationFrame* frame) {
  SubagentTurn result{.text = std::move(turn.answer), .usage = turn.usage};
  if (turn.end == TurnEnd::failed) {
    result.outcome = ChildOutcome::failed;
    result.failure = failureOf(turn, view);
  } else if (turn.end != TurnEnd::completed) {
    result.outcome = ChildOutcome::cancelled;
  } else if (!turn.message.empty()) {  // the turn has ended, but not the work
    // An answer "Done." and a message "Paused." become two paragraphs; without an answer the
    // message stands alone, with no blank lines before it.
    result.text += (result.text.empty() ? "" : "\n\n") + turn.message;
  }
  // The list is filled in only for a turn that did not end well, where the answer may not tell
  // what was already changed.
  if (frame && result.outcome != ChildOutcome::ok) result.changedFiles = changedFiles(*frame);
  return result;
}

}  // namespace

// Two subagents may use the same call id. With the name in it, "call_1" of "scout" becomes
// "subagent:scout:call_1" and stays apart from the others.
std::string subagentRun::shownCallId(std::string_view agent, std::string_view callId) {
  return fmt::format("subagent:{}:{}", agent, callId);
}

bool subagentRun::isShownCallId(std::string_view id) {
  return id.starts_with("subagent:");
}

Result<ToolOutput> ParentMail::run(const SubagentRequest& request, const ToolContext& context) {
  if (request.action != SubagentAction::message || request.agent != "parent") {
    return agentsTool::refusal(
        "caller_unavailable",
        "Only the agent that started the subagents can message, stop, close or list them. "
        "You can still send a message to \"parent\".");
  }
  // Capped like a tool result before it is sent, so a long message cannot take more room with the
  // parent than the limit allows.
  const std::string message =
      toolResults::capModelFacingResult("subagent", request.message, context.limits.resultBytes).text;
  if (const auto told = tell_(message); !told) {
    if (told.error() == Error::QueueFull)
      return agentsTool::refusal(
          "queue_full",
          "Your parent already has 64 messages from its subagents waiting, the most it "
          "holds. Put the rest in your final reply.");
    return agentsTool::refusal("no_parent",
                               "Your parent cannot take a message now. Put it in your final reply instead.");
  }
  return agentsTool::write({.text = "Sent to your parent. It arrives as your message, never as the user's."});
}

// Reads a turn back from its frame alone. An interrupted turn gives the text it had so far, if
// any, and the files are listed here whatever the outcome.
SubagentTurn subagentRun::turnOf(const ConversationFrame& frame) {
  SubagentTurn turn;
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) turn.text = answered->assistant;
  if (const auto* cut = std::get_if<InterruptedTurn>(&frame)) turn.text = cut->assistant.value_or("");
  if (recordOf(frame)) turn.changedFiles = changedFiles(frame);
  return turn;
}

// The lead has to have a session, since its id becomes the parent of the child's. Settings are
// copied, so what a profile or a stored binding changes here does not reach the lead.
SubagentRun::SubagentRun(const SubagentPlan& plan, const PromptRun& lead, const RunSubagents& team,
                         PendingApprovals& requests)
    : plan_(plan),
      parent_(lead.session->id()),
      lead_(lead.tools),
      leadView_(lead.view),
      client_(lead.interactive ? &lead.view : nullptr),
      observer_(lead.observer),
      team_(team),
      requests_(requests),
      leadBase_(lead.base),
      basePrompt_(lead.system.value_or(prompts::systemPrompt())) {
  base_.settings = lead.base.settings;
  base_.addedFolders = lead.base.addedFolders;
  base_.provider = lead.base.provider;
  base_.hooks = lead.base.hooks.load();
  // gatewayReviewer takes a model set here as it is, so on the gateway the lead's reviewer is used
  // and not chosen anew.
  base_.settings.reviewModel = lead.tools.reviewer().model();
  const std::string& model = plan.choice ? plan.choice->binding.model.model : base_.settings.model.model;
  capabilities_ = capabilitiesOf(model);
}

ModelCapabilities SubagentRun::capabilitiesOf(const std::string& model) const {
  // What the lead's base knows of the model comes first; the provider's own word is the fallback.
  return leadBase_.modelInfo(model, false).value_or(base_.provider->capabilities(model));
}

profiles::Loaded<void> SubagentRun::chooseProfile() {
  // A new subagent brings its profile along in the plan; one that is continued has it restored
  // from what was kept. With neither, it runs without a profile.
  if (plan_.choice) {
    profile_ = plan_.choice->profile;
  } else if (plan_.profile) {
    auto kept = subagentRun::restoreProfile(*plan_.profile, plan_.startedWith, base_.settings.userHome,
                                            base_.settings.workspace);
    if (!kept) return std::unexpected(std::move(kept.error()));
    profile_ = std::move(*kept);
  }
  // Has to happen before prepare builds the tools on these settings.
  if (profile_) base_.settings.limits.add(*profile_);
  return {};
}

Result<> SubagentRun::openSession() {
  const auto store = std::make_shared<sessions::SessionStore>(*base_.settings.userHome);
  SessionBinding binding = base_.binding();
  if (plan_.choice) {
    binding = plan_.choice->binding;
    // Copied first, because the exchange below empties newInstructions_. Once empty, it also keeps
    // prepare from saving the same instructions again.
    instructions_ = newInstructions_.value_or("");
    session_ = TRY(
        sessions::Session::create(store,
                                  {.workspace = base_.settings.workspace,
                                   .host = SessionHost::child,
                                   .id = plan_.id,
                                   .parent = parent_},
                                  {.binding = binding, .instructions = std::exchange(newInstructions_, {})}));
  } else {
    session_ = TRY(sessions::Session::open(store, plan_.id, {.host = SessionHost::child, .parent = parent_}));
    sessions::LoadedSession stored = TRY(session_->load());
    history_ = std::move(stored.history);
    instructions_ = stored.settings.instructions.value_or("");
    const ProviderRef& provider = binding.model.provider;  // the user may have changed it since
    const auto& last = stored.settings.binding;
    // The stored binding holds only while provider kind and name are still the same. A session
    // begun on the gateway and continued on another provider takes the current binding instead.
    if (last && last->model.provider.kind == provider.kind && last->model.provider.name == provider.name)
      binding = *last;
    capabilities_ = capabilitiesOf(binding.model.model);  // its own model, not its parent's
  }
  base_.settings.model = binding.model;
  base_.settings.effort = binding.effort;
  base_.settings.fastMode = binding.fast;
  base_.settings.ultrafastMode = binding.ultrafast;
  return {};
}

// The order matters: the tools are given the session, so it has to be open first. Session and
// tools are made once and kept; a later turn only saves instructions that are new.
Result<> SubagentRun::prepare() {
  if (!session_) TRY(openSession());
  if (newInstructions_) {
    instructions_ = *newInstructions_;
    TRY(session_->setBinding(base_.binding(), std::exchange(newInstructions_, {})));
  }
  if (!tools_) {
    // With servers of its own in the profile, the subagent gets no share in the lead's connection
    // below.
    const bool ownServers = profile_ && profile_->mcpServers;  // it may not see all of its parent's
    tools_ = std::make_unique<SubagentTools>(
        RunTools::Setup{.base = base_,
                        .session = session_.get(),
                        .stored = lead_.refusals(),
                        .commandLimitMs = lead_.commandLimitMs(),
                        .hostTools = lead_.hostTools(),
                        .agentName = plan_.name,
                        .mcpServers = lead_.mcp()->requested(),
                        .questions = lead_.mcp()->questions(),
                        .mcp = ownServers ? nullptr : lead_.mcp()},
        lead_, team_, requests_,
        profile_ ? profile_->permissionMode.value_or(PermissionMode::fullAccess)
                 : PermissionMode::fullAccess);
    tools_->useSubagents(&mail_);
  }
  return {};
}

// Without what the profile of its parent says, unless it is to be a copy.
std::string SubagentRun::ownPrompt() const {
  const auto& parents = base_.settings.profile;
  if (!profile_) return basePrompt_;
  // Source and name are both tested, so a user's own profile called "agent" is no copy. A copy
  // whose parent has no profile falls back to its own.
  const bool copies = profile_->source == ProfileSource::builtin && profile_->name == "agent";
  return profiles::promptFor(copies && parents ? *parents : *profile_, basePrompt_);
}

std::string SubagentRun::systemPrompt() const {
  std::string prompt = fmt::format(
      "{}\n\n<subagent_role>\nYou are the subagent \"{}\", started by \"main\". When work it gives you ends, "
      "your output reaches it on its own as your report. To message it sooner, for example when the user "
      "asks you to tell main something, call the subagent tool with action \"message\" and agent "
      "\"parent\", if you have that tool. Your questions go to main, never the user: ask_user_question "
      "sends them to it, and its answer comes back as a message.\n</subagent_role>",
      ownPrompt(), plan_.name);
  if (!instructions_.empty()) {
    // Escaped so that tags written in the instructions are not taken for tags of the prompt.
    prompt += fmt::format("\n\n<subagent_instructions>\n{}\n</subagent_instructions>",
                          conversation::escapeTagOpeners(instructions_));
  }
  return prompt;
}

SubagentTurn SubagentRun::runTurn(UserInput prompt, const CancelToken& cancel, SubagentSteering steering) {
  // The profile is chosen only while there is no session. An error here or in prepare comes back
  // as a failed turn, before the model is asked anything.
  if (!session_) {
    if (const auto chosen = chooseProfile(); !chosen) {
      return {.outcome = ChildOutcome::failed,
              .failure = failureField("profile_unavailable", chosen.error().text)};
    }
  }
  if (const Result<> ready = prepare(); !ready) {
    return {.outcome = ChildOutcome::failed,
            .failure = failureField("turn_open_failed", errorName(ready.error()))};
  }
  tools_->beginWork(cancel, std::move(steering.arrival));
  SubagentView view;
  // The result is dropped on purpose: a note that the parent cannot take must not stop the turn.
  view.tell = [this](const std::string& message) { (void)team_.tell(plan_, message); };
  view.warn = [this](std::string_view text) {
    leadView_.notice(fmt::format("Subagent {}: {}", plan_.name, text), NoticeLevel::warning, true);
  };
  if (client_) {
    view.show = [this](ToolEvent event) {
      // Held back because client_ is the lead's view, and this event speaks only for the
      // subagent's calls.
      if (event.kind == ToolEvent::Kind::allEnded) return;
      event.callId = subagentRun::shownCallId(plan_.name, event.callId);
      client_->toolEvent(event);
    };
  }
  SubagentFacts facts(base_, *tools_, capabilities_, cancel);
  // PromptRun only views this text, so the string has to live until the turn is over.
  const std::string system = systemPrompt();
  // Copied because the prompt is moved into the turn, while the id is needed afterwards to find
  // the turn's frame.
  const std::string workId = prompt.workId;
  const auto observer = observer_ ? observer_->forSubagent(plan_.id, workId) : nullptr;
  const PromptRun run{.base = base_,
                      .tools = *tools_,
                      .view = view,
                      .session = session_.get(),
                      .history = history_,
                      .memory = memory_,
                      .cancel = cancel,
                      .system = system,
                      .subagent = true,
                      .takeSteering = std::move(steering.take),
                      .observer = observer.get()};
  // Has to come before the next line, which moves the prompt away.
  if (observer) observer->turnStarted(false, prompt.text);
  // Qualified, because the member of the same name hides the free function.
  TurnResult turn = tarv::runTurn(run, facts, {.prompt = std::move(prompt), .cancel = cancel});
  if (observer) observer->turnEnded(turn);
  // The last frame counts only if it carries this work id. If the turn left none, the frame before
  // it would otherwise lend its changed files to this report.
  const UserInput* last = history_.empty() ? nullptr : inputOf(history_.back());
  return ended(std::move(turn), view, last && last->workId == workId ? &history_.back() : nullptr);
}

}  // namespace tarv
