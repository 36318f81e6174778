/*
 * Connects the user's hooks to one turn. The constructor gets the shared registry, builds a
 * HookContext from the run and lends it to the tools; the destructor takes it back. For a session
 * that is new to the registry the start event is fired once, and what its hooks answer is stored
 * in the registry as context of that session. Without a registry nothing of this happens and get()
 * stays null.
 */
#include "engine/run/run_hooks.h"

#include <fmt/format.h>

#include "engine/hooks/trust_notices.h"
#include "engine/run/run_mcp.h"

namespace tarv {
namespace {

constexpr std::size_t mostContext = 9872;  // characters

HookSurface surfaceOf(const PromptRun& run) {
  // Asked first, so a subagent of an interactive run still counts as subagent.
  if (run.subagent) return HookSurface::subagent;
  return run.interactive ? HookSurface::acp : HookSurface::ask;
}

// Once, until there is something else to say.
void tellTrust(hooks::Registry& registry, const std::string& sessionId, TurnView& view) {
  const hooks::TrustNotices notices = hooks::trustNotices(*registry.hooks());
  if (!registry.changeTrustNotices(sessionId, notices.waiting + '\n' + notices.changed)) return;
  if (!notices.waiting.empty()) view.notice(notices.waiting, NoticeLevel::info, false);
  if (!notices.changed.empty()) view.notice(notices.changed, NoticeLevel::warning, false);
}

// Before the first turn that this process runs of the session.
void beginSession(hooks::Registry& registry, HookContext& context, const PromptRun& run,
                  const std::string& sessionId) {
  const HookEvent event = run.subagent ? HookEvent::subagentStart : HookEvent::sessionStart;
  // Hooks are matched against this word for subagents as well, though the field itself is sent
  // only with the event of a session.
  const std::string source = run.history.empty() ? "startup" : "resume";
  if (!context.listens(event, source)) return;
  std::vector<hooks::Field> fields;
  if (!run.subagent) fields.push_back(hooks::textField("source", source));
  const hooks::Outcome outcome = context.fire(event, source, std::move(fields), run.cancel);
  if (outcome.context)
    registry.setContext(sessionId,
                        hooks::contextBlock(event, hooks::firstCharacters(*outcome.context, mostContext)));
}

}  // namespace

TurnHooks::TurnHooks(const PromptRun& run, std::uint64_t turnId)
    : tools_(run.tools), registry_(run.base.openHooks()) {
  // The destructor still runs after this return, and its reset is then harmless, as no hooks were
  // lent.
  if (!registry_) return;
  const std::string sessionId = run.session ? run.session->id() : "";
  const std::string& folder = run.base.settings.workspace;
  // Read at each call, so hooks see a mode that changed during the turn. Like the two callbacks
  // below it refers to `run`, which must outlive the context.
  const auto mode = [&run] { return values::modeName(run.tools.permissionMode()); };
  const auto outsideName = [&run](std::string_view tool) {
    const auto known = run.tools.mcp()->known(tool);
    // Tool "read" of server "files" becomes mcp__files__read; a tool that no server is known to
    // have gives an empty name.
    return known ? fmt::format("mcp__{}__{}", known->server->config().name, known->tool.name) : "";
  };
  const auto tell = [&run](std::string_view line, bool warning, bool once) {
    run.view.notice(line, warning ? NoticeLevel::warning : NoticeLevel::info, once);
  };
  context_ = std::make_unique<HookContext>(*registry_, HookContext::Turn{.sessionId = sessionId,
                                                                         .agent = run.tools.agentName(),
                                                                         .id = turnId,
                                                                         .folder = folder,
                                                                         .surface = surfaceOf(run),
                                                                         .permissionMode = mode,
                                                                         .outsideName = outsideName,
                                                                         .tell = tell});
  // The tools get a bare pointer; context_ keeps the object until the destructor has withdrawn it.
  tools_.useHooks(context_.get());
  const bool isNew = registry_->beginSession(
      {.id = sessionId, .folder = folder, .permissionMode = std::string(mode()), .surface = surfaceOf(run)});
  if (!run.subagent) tellTrust(*registry_, sessionId, run.view);
  // After the trust notices, so the user reads those before a hook runs. A run without a session
  // has an empty id, under which no context could be kept apart, and fires no start event.
  if (isNew && !sessionId.empty()) beginSession(*registry_, *context_, run, sessionId);
}

TurnHooks::~TurnHooks() {
  // Members are destroyed after this body, so the tools let go of the context before it ends. It
  // in turn ends before registry_, which is declared ahead of it and which it refers to.
  tools_.useHooks(nullptr);
}

}  // namespace tarv
