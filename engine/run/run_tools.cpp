/*
 * Settles which tools an agent may use and carries its calls from the question of permission to
 * the result. The constructor fixes the list for the session; beginTurn narrows it to what the
 * next turn offers, so it has to run before the offered tools, the toolbox menu or the project's
 * rules are asked for. Rules, hooks, safety review and a person meet in the callbacks handed to
 * permissions_, and execute gives a permitted call its own copy of the shared context. Hooks and
 * observer change with the turns while commands may go on, hence a lock for the one and an atomic
 * pointer for the other.
 */
#include "engine/run/run_tools.h"

#include "engine/agent/turn/run_observer.h"
#include "engine/base/files/paths.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/code/rows.h"
#include "engine/hooks/hook_context.h"
#include "engine/monitors/monitor_tool.h"
#include "engine/run/mcp_calls.h"
#include "engine/run/run_skills.h"
#include "engine/run/subagent_conversation.h"
#include "engine/sessions/open.h"
#include "engine/shell/rows.h"
#include "engine/skills/install_tool.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/dispatch.h"
#include "engine/tools/rows.h"
#include "engine/tools/staged_file.h"
#include "engine/tools/toolbox.h"
#include "engine/web/web_fetch.h"

namespace tarv {

std::vector<ToolDef> allBuiltInTools() {
  std::vector<ToolDef> tools{toolRows::globFiles, toolRows::grepFiles,     toolRows::readFile,
                             toolRows::writeFile, toolRows::editFile,      web::toolRow,
                             shell::toolRow(),    toolRows::readToolResult};
  std::ranges::copy(code_tools::rows, std::back_inserter(tools));
  for (const ToolDef& tool : {toolRows::folderTree, toolRows::subagent, toolRows::question, toolRows::toolbox,
                              vision::toolRow, web::searchRow, monitors::toolRow, skills::installRow})
    tools.push_back(tool);
  return tools;
}

namespace {

// Filters the built-in tools, then puts the client's behind them. A built-in tool that shares its
// name with one of the client's goes first, so that a call by that name can't mean both.
std::vector<ToolDef> toolsFor(const RunTools::Setup& setup) {
  const bool leads = setup.agentName.empty();
  std::vector<ToolDef> tools = allBuiltInTools();
  std::erase_if(tools, [&](const ToolDef& tool) {
    // Returns before the limits are asked: with a session this tool stays whatever the limits
    // allow, because results that were saved have to be readable again.
    if (tool.text == toolRows::readToolResult.text) return !setup.session;  // what other tools give
    if (tool.text == toolRows::subagent.text && (!setup.session || !leads)) return true;
    if (tool.text == monitors::toolRow.text && (!setup.base.settings.experimentalMonitor || !leads))
      return true;
    // Reached by the subagent and monitor tools as well, once their own conditions hold; the
    // limits can still take them out.
    return !setup.base.settings.limits.allowsTool(tool.name());
  });
  std::erase_if(tools, [&](const ToolDef& tool) { return ToolDef::find(setup.hostTools, tool.name()); });
  if (leads) std::ranges::copy(setup.hostTools, std::back_inserter(tools));
  return tools;
}

// Those that the toolbox holds, where there is one.
std::vector<std::string> onDemandTools(std::span<const ToolDef> tools, const ToolPlacements& placements) {
  // Only built-in tools can move into the toolbox by a placement; one of the client's is passed
  // over even if the settings place it there.
  std::vector<std::string> names;
  for (const ToolDef& tool : tools) {
    const bool moved = toolPlacement::placementOf(placements, tool.name()) == ToolPlacement::onDemand;
    if (tool.builtIn && moved) names.emplace_back(tool.name());
  }
  return names;
}

// Whatever it says but "no": who sets it must not find files changed.
bool isReadOnly() {
  // Unset or blank gives false before the flag is read at all, so only a variable with some text
  // in it can make the run read-only.
  return !text::trim(env::get("TARV_READ_ONLY").value_or("")).empty() && env::flagDefaultOn("TARV_READ_ONLY");
}

}  // namespace

// Members are built in the order of the header, not of this list: tools_ has to stand before
// onDemand_, toolbox_ and permissions_, and ownMcp_ before mcp_. The callbacks hold this and reach
// members that are built later, so none of them may be called before the constructor is done. What
// the setup lends, such as the base and the session, has to outlive this object.
RunTools::RunTools(const Setup& setup)
    : base_(setup.base),
      ownMcp_(setup.mcp ? nullptr
                        : std::make_unique<RunMcp>(base_, setup.mcpServers, setup.questions,
                                                   [this](std::string_view tool) {
                                                     // permissions_ is declared after ownMcp_ and doesn't
                                                     // exist yet when this callback is handed over;
                                                     // RunMcp may only call it later.
                                                     return !permissions_.neverAllows(tool, permissionMode());
                                                   })),
      mcp_(setup.mcp ? setup.mcp : ownMcp_.get()),
      skills_({.surface = "turn_start",
               .workspace = base_.settings.workspace,
               .linkFolders = base_.settings.skillSymlinkAuthorities,
               .limits = base_.settings.contextLimits}),
      tools_(toolsFor(setup)),
      onDemand_(onDemandTools(tools_, base_.settings.toolPlacements)),
      toolbox_({.tools = tools_, .hostTools = {}, .menu = onDemand_, .mcp = mcp_}),
      reviewer_(base_, !setup.agentName.empty()),
      vision_(base_),
      search_(base_),
      permissions_(
          {.rules = base_.settings.permissionRules,
           .workspace = base_.settings.workspace,
           .addedFolders = base_.addedFolders,
           .tools = tools_,
           .readOnly = isReadOnly(),
           .stored = setup.stored,
           .hook = [this](const ToolCall& call, std::string_view title) { return askHooks(call, title); },
           .advice = [this](const ToolCall& call) { return adviceOfHooks(call); },
           .review =
               [this](const ToolCall& call, const permissions::ReviewEvidence& action) {
                 const auto command = mcpCalls_->cancelOf(call.id);  // it may outlive the turn
                 // A call that a running command has made is reviewed under the command's cancel
                 // and without the observer, which belongs to a turn. Any other call takes the
                 // run's cancel and whoever watches at that moment.
                 return reviewer_.review(
                     call, action, command.value_or(cancelToken()),
                     [this](std::string_view text) { tellWait(text); }, command ? nullptr : observer_.load());
               },
           .runningCommand = [this](std::string_view id) { return shellSessions_.commandOf(id); },
           .ask = [this](const ApprovalRequest& request,
                         const ToolCall& call) { return ask(request, call, cancelOf(call)); }}),
      webFetches_(setup.session ? setup.session->toolFolder() : "") {
  fileMutation::clearLeftStages();
  // From here on the context is filled with what all calls share. Its pointers lead to members of
  // this object, so the copies that execute makes still work on the same registries.
  context_.workspaceRoot = base_.settings.workspace;
  context_.addedFolders = base_.addedFolders;
  context_.tools = tools_;
  context_.agentName = setup.agentName;
  context_.subagent = !setup.agentName.empty();
  // Capped before the cast, since the limit has 32 bits: 5,000,000,000 becomes 4,294,967,295,
  // where a bare cast would wrap it to 705,032,704.
  context_.limits.resultBytes =
      static_cast<std::uint32_t>(std::min<std::uint64_t>(base_.settings.maxToolResultBytes, UINT32_MAX));
  context_.limits.commandMs = setup.commandLimitMs;
  context_.reads = &reads_;
  context_.shellSessions = &shellSessions_;
  context_.toolbox = &toolbox_;
  context_.webFetches = &webFetches_;
  context_.mcp = mcp_;
  context_.vision = &vision_;
  context_.skills = &skills_;
  context_.webSearch = &search_;
  // Calls that come from commands are judged by the same permissions as the model's, with the mode
  // read anew for each.
  mcpCalls_ = std::make_unique<McpCalls>(
      *mcp_, tools_,
      McpCalls::Session{
          .judge = [this](const ToolCall& call) { return permissions_.decideCall(call, permissionMode()); },
          .ended = [this](const ToolCall& call, bool failed) { commandCallEnded(call, failed); }});
  // Asked whenever a command wants access, not settled here, because the servers may differ after
  // a later beginTurn reads the configuration. Null means that the command gets none.
  context_.commandAccess = [this] {
    const bool may = hasMcpServers() && base_.settings.limits.allowsTool("toolbox");
    return may ? mcpCalls_->admit() : nullptr;
  };
  // Without a session these fields keep their defaults. The callbacks hold the bare pointer, so
  // the session must live as long as the calls.
  if (sessions::Session* session = setup.session) {
    context_.sessionId = session->id();
    context_.sessionFolder = session->toolFolder();
    context_.readSaved = [session](std::string_view name) { return session->readSaved(name); };
    context_.savedNames = [session] { return session->savedNames(); };
  }
}

// Defined here because the header only declares McpCalls and RunMcp, and a unique_ptr needs the
// whole type to delete what it holds.
RunTools::~RunTools() = default;

// A derived class has to call this while it is still whole: a command's thread may be about to
// call ask, which is pure virtual here and is gone once the derived destructor has finished.
void RunTools::closeCommandCalls() {
  mcpCalls_->close();
}

// A call made by a running command ends with that command; every other call ends with whatever the
// run waits for.
CancelToken RunTools::cancelOf(const ToolCall& call) const {
  const auto commands = mcpCalls_->cancelOf(call.id);
  return commands ? *commands : cancelToken();
}

std::vector<ToolDef> RunTools::hostTools() const {
  std::vector<ToolDef> found;
  std::ranges::copy_if(tools_, std::back_inserter(found),
                       [](const ToolDef& tool) { return tool.kind == ToolKind::hostTool; });
  return found;
}

bool RunTools::hasMcpServers() const {
  return !mcp_->manager().servers().empty();
}

// Before a person is asked.
std::optional<HookPermissionAnswer> RunTools::askHooks(const ToolCall& call, std::string_view title) const {
  constexpr HookEvent event = HookEvent::permissionRequest;
  const std::shared_lock lock(hooksInUse_);
  // The shared lock is held until the hooks have answered. useHooks needs the lock for itself
  // alone, so the context can't be exchanged under a running hook, while several calls may still
  // ask side by side. Having no answer leaves the question to a person.
  if (!hooks_ || !hooks_->listens(event, call.name)) return std::nullopt;
  const hooks::Outcome outcome =
      hooks_->fire(event, call.name,
                   {hooks::textField("tool_name", call.name),
                    hooks::jsonField("tool_input", call.arguments.empty() ? "{}" : call.arguments),
                    hooks::textField("tool_use_id", call.id), hooks::textField("permission_label", title)},
                   cancelOf(call));
  using Kind = HookPermissionAnswer::Kind;
  // Looked at before the decision: a cancelled hook aborts, whatever it had decided by then.
  if (outcome.cancelled) return HookPermissionAnswer{.kind = Kind::abort};
  if (outcome.decision == hooks::Decision::allow) return HookPermissionAnswer{};
  // Anything but allow and deny, such as a hook that wants the user asked, counts as no answer.
  if (outcome.decision != hooks::Decision::deny) return std::nullopt;
  return HookPermissionAnswer{.kind = outcome.decidedByChange() ? Kind::stop : Kind::deny,
                              .reason = outcome.reasonOr("no reason given")};
}

// Waits until no hook call holds the shared lock. After useHooks(nullptr) has returned, nothing
// here uses the old context any more, and the caller may let go of it.
void RunTools::useHooks(HookContext* hooks) {
  const std::lock_guard lock(hooksInUse_);
  hooks_ = hooks;
}

// Vision and search keep pointers of their own, so all three have to be told, also when the
// observer goes.
void RunTools::useObserver(RunObserver* observer) {
  observer_ = observer;
  vision_.useObserver(observer);
  search_.useObserver(observer);
}

void RunTools::tellAttention(Attention why) const {
  const std::shared_lock lock(hooksInUse_);
  if (!hooks_) return;
  const bool question = why == Attention::question;
  const std::string type = question ? "question" : "permission_prompt";
  hooks_->fireInBackground(
      HookEvent::notification, type,
      {hooks::textField("notification_type", type),
       hooks::textField(
           "message", question ? "tarv has a question for you" : "tarv needs your permission to continue")});
}

// What they have said before the call.
std::optional<RuleAction> RunTools::adviceOfHooks(const ToolCall& call) const {
  // Only allow and ask are passed on as rule actions. Missing hooks and every other decision give
  // nothing, and the permissions go on without advice.
  const std::shared_lock lock(hooksInUse_);
  const hooks::Decision advice = hooks_ ? hooks_->adviceOn(call.id) : hooks::Decision::none;
  if (advice == hooks::Decision::allow) return RuleAction::allow;
  if (advice == hooks::Decision::ask) return RuleAction::ask;
  return std::nullopt;
}

// Rebuilds offered_ from tools_, and the order counts: the configuration and the skills are read
// before the toolbox is decided on, the toolbox before tools are marked as on demand, and the
// servers' tools come last. The project's rules ask the hooks, so those of the turn should be in
// place by now.
ProjectInstructions RunTools::beginTurn(std::span<const ConversationFrame> history, const UserInput& prompt) {
  reviewer_.beginTurn(userRequests(history, prompt));
  vision_.beginTurn(history, prompt);
  // exchange returns the old value, so this happens in the first turn only. A conversation that
  // was loaded may already name shell sessions; new ids have to go on behind them. Later turns
  // leave the counting to the registry.
  if (!std::exchange(numbered_, true)) shellSessions_.numberAfter(sessions::shellSessionsOf(history));
  // An agent that shares the servers of another leaves reading their configuration to the one that
  // owns them.
  if (ownMcp_) ownMcp_->readConfiguration();
  skills_.refresh();
  offered_.clear();
  // A tool that is there on demand by its own nature isn't worth a toolbox of its own.
  const std::optional<ToolPlacement> chosen = ToolPlacement::onDemand;
  // A server, a skill or a tool that the settings place on demand is reason enough for a toolbox.
  const bool hasToolbox =
      hasMcpServers() || !skills_.all().entries.empty() ||
      std::ranges::find(base_.settings.toolPlacements, chosen) != base_.settings.toolPlacements.end();
  for (const ToolDef& tool : tools_) {
    if (tool.kind == ToolKind::vision && !vision_.available()) continue;
    if (tool.kind == ToolKind::webSearch && !search_.available()) continue;
    if (tool.kind == ToolKind::toolbox && !hasToolbox) continue;
    // What the rules refuse in any case under the present mode isn't even shown to the model.
    if (permissions_.neverAllows(tool.name(), permissionMode())) continue;
    offered_.push_back(tool);
  }
  // Asks what was really offered, not hasToolbox: a rule may have taken the toolbox out in the
  // loop above. Tools marked as on demand would then have nothing through which the model could
  // reach them.
  if (offersToolbox()) {
    for (ToolDef& tool : offered_)
      tool.onDemand = std::ranges::find(onDemand_, tool.name()) != onDemand_.end();
  }
  // Added after the marks were set, so these tools keep the onDemand value that they came with.
  // Their notices travel with the rules to whoever began the turn.
  RunMcp::AlwaysOffered always = mcp_->alwaysOffered(cancelToken());
  std::ranges::copy(always.tools, std::back_inserter(offered_));
  ProjectInstructions rules = rulesForTurn(history);
  std::ranges::move(always.notices, std::back_inserter(rules.notices));
  return rules;
}

ProjectInstructions RunTools::rulesForTurn(std::span<const ConversationFrame> history) {
  if (!base_.settings.projectInstructions) return {};
  using Kind = ContextLimitKind;
  const auto limit = [&](Kind kind) { return base_.settings.contextLimits[static_cast<std::size_t>(kind)]; };
  // Replaces the SessionRules of the turn before; projectRules and conversationShrank work on this
  // one until the next turn begins.
  rules_.emplace(ProjectInstructionRequest{
      .workspace = base_.settings.workspace,
      .fileLimit = limit(Kind::projectInstructionFile),
      .totalLimit = limit(Kind::projectInstructionsTotal),
      .onlyUsersOwn = !base_.settings.projectsOwnInstructions,
      .mayUse =
          [this](std::string_view path, std::string_view text, bool scoped) {
            const std::shared_lock lock(hooksInUse_);
            // The hooks hear of a file only if the permissions let it be read; the lock keeps
            // their context in place meanwhile.
            return mayRead(path) && (!hooks_ || hooks_->mayLoad(path, text, scoped, cancelToken()));
          },
      .mayReadOutside =
          [this](std::string_view path) {
            const auto holds = [&](std::string_view folder) { return paths::containsPath(folder, path); };
            // Both must hold: the file lies in a folder that the user added, and the permissions
            // let it be read.
            return std::ranges::any_of(base_.addedFolders, holds) && mayRead(path);
          }});
  return rules_->beginTurn(history);
}

// Goes by offered_, so the answer is false before the first beginTurn and may change with each
// one.
bool RunTools::offersToolbox() const {
  return std::ranges::find(offered_, ToolKind::toolbox, &ToolDef::kind) != offered_.end();
}

compaction::MenuContents RunTools::toolboxMenu() const {
  const ContextLimitTable& limits = base_.settings.contextLimits;
  compaction::MenuContents menu{.limit = limits[static_cast<std::size_t>(ContextLimitKind::skillCatalog)]};
  // Without a toolbox the menu has its limit but no entries, and skillsWithoutToolbox lists the
  // skills instead.
  if (!offersToolbox()) return menu;
  listSkills(menu, skills_.all(), limits);
  for (std::string& server : mcp_->servers())
    menu.entries.push_back({.kind = compaction::MenuEntry::Kind::mcpServer, .name = std::move(server)});
  for (const ToolDef& tool : offered_) {
    if (!tool.onDemand) continue;
    menu.entries.push_back({.kind = compaction::MenuEntry::Kind::tool,
                            .name = std::string(tool.name()),
                            .description = std::string(tool.text->description)});
  }
  return menu;
}

compaction::PreparedMenu RunTools::skillsWithoutToolbox(std::optional<std::uint64_t> contextWindow) const {
  if (offersToolbox()) return {};
  // The namespace is needed: inside the class the plain name would find this method and not the
  // free function.
  return tarv::skillsWithoutToolbox(skills_.all(), base_.settings.contextLimits, contextWindow,
                                    base_.settings.workspace);
}

TurnTools::RequestedSkills RunTools::requestedSkills(std::string_view prompt) const {
  auto [text, notice] = skills_.loadRequested(prompt, cancelToken());
  return {std::move(text), std::move(notice)};
}

FoundRules RunTools::projectRules(const std::vector<CallTarget>& targets) {
  // Empty before the first turn, and as long as project instructions are switched off.
  return rules_ ? rules_->load(targets) : FoundRules();
}

// What a call is about, where its arguments don't say it: the command behind the session that a shell call
// waits for or stops, the tool of an MCP server.
std::optional<std::string> RunTools::sessionTitle(const ToolCall& call) const {
  const ToolDef* tool = ToolDef::find(tools_, call.name);
  // The toolbox call only wraps another one; the title is looked up under the name of the call
  // inside.
  if (tool && tool->kind == ToolKind::toolbox) return mcp_->titleOf(toolbox::unwrapRunCall(call).name);
  if (!tool || tool->kind != ToolKind::command) return std::nullopt;
  const auto arguments = json::parse(call.arguments);
  const std::string* id = arguments ? json::stringMember(*arguments, "session_id") : nullptr;
  // A command is named as such, whatever else stands beside it.
  if (!id || json::textMember(*arguments, "action") == "run") return std::nullopt;
  // A subagent counts its sessions by itself: its "shell-1" is not ours.
  const std::string command = subagentRun::isShownCallId(call.id) ? "" : receiverOf(call);
  // The id is unknown here or belongs to a subagent, so it is shown itself. Its 112 and the 8
  // characters of the word before it come to 120, the limit for a command below.
  if (command.empty()) return "session " + text::truncateWithEllipsis(*id, 112);
  return redact::shortened(tools::normalizeWorkingDirPrefix(command, base_.settings.workspace), 120);
}

// Broken arguments, a missing session_id and an unknown session all give an empty string. The id
// points into the parsed arguments, which therefore have to stay alive until the lookup is done.
std::string RunTools::receiverOf(const ToolCall& call) const {
  const auto arguments = json::parse(call.arguments);
  const std::string* id = arguments ? json::stringMember(*arguments, "session_id") : nullptr;
  return id ? shellSessions_.commandOf(*id).value_or("") : "";
}

// Redaction runs over the finished title, so it sees the text from the arguments as well as the
// command that sessionTitle adds. installingSkills is applied as in execute, so that the title
// fits the call that will run.
std::string RunTools::describeCall(const ToolCall& call) {
  return redact::redactSecrets(
      tools::describeCall(tools_, installingSkills(call), base_.settings.workspace, sessionTitle(call)));
}

std::optional<std::string> RunTools::refusal(const ToolCall& call) {
  // A copy, so that the check can't change what other calls share.
  ToolContext context = context_;
  return tools::checkAvailability(context, call);
}

Result<PermissionDecision> RunTools::decideMutation(const ToolCall& call, const PreparedFileMutation& change,
                                                    PermissionMode mode) {
  return permissions_.decideMutation(call, change, mode);
}

Result<PermissionDecision> RunTools::decidePermission(const ToolCall& call, PermissionMode mode) {
  return permissions_.decideCall(call, mode);
}

bool RunTools::mayRead(std::string_view path) {
  return permissions_.mayReadInstructions(path, permissionMode());
}

// Asks no permission for the call itself: the permit carries what was decided. All that concerns
// this call goes into a copy of context_, so calls that run side by side don't see each other's
// id, cancel or grants.
Result<ToolRunResult> RunTools::execute(const ToolCall& allowed, const ToolPermit& permit) {
  const ToolCall call = installingSkills(allowed);
  ToolContext context = context_;
  // tools_ was fixed when the session began and lacks the tools that the servers added for this
  // turn; offered_ has them.
  if (call.name.starts_with("mcp_")) context.tools = offered_;  // those of this turn
  context.callId = call.id;
  context.toolName = call.name;
  context.control.cancel = permit.cancel;
  context.userUnanswered = permit.userUnanswered;
  context.permissionMode = permissionMode();
  context.grants = permit.grants;
  context.maySearch = permissions_.searchFilter(context.permissionMode);
  context.unasked = permit.unasked;
  // For actions that come up while the call runs. It refers to locals of this method, so it may be
  // used only until dispatchCall returns.
  context.approve = [&](const ApprovalRequest& request) { return ask(request, call, permit.cancel); };
  // Has to come before the next step, because it is here that a derived class can set context.ask.
  follow(context);
  if (context.ask) {
    // Wrapped so that the user's hooks hear of a question before it is put. The old function is
    // moved into the new one, which would otherwise call itself. If nobody can be asked,
    // context.ask stays empty.
    context.ask = [this, ask = std::move(context.ask)](const std::vector<AskQuestion>& questions) {
      tellAttention(Attention::question);
      return ask(questions);
    };
  }
  // Read once, so that the start and the end of a request go to the same observer. Without one,
  // remote stays empty, and each later use of the observer depends on remote.
  RunObserver* const observer = observer_;
  const auto remote = observer ? mcp_->known(call.name) : std::nullopt;
  std::uint64_t operation = 0;
  if (remote) {
    const McpServerConfig& server = remote->server->config();
    operation = observer->serverAsked(call.id, server.name, remote->tool.name,
                                      server.transport == McpTransport::stdio ? "stdio" : "http");
    context.mcpRequest = [&](std::uint64_t request) { observer->requestSent(operation, request); };
  }
  auto result = tools::dispatchCall(context, call, {.approved = permit.change});
  if (remote) {
    // An error and an output marked as failed both count as failure. A cancel goes before either:
    // a call that still gave a good result after it is told as cancelled.
    const bool done = result && !result->output.failed;
    observer->serverAnswered(operation, permit.cancel.cancelled() ? "cancelled"
                                        : done                    ? "success"
                                                                  : "failure");
  }
  // An error has no output, so the reviewer learns only of calls that came back with a result.
  if (result) reviewer_.sawResult(call, result->output.text);
  return result;
}

}  // namespace tarv
