/*
 * Runs the user's hooks around changes of settings and of the model. The three entry points build
 * the fields of their event and go through `fire`, which runs the hooks and passes on their
 * notices; `answerOf` then turns a denial into an error for the client. The two that ask belong
 * before the change, and the one that tells belongs after it, when nothing can be refused any
 * more. All of them need an open session.
 */
#include "engine/acp/options/change_hooks.h"

#include <fmt/format.h>

#include "engine/acp/updates/turn_updates.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/hooks/hook_context.h"

namespace tarv::acp {
namespace {

using hooks::textField;

// Meanwhile nothing of the client is read, not even that the user wants to stop.
constexpr std::int64_t mostMs = 5000;

// Tells the user what the hooks have to say. An outcome with nothing in it where none listens.
hooks::Outcome fire(AcpServer& server, HookEvent event, std::string_view subject,
                    std::vector<hooks::Field> fields) {
  AcpSession& session = *server.session;
  const std::shared_ptr<hooks::Registry> registry = session.openHooks();
  // The empty outcome denies nothing and has no context, so callers need no case of their own for
  // a session without hooks.
  if (!registry || !registry->listens(event, subject)) return {};
  // The deadline is counted anew for each event: a model switch with hooks before and after it has
  // five seconds for each of the two.
  hooks::Outcome outcome =
      registry->run({.event = event,
                     .subject = std::string(subject),
                     .fields = std::move(fields),
                     .sessionId = session.id(),
                     .folder = session.settings.workspace,
                     .permissionMode = std::string(values::modeName(session.permissionMode)),
                     .surface = HookSurface::acp},
                    {.deadline = clock::monotonicMs() + mostMs});
  for (const hooks::Notice& notice : outcome.notices) {
    const std::string line = hooks::noticeLine(notice);
    // A client that doesn't take notices gets none; the line then goes to the trace alone.
    if (server.client.notices)
      sendAgentText(server, notice.isWarning() ? NoticeLevel::warning : NoticeLevel::info, line);
    else
      log::trace("hooks", "{}", line);
  }
  return outcome;
}

// "A hook refused the model change: not that one"
std::expected<void, RpcError> answerOf(const hooks::Outcome& outcome, std::string_view thing,
                                       std::string_view what) {
  // Anything but a denial lets the change go on.
  if (outcome.decision != hooks::Decision::deny) return {};
  const std::string reason = text::sanitized(outcome.reasonOr("no reason given"));
  // The same denial reads "Model change stopped: not that one" or "A hook refused the model
  // change: not that one", depending on how it was decided.
  return refuse(rpc::invalidParams, outcome.decidedByChange()
                                        ? fmt::format("{} stopped: {}", thing, reason)
                                        : fmt::format("A hook refused {}: {}", what, reason));
}

}  // namespace

std::expected<void, RpcError> askHooks(AcpServer& server, const SettingChange& change) {
  // The source goes in twice: as the subject that matchers are held against, and as a field for
  // the hook to read. The model events have an empty subject.
  return answerOf(fire(server, HookEvent::configChange, change.source,
                       {textField("source", change.source), textField("key", change.key),
                        textField("old_value", change.before), textField("new_value", change.after)}),
                  "Setting change", "this setting change");
}

std::expected<void, RpcError> askModelHooks(AcpServer& server, std::string_view before,
                                            std::string_view after) {
  return answerOf(fire(server, HookEvent::preModelSwitch, "",
                       {textField("old_model", before), textField("new_model", after)}),
                  "Model change", "the model change");
}

void tellModelHooks(AcpServer& server, std::string_view before, std::string_view after) {
  constexpr HookEvent event = HookEvent::postModelSwitch;
  const hooks::Outcome outcome =
      fire(server, event, "", {textField("old_model", before), textField("new_model", after)});
  // The decision is not looked at, as the model has already changed. A context can only come from
  // hooks that ran, so the registry is used without a check; the note is left under the session's
  // id.
  if (outcome.context)
    server.session->openHooks()->leaveNote(server.session->id(),
                                           hooks::contextBlock(event, *outcome.context));
}

}  // namespace tarv::acp
