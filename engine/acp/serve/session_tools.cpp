/*
 * Connects a session's lasting tools with whichever prompt is running. A `Prompt` object puts its
 * updates, events and cancel token in place under the mutex and takes them out again when
 * destroyed. Commands can outlive their prompt, so `ask` waits for one to be there, and asks again
 * in the next if the prompt ends before the answer. `follow` and `execute` use the updates
 * directly and need a running prompt.
 */
#include "engine/acp/serve/session_tools.h"

#include "engine/acp/host_tool_call.h"
#include "engine/acp/serve/mcp_questions.h"
#include "engine/acp/serve/user_questions.h"
#include "engine/run/run_mcp.h"
#include "engine/tools/toolbox.h"

namespace tarv {
namespace {

// Counted anew for each round of `ask`, not for the question as a whole.
constexpr auto longestWaitForPrompt = std::chrono::minutes(2);

// A free function, because the constructor needs it for the base class, before the members are
// set.
ClientQuestions* questionsOf(AcpServer& server, AcpSession& session) {
  if (!session.mcpQuestions) session.mcpQuestions = std::make_unique<ClientQuestions>(server);
  return static_cast<ClientQuestions*>(session.mcpQuestions.get());  // nobody else makes them
}

}  // namespace

// Without stored permissions the session starts from a default `PermissionState`.
SessionTools::SessionTools(AcpServer& server, AcpSession& session)
    : RunTools({.base = session,
                .session = session.store.get(),
                .stored = session.stored.settings.permissions.value_or(PermissionState()),
                .hostTools = server.hostTools.rows(),
                .mcpServers = session.mcpServers,
                .questions = questionsOf(server, session)}),
      server_(server),
      session_(session) {}

SessionTools::Prompt::Prompt(SessionTools& tools, const PromptContext& context, TurnUpdates& updates,
                             std::shared_ptr<EventStream> events)
    : tools_(tools) {
  // Gets its own share of the stream, before the pointer is moved into the tools below.
  questionsOf(tools.server_, tools.session_)->tell(events);
  const std::lock_guard lock(tools_.mutex_);
  tools_.updates_ = &updates;
  tools_.events_ = std::move(events);
  tools_.cancel_ = context.cancel;
  tools_.promptBegan_.notify_all();
}

// What a command still asks is asked again during the next prompt.
SessionTools::Prompt::~Prompt() {
  questionsOf(tools_.server_, tools_.session_)->tell(nullptr);
  const std::lock_guard lock(tools_.mutex_);
  // Emptying the set is also the signal to `ask`: a question that no longer finds itself in it
  // knows that its prompt has ended.
  for (CancelSource* question : std::exchange(tools_.questions_, {})) question->cancel();
  tools_.updates_ = nullptr;
  tools_.events_ = nullptr;
  tools_.cancel_ = {};
}

// Called before a call is announced: by then the client has to know whose tool it is.
std::string SessionTools::describeCall(const ToolCall& call) {
  // Looks through a wrapping run call to the tool inside. Tools that no MCP server is known for
  // get no identity.
  const std::string name = toolbox::unwrapRunCall(call).name;
  if (const auto known = mcp()->known(name)) {
    ToolIdentity identity{.server = known->server->config().name, .tool = known->tool.name};
    if (!known->tool.title.empty()) identity.title = known->tool.title;
    session_.toolIdentities.remember(*session_.store, name, std::move(identity));
  }
  return RunTools::describeCall(call);
}

CancelToken SessionTools::cancelToken() const {
  const std::lock_guard lock(mutex_);
  return cancel_;
}

// Clients only show questions during a prompt: a command that asks between two waits for the next one.
Result<ApprovalDecision> SessionTools::ask(const ApprovalRequest& request, const ToolCall& call,
                                           const CancelToken& cancel) {
  const std::string title = describeCall(call);
  for (;;) {
    const auto end = std::chrono::steady_clock::now() + longestWaitForPrompt;
    // A new source each round, as the last one may have been cancelled with its prompt. It is made
    // from `cancel`, so that the command's own end stops the question, too.
    CancelSource question(cancel);
    std::shared_ptr<EventStream> events;
    std::uint64_t wait = 0;
    {
      std::unique_lock lock(mutex_);
      while (!updates_) {
        TRY(checkCancelled(cancel));
        if (std::chrono::steady_clock::now() >= end) return fail(Error::Closed);
        // Short waits, because a cancel doesn't notify `promptBegan_` and is only seen when the
        // loop comes round.
        promptBegan_.wait_for(lock, std::chrono::milliseconds(50));
      }
      // Announced and entered in the set under one lock, so the prompt can't end in between and
      // miss this question.
      TRY(updates_->calls().announce(call, title));
      questions_.insert(&question);
      events = events_;
      if (events)
        wait = events->waitStarted({.kind = "approval", .callId = call.id, .prompt = request.title});
    }
    tellAttention(Attention::permission);
    // Asked without the lock: the end of the prompt needs it to cancel the question, and would
    // otherwise wait for the user.
    auto answer = acp::requestPermission(server_, request, call, all(), question.token());
    const std::lock_guard lock(mutex_);
    const bool promptRuns = questions_.erase(&question) > 0;
    // If the prompt has ended, its stream gets no end of the wait.
    if (promptRuns && events) {
      events->waitEnded(wait, !answer                                     ? "failed"
                              : answer->answer == ApprovalAnswer::refused ? "denied"
                                                                          : "accepted");
    }
    // An answer counts even if the prompt ended meanwhile. Only a failure caused by that end goes
    // round again: the question was gone from the set, and the command itself isn't cancelled.
    if (answer || promptRuns || cancel.cancelled()) return answer;
  }
}

// The client knows only of those that it was asked about.
void SessionTools::commandCallEnded(const ToolCall& call, bool failed) {
  const std::lock_guard lock(mutex_);
  if (updates_)
    updates_->calls().close(call.id, failed ? acp::ToolCallStatus::failed : acp::ToolCallStatus::completed,
                            {});
}

// Between two prompts there is nobody to tell, and the text is dropped.
void SessionTools::tellWait(std::string_view text) {
  const std::lock_guard lock(mutex_);
  if (updates_) updates_->notice(text, NoticeLevel::info, false);
}

// The callbacks hold on to the updates of the running prompt, so the context must not be used
// after it has ended.
void SessionTools::follow(ToolContext& context) {
  context.steering = server_.steering.arrival();
  acp::ToolCallUpdates& calls = updates_->calls();
  context.output = [&calls, id = context.callId](OutputStream stream, std::string_view text) {
    calls.output(id, stream, text);
  };
  context.progress = [&calls, id = context.callId](std::string_view line) { calls.progress(id, line); };
  context.notice = [updates = updates_](std::string_view text) {
    updates->notice(text, NoticeLevel::info, false);
  };
  context.runHostTool = [this](const ToolCall& call) { return acp::callHostTool(server_, call, cancel_); };
  context.ask = [this, id = context.callId](const std::vector<AskQuestion>& questions) -> Result<AskAnswers> {
    if (!events_) return acp::askQuestions(server_, questions, cancel_);
    const std::uint64_t wait =
        events_->waitStarted({.kind = "question", .callId = id, .questions = questions});
    auto answers = acp::askQuestions(server_, questions, cancel_);
    // Two levels: the request may fail, or succeed without answers. The first is told as "failed",
    // the second as "cancelled".
    const bool given = answers && *answers;
    events_->waitEnded(wait,
                       !answers ? "failed"
                       : given  ? "accepted"
                                : "cancelled",
                       given ? **answers : std::vector<std::string>());
    return answers;
  };
}

Result<ToolRunResult> SessionTools::execute(const ToolCall& call, const ToolPermit& permit) {
  auto result = RunTools::execute(call, permit);
  // Only a result is passed on to the updates; an error goes back to the caller alone.
  if (result) updates_->calls().onResult(call, *result);
  return result;
}

}  // namespace tarv
