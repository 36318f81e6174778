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

SessionTools::Prompt::Prompt(SessionTools& tools, const PromptContext& context, TurnUpdates& updates)
    : tools_(tools) {
  tools_.updates_ = &updates;
  tools_.cancel_ = context.cancel;
}

SessionTools::Prompt::~Prompt() {
  tools_.updates_ = nullptr;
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
  return acp::requestPermission(server_, request, call, all(), cancel_);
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
  context.ask = [this](const std::vector<AskQuestion>& questions) {
    return acp::askQuestions(server_, questions, cancel_);
  };
}

Result<ToolRunResult> SessionTools::execute(const ToolCall& call, const ToolPermit& permit) {
  auto result = RunTools::execute(call, permit);
  if (result) updates_->calls().onResult(call, *result);
  return result;
}

}  // namespace tarv
