/*
 * Passes a turn's notices on as neutral system lines and keeps in the shared result what the run
 * must report at its end: the model that served it, and a refused credential.
 */
#include "engine/commands/ask_view.h"

#include "engine/agent/run_support.h"
#include "engine/providers/failure.h"

namespace tarv {

void AskView::notice(std::string_view text, NoticeLevel, bool once) {
  if (once && !notices_.markNoticeSeen(text)) return;
  output_.notice("system", "neutral", std::string(text));
}

void AskView::event(const AgentEvent& event) {
  if (const auto* served = std::get_if<event::ServedModel>(&event)) result_.servedModel = served->model;
  if (std::holds_alternative<event::RecoveryCleared>(event)) output_.clearRecovery();
}

std::string AskView::providerError(int status, std::string_view said,
                                   std::optional<CredentialKind> credential) {
  // Only an unauthorized refusal with a known credential marks the result; other refusals still
  // return their text, but leave authFailure as it was.
  const bool wrongKey = providers::failureKind(status, said) == ProviderErrorKind::unauthorized;
  if (wrongKey && credential) result_.authFailure = AskAuthFailure{*credential, status};
  const auto& connection = base_.settings.connection;
  return run::refusalText(status, said, credential, connection ? &*connection : nullptr);
}

}  // namespace tarv
