/*
 * Loads the settings that a session opens with, renews its credential, and puts a changed choice
 * of model, effort or speed into effect. All three work on `LoadedSettings`: settingsFor makes it,
 * checkSignIn replaces the credential in it, and changeBinding copies the new choice into it once
 * the store has taken it. Failures that the connections code can put into words reach the client
 * as an invalid request, others as the bare error.
 */
#include "engine/acp/options/session_settings.h"

#include "engine/auth/credential_check.h"
#include "engine/base/system/clock.h"
#include "engine/config/connections/provider_errors.h"

namespace tarv::acp {

std::expected<LoadedSettings, RpcError> settingsFor(AcpServer& server, const std::string& workspace,
                                                    const std::optional<SessionBinding>& stored) {
  RunRequest request = server.options;
  request.workspace = workspace;
  request.offline = true;  // the client waits; checkSignIn renews what has expired
  if (stored) request.goOnWith(*stored);
  std::string problem;
  request.problem = &problem;
  auto loaded = run::loadCommandSettings(request);
  if (loaded) return std::move(*loaded);
  // The words are looked for in order: what the loader left in `problem`, the text for a config
  // error, then the one for a run failure.
  if (!problem.empty()) return refuse(rpc::invalidRequest, std::move(problem));
  auto words = connections::describeConfigError(loaded.error());
  if (!words) words = connections::runFailureText(loaded.error());
  if (!words) return std::unexpected(RpcError(loaded.error()));
  return refuse(rpc::invalidRequest, std::move(*words));
}

std::expected<void, RpcError> checkSignIn(AcpSession& session) {
  LoadedSettings& settings = session.settings;
  const ProviderKind provider = settings.model.provider.kind;
  std::optional<Credential>& used = settings.credential.credential;
  if (used && auth::isUsable(*used, provider, clock::nowMs())) return {};

  const CredentialRequest wanted{.provider = settings.model.provider,
                                 .connection = settings.connection ? &*settings.connection : nullptr,
                                 .selected = settings.credentialSource};
  // A failure to resolve goes straight to the caller through TRY; only a failed check is put into
  // words below.
  auto found = auth::checkCredential(provider, TRY(auth::resolveCredential(wanted)));
  if (!found) {
    auto words = connections::runFailureText(found.error());
    if (!words) return std::unexpected(RpcError(found.error()));
    return refuse(rpc::invalidRequest, std::move(*words));
  }
  // The check can succeed and still bring no credential; that is when the user is told how to sign
  // in.
  if (!*found) return refuse(rpc::invalidRequest, std::string(signInAdvice(provider)));
  used = std::move(*found);
  return {};
}

std::string_view signInAdvice(ProviderKind provider) {
  switch (provider) {
    case ProviderKind::gateway:
      return "tarv needs access to Quorvel AI Gateway. Run tarv login to sign in, tarv login quorvel "
             "--api-key "
             "to use an API key, or set AI_GATEWAY_API_KEY.";
    case ProviderKind::codex:
      return "tarv needs a Codex subscription login for this model. Run tarv login codex.";
    case ProviderKind::grok:
      return "tarv needs a Grok subscription login for this model. Run tarv login grok.";
    case ProviderKind::google:
      return "tarv needs a Google login or Gemini API key for this model. Run tarv login google, tarv login "
             "google --api-key, or set GEMINI_API_KEY.";
    case ProviderKind::custom:
      break;
  }
  // Custom providers end up here, with a text that names no command.
  return "Configured provider authentication is unavailable";
}

Result<> changeBinding(AcpSession& session, const SessionBinding& next) {
  TRY(session.store->setBinding(next));
  // Only the model, the effort and the two speeds are copied. The credential stays as it was, and
  // checkSignIn tests it against the provider's kind.
  LoadedSettings& settings = session.settings;
  settings.model = next.model;
  settings.effort = next.effort;
  settings.fastMode = next.fast;
  settings.ultrafastMode = next.ultrafast;
  return {};
}

}  // namespace tarv::acp
