/*
 * Has a model name a conversation while its turn runs, and sends the client the title and the use
 * of the context. startTitle() leaves a task in session.pendingTitle; takeReadyTitle() collects it
 * once it is done, and tellTitleAndUsage() waits for it a short while at the end of the prompt.
 * Both go through keepTitle(), which stores the result unless the title has changed since the task
 * began. The session's titleAsked keeps later prompts from starting another task.
 */
#include "engine/acp/updates/session_info.h"

#include "engine/acp/updates/client_updates.h"
#include "engine/acp/updates/update_texts.h"
#include "engine/agent/turn/prompt_checks.h"
#include "engine/auth/credentials.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/title.h"

namespace tarv::acp {
namespace {

// Compared with `>`: a session with 6 turns may still be named, one with 7 may not.
constexpr std::uint64_t youngTurns = 6;
// The longest that the end of a prompt waits for a title still being made.
constexpr std::chrono::milliseconds grace{2000};

// Nothing when the user has given the session another title meanwhile.
void keepTitle(AcpSession& session, std::chrono::milliseconds longest, const CancelToken& cancel) {
  // Taken out of the session first, so the task is given up after this call whether or not it had
  // a title.
  const auto pending = std::exchange(session.pendingTitle, nullptr);
  const auto title = pending ? pending->task.take(longest, cancel) : std::nullopt;
  // A session without a title counts as unchanged. If it had "Login bug" when the task began and
  // has "My notes" now, the two differ and the new title is dropped.
  if (!title || session.store->info().title.value_or(pending->replaces) != pending->replaces) return;
  if (const auto kept = session.store->setTitle(*title); !kept)
    log::trace("titles", "event=title_not_kept session={} error={}", session.id(), errorName(kept.error()));
}

// Whether somebody chose the title of a session that goes on: it is not what the first prompt began with.
bool isChosenTitle(const AcpSession& session, const sessions::SessionInfo& info) {
  // Without turns, title or history there is nothing to compare, and the title may be replaced.
  if (info.turns == 0 || !info.title || session.stored.history.empty()) return false;
  const UserInput* first = inputOf(session.stored.history.front());
  const auto byPrompt = first ? sessions::displayTitle(*first) : std::nullopt;
  // If the history doesn't begin with a user's input, or that gives no title, the present one must
  // have come from elsewhere.
  return !byPrompt || byPrompt->title != *info.title;
}

}  // namespace

std::string titleModel(const AcpSession& session) {
  const ModelRef& used = session.settings.model;
  std::string model(session.provider->titleModel());
  if (used.provider.kind == ProviderKind::gateway)
    model = titles::pickModel(used.model, model, session.catalog.models());
  // Falls back to the session's own model, so the result is empty only if that has no name either.
  return model.empty() ? used.model : model;
}

titles::Request titleRequest(const PromptContext& context, std::string model, std::string source) {
  const std::optional<Credential>& credential = context.session.settings.credential.credential;
  titles::Request request{.provider = context.session.provider,
                          .model = std::move(model),
                          .source = std::move(source),
                          .credential = credential,
                          .cancel = context.cancel};
  // Without a credential there is nothing to renew, and renewCredential stays unset.
  if (!credential) return request;
  // From a copy: the session goes on meanwhile.
  request.renewCredential = [used = *credential, cancel = context.cancel] {
    auto renewed = auth::renewCredential(
        used, {.mode = RefreshMode::replaceRejected, .rejected = used.secret, .cancel = cancel});
    return renewed ? std::move(*renewed) : std::nullopt;
  };
  return request;
}

void startTitle(PromptContext& context, std::string_view prompt, ModelCallObserver* observer) {
  AcpSession& session = context.session;
  const sessions::SessionInfo info = session.store->info();
  const auto source = titles::sourceText(prompt);
  // A greeting returns before titleAsked is set, so the next prompt can still give the session its
  // name.
  const bool greeting = env::flagDefaultOn("TARV_TRIVIAL_FAST_PATH") && turn::isBareGreeting(prompt);
  if (session.titleAsked || isChosenTitle(session, info) || info.turns > youngTurns || greeting || !source ||
      !session.provider || env::get("TARV_LOCAL_TITLES"))
    return;
  std::string model = titleModel(session);
  if (model.empty()) return;
  const auto byPrompt = sessions::displayTitle({.text = std::string(prompt)});
  titles::Request request = titleRequest(context, std::move(model), std::string(*source));
  request.observer = observer;
  session.titleAsked = true;
  // Remembers the title to be replaced: the present one, or else the one that this prompt itself
  // would give. keepTitle() compares with it later.
  session.pendingTitle.reset(new PendingTitle{info.title.value_or(byPrompt ? byPrompt->title : ""),
                                              titles::Task(std::move(request))});
}

void takeReadyTitle(AcpServer& server) {
  AcpSession& session = *server.session;
  // The check for done() must come first: keepTitle() with no time to wait would take out a task
  // that is still running and lose its title.
  if (!session.pendingTitle || !session.pendingTitle->task.done()) return;
  keepTitle(session, {}, {});
  (void)sendTitle(server);
}

Result<> tellTitleAndUsage(PromptContext& context) {
  // Before sendTitle(), so that the client gets the title that was just kept.
  keepTitle(context.session, grace, context.cancel);
  TRY(sendTitle(context.server));
  return sendUsage(context.server);
}

Result<> sendTitle(AcpServer& server) {
  const sessions::SessionInfo info = server.session->store->info();
  // A session with no time of last use is told as used now.
  return ClientUpdates(server).send(
      updates::sessionInfo(info.title.value_or(std::string(sessions::untitled)),
                           info.updatedMs ? static_cast<std::int64_t>(info.updatedMs) : clock::nowMs()));
}

Result<> sendUsage(AcpServer& server) {
  const AcpSession& session = *server.session;
  // A count of zero is treated like an unknown one.
  if (!session.provider || session.contextTokens.value_or(0) == 0) return {};
  const std::string& model = session.settings.model.model;
  const auto window =
      connections::capabilitiesFor(session.catalog.models(), model, session.provider->capabilities(model))
          .contextWindow;
  if (!window) return {};
  return ClientUpdates(server).send(updates::usage(*session.contextTokens, *window));
}

}  // namespace tarv::acp
