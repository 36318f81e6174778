#include "engine/acp/serve/session_tools.h"

#include "engine/acp/host_tool_call.h"
#include "engine/acp/serve/mcp_questions.h"
#include "engine/acp/serve/user_questions.h"
#include "engine/run/run_mcp.h"
#include "engine/tools/toolbox.h"

namespace tarv {
namespace {

McpQuestions* questionsOf(AcpServer& server, AcpSession& session) {
  if (!session.mcpQuestions) session.mcpQuestions = std::make_unique<ClientQuestions>(server);
  return session.mcpQuestions.get();
}

}  // namespace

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
                             EventStream* events)
    : tools_(tools) {
  tools_.updates_ = &updates;
  tools_.events_ = events;
  tools_.cancel_ = context.cancel;
}

SessionTools::Prompt::~Prompt() {
  tools_.updates_ = nullptr;
  tools_.events_ = nullptr;
  tools_.cancel_ = {};
}

// Called before a call is announced: by then the client has to know whose tool it is.
std::string SessionTools::describeCall(const ToolCall& call) {
  const std::string name = toolbox::unwrapRunCall(call).name;
  if (const auto known = mcp()->known(name)) {
    ToolIdentity identity{.server = known->server->config().name, .tool = known->tool.name};
    if (!known->tool.title.empty()) identity.title = known->tool.title;
    session_.toolIdentities.remember(*session_.store, name, std::move(identity));
  }
  return RunTools::describeCall(call);
}

Result<ApprovalDecision> SessionTools::ask(const ApprovalRequest& request, const ToolCall& call) {
  TRY(updates_->calls().announce(call, describeCall(call)));
  tellAttention(Attention::permission);
  if (!events_) return acp::requestPermission(server_, request, call, all(), cancel_);
  const std::uint64_t wait =
      events_->waitStarted({.kind = "approval", .callId = call.id, .prompt = request.title});
  auto answer = acp::requestPermission(server_, request, call, all(), cancel_);
  events_->waitEnded(wait, !answer                                     ? "failed"
                           : answer->answer == ApprovalAnswer::refused ? "denied"
                                                                       : "accepted");
  return answer;
}

void SessionTools::tellWait(std::string_view text) {
  updates_->notice(text, NoticeLevel::info, false);
}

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
  const auto server = events_ ? mcp()->known(call.name) : std::nullopt;
  const std::uint64_t operation =
      server ? events_->serverAsked(call.id, server->server->config().name, server->tool.name) : 0;
  auto result = RunTools::execute(call, permit);
  if (server)
    events_->serverAnswered(operation, permit.cancel.cancelled()          ? "cancelled"
                                       : result && !result->output.failed ? "success"
                                                                          : "failure");
  if (result) updates_->calls().onResult(call, *result);
  return result;
}

}  // namespace tarv
