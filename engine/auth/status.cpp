/*
 * Turns the outcome of a credential lookup into one sentence for the user, or into a status that
 * holds no secret. summarizeStatus resolves the request without a refresh and passes the result to
 * describeMissingCredential. Only when that has nothing to say does it go on to the kind, expiry
 * and team of the credential found. describeMissingCredential goes from the most specific reason
 * to the least and ends in missingText, which words the general case for the source that
 * sourceInQuestion picks.
 */
#include "engine/auth/status.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/auth/credential_check.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/settings/settings_file.h"

namespace tarv::auth {
namespace {

using Source = CredentialResolution::Source;

// The source that the sentence is about: the user's choice where the provider knows it, else the provider's
// own.
std::optional<CredentialKind> sourceInQuestion(const CredentialRequest& request) {
  const auto& selected = request.selected;
  switch (request.provider.kind) {
    case ProviderKind::gateway:
      // Relies on the declared order of CredentialKind: a selected kind that stands after
      // storedKey counts as no choice here, and missingText then gives the general gateway advice.
      // Putting a new kind into the enum can change this answer.
      return selected && *selected <= CredentialKind::storedKey ? selected : std::nullopt;
    case ProviderKind::codex:
      return CredentialKind::chatgptSubscription;
    case ProviderKind::grok:
      return CredentialKind::grokSubscription;
    case ProviderKind::google:
      // Without a choice, or with a choice of some other kind, the sentence is about the Gemini
      // key.
      return selected == CredentialKind::googleSubscription ? selected : CredentialKind::geminiApiKey;
    case ProviderKind::custom:
      return CredentialKind::configured;
  }
  return {};
}

// Takes a null connection, for which it names both places where the connection could be defined. A
// bearer connection with authEnv ACME_KEY and no mod gives "Set ACME_KEY, or check the
// connection's auth in" and the label of the settings file.
std::string configuredText(const ConfiguredProvider* connection) {
  const std::string setKey = connection && connection->auth == ConnectionAuth::bearer
                                 ? fmt::format("Set {}, or check", connection->authEnv)
                                 : "Check";
  // The null test has to come first, because the next condition dereferences the connection.
  const std::string place = !connection           ? fmt::format("{} or its mod", settings::fileLabel())
                            : connection->modName ? fmt::format("mod {}", *connection->modName)
                                                  : settings::fileLabel();
  return fmt::format(
      "The configured provider credential is unavailable. {} the connection's auth in {}; no other provider "
      "was selected.",
      setKey, place);
}

std::string missingText(const CredentialRequest& request, const CredentialResolution& resolution) {
  const auto source = sourceInQuestion(request);
  if (!source) {
    return "tarv needs access to Quorvel AI Gateway. Run tarv login to sign in, tarv login quorvel --api-key "
           "to "
           "use an API key, or set AI_GATEWAY_API_KEY.";
  }
  switch (*source) {
    case CredentialKind::quorvelOidcToken:
    case CredentialKind::aiGatewayApiKey: {
      const std::string_view variable =
          *source == CredentialKind::aiGatewayApiKey ? "AI_GATEWAY_API_KEY" : "QUORVEL_OIDC_TOKEN";
      return fmt::format(
          "{0} is selected but unavailable. Set {0} before starting tarv; no other credential was selected.",
          variable);
    }
    case CredentialKind::tarvLogin:
      // The two texts keep a login that exists but can't be loaded apart from one that isn't
      // there: the first asks for a repair, the second for a new login.
      return resolution.savedLogin == Source::unreadable
                 ? "The saved tarv login could not be loaded. Run tarv login to repair this source; no other "
                   "credential was selected."
                 : "tarv login is selected but unavailable. Run tarv login to reconnect; no other credential "
                   "was selected.";
    case CredentialKind::storedKey:
      return "A stored API key is selected but unavailable. Run tarv login to choose an available "
             "credential; no other credential was selected.";
    case CredentialKind::chatgptSubscription:
      return "tarv needs a Codex subscription login for this model. Run tarv login codex.";
    case CredentialKind::grokSubscription:
      return "tarv needs a Grok subscription login for this model. Run tarv login grok.";
    case CredentialKind::geminiApiKey:
      return "Gemini API key is unavailable. Set GEMINI_API_KEY; no other credential was selected.";
    case CredentialKind::googleSubscription:
      return "Google AI Ultra plan is not signed in; no other credential was selected.";
    // Neither kind has a sentence of its own; both leave the switch for the text about the
    // connection, which may be null.
    case CredentialKind::hostManaged:
    case CredentialKind::configured:
      break;
  }
  return configuredText(request.connection);
}

std::string adviceForConnection(const ConfiguredProvider& connection) {
  switch (connection.auth) {
    case ConnectionAuth::bearer:
      return fmt::format("Check the key in {}.", connection.authEnv);
    case ConnectionAuth::command:
      return "Check what the connection's sign-in command prints.";
    case ConnectionAuth::none:
      // A refusal here means that the provider wants a key although the connection is set to send
      // none, so the advice is to configure one.
      return fmt::format("tarv sends it no key: set the connection's auth in {}.", settings::fileLabel());
  }
  return {};
}

// A team's name as status lines may show it.
bool isLabel(const std::optional<std::string>& text) {
  // An absent name and one that isName turns down look the same to the caller, which then tries
  // the next candidate.
  return text && text::isName(*text, 128);
}

bool isPresent(CredentialKind kind) {
  return probeSource(kind) == Presence::present;
}

}  // namespace

// Only configured leaves the switch; its advice depends on how the connection signs in and is
// empty when there is no connection.
std::string adviceAfterRefusal(CredentialKind kind, const ConfiguredProvider* connection) {
  switch (kind) {
    case CredentialKind::quorvelOidcToken:
      return "Check QUORVEL_OIDC_TOKEN.";
    case CredentialKind::aiGatewayApiKey:
      return "Check AI_GATEWAY_API_KEY.";
    case CredentialKind::tarvLogin:
      return "Run tarv login to sign in again.";
    case CredentialKind::storedKey:
      return "Run tarv login quorvel --api-key to store another key.";
    case CredentialKind::chatgptSubscription:
      return "Run tarv login codex to sign in again.";
    case CredentialKind::grokSubscription:
      return "Run tarv login grok to sign in again.";
    case CredentialKind::geminiApiKey:
      return "Check GEMINI_API_KEY.";
    case CredentialKind::googleSubscription:
      return "Run tarv login google to sign in again.";
    case CredentialKind::hostManaged:
      return "The host of this run manages its credential.";
    case CredentialKind::configured:
      break;
  }
  return connection ? adviceForConnection(*connection) : "";
}

// The order of the checks decides which reason the user sees. Nothing is returned only from the
// branch that has a credential, and summarizeStatus relies on that when it dereferences the
// credential afterwards.
std::optional<std::string> describeMissingCredential(const CredentialRequest& request,
                                                     const CredentialResolution& resolution) {
  if (resolution.credential) {
    // Accepts the bytes 0x21 to 0x7E. A key pasted with its line break, such as "abc\n", fails on
    // the last byte, and so does anything outside ASCII, whether char is signed or not.
    const auto canBeSent = [](char c) { return c > ' ' && c <= '~'; };
    if (std::ranges::all_of(resolution.credential->secret.view(), canBeSent)) return {};
    return "The API key holds a blank, a line break or another character that can't be sent. " +
           adviceAfterRefusal(resolution.credential->kind, request.connection);
  }
  // Stands before the failure check, so an unreadable key file is reported even when the
  // resolution also carries a failure. The wording depends on whether the user chose the stored
  // key or it was merely one of the possible sources.
  if (resolution.storedKey == Source::unreadable) {
    return request.selected == CredentialKind::storedKey
               ? "The selected stored API key could not be read from profile file. Run tarv login to "
                 "choose an available credential; no other credential was selected."
               : "tarv could not read the stored API key from profile file. A key may be saved but "
                 "unreadable. Set TARV_TRACE_LOG for the failing step, or set AI_GATEWAY_API_KEY.";
  }
  if (resolution.failure) {
    const CredentialKind kind = resolution.failure->kind;
    Error error = failureForUser(kind, resolution.failure->error);
    // For the Google subscription, None would leave runFailureText without a reason to word, so it
    // is replaced by the error that asks for a sign-in.
    if (kind == CredentialKind::googleSubscription && error == Error::None)
      error = Error::GoogleSignInRequired;
    // An error without a text of its own falls through to the general sentence.
    if (auto text = connections::runFailureText(error)) return text;
  }
  return missingText(request, resolution);
}

CredentialStatus summarizeStatus(const CredentialRequest& request) {
  // Works on a copy, so the caller's request keeps its own allowRefresh.
  CredentialRequest offline = request;
  offline.allowRefresh = false;
  const auto resolved = resolveCredential(offline);
  // A failed lookup becomes an empty resolution: its error is dropped, and the status carries the
  // sentence for a missing credential instead.
  const CredentialResolution resolution = resolved ? *resolved : CredentialResolution();

  CredentialStatus status;
  // These flags come from probing each source, not from the resolution, so one can be true while
  // missing is set, for instance when the selected source is absent but another is there.
  status.codex = isPresent(CredentialKind::chatgptSubscription);
  status.grok = isPresent(CredentialKind::grokSubscription);
  status.google = isPresent(CredentialKind::googleSubscription) || isPresent(CredentialKind::geminiApiKey);
  constexpr CredentialKind gatewayKinds[] = {CredentialKind::quorvelOidcToken,
                                             CredentialKind::aiGatewayApiKey, CredentialKind::tarvLogin,
                                             CredentialKind::storedKey};
  status.gateway = std::ranges::any_of(gatewayKinds, isPresent);
  status.missing = describeMissingCredential(request, resolution);
  // Past this point the resolution holds a credential. On an early return, available and team stay
  // empty and expired stays false.
  if (status.missing) return status;

  const Credential& credential = *resolution.credential;
  status.available = credential.kind;
  // Without a refresh time the credential never counts as expired; a refresh time equal to the
  // present does.
  status.expired = credential.refreshAtMs && *credential.refreshAtMs <= clock::nowMs();
  // The slug is preferred to the id, and when neither passes isLabel no team is shown.
  status.team = isLabel(credential.teamSlug) ? credential.teamSlug
                : isLabel(credential.teamId) ? credential.teamId
                                             : std::nullopt;
  return status;
}

}  // namespace tarv::auth
