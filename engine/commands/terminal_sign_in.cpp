/*
 * Takes a person through the gateway, subscription and Google sign-ins, and words their failures.
 * Each sign-in begins a session, prints its address, tries to open the browser and then waits
 * until it is finished or cancelled. The address is printed before the browser is tried, so a
 * browser that fails to open doesn't stop the sign-in. Where a pasted code or address can also
 * complete it, a PasteReader runs beside the wait.
 */
#include "engine/commands/terminal_sign_in.h"

#include <fmt/format.h>

#include "engine/auth/credential_check.h"
#include "engine/auth/sign_in/device_sign_in.h"
#include "engine/auth/sign_in/google_sign_in.h"
#include "engine/auth/sign_in/open_browser.h"
#include "engine/auth/sign_in/subscription_sign_in.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"

#include "engine/commands/paste_reader.h"
#include "engine/commands/team_prompt.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/connections/provider_names.h"

namespace tarv::login {

Result<> signInToGateway(const CommandCall& call, const CancelToken& cancel) {
  DeviceSignIn signIn = TRY(DeviceSignIn::begin(cancel));
  TRY(call.out.write(fmt::format("Open {}\nCode: {}\nWaiting for authentication...\n",
                                 text::sanitized(signIn.url()), text::sanitized(signIn.userCode()))));
  signIn::openBrowser(signIn.url());
  TRY(signIn.awaitApproval(cancel));
  // The lambda catches the early returns of TRY, so that a failure to load teams, to choose one or
  // to save comes back here as a value. Returning straight from the outer function would skip the
  // discard below.
  const auto finish = [&]() -> Result<> {
    const auto teams = TRY(signIn.loadTeams(cancel));
    const GatewayTeam* team = teams::findKept(teams);
    // The person is asked only when findKept yields no team from the loaded list.
    if (!team) team = TRY(promptForTeam(call, teams, cancel));
    return signIn.save(team, cancel);
  };
  const auto done = finish();
  if (!done) signIn.discard();
  return done;
}

Result<> signInToSubscription(const CommandCall& call, Subscription which, const CancelToken& cancel) {
  SubscriptionSignIn signIn = TRY(SubscriptionSignIn::begin(which));
  const bool grok = which == Subscription::grok;
  TRY(call.out.write(
      fmt::format("Open this URL to sign in with {}:\n{}\n\nWaiting for browser authorization...\n",
                  grok ? "Grok" : "Codex", signIn.url())));
  signIn::openBrowser(signIn.url());
  // Codex has no paste step, so it waits for the browser alone.
  if (!grok) return signIn.finish(cancel);
  TRY(output::writeLine(call.out,
                        "Paste the code shown by xAI and press enter if the browser doesn't return."));
  // Declared after signIn because its callback holds a reference to it: locals are destroyed in
  // reverse order, so the reader goes first. It must also stay a named local, to live until finish
  // has returned.
  const PasteReader reader(
      call.err, [&signIn](std::string_view line) { return signIn.pasteCode(line).has_value(); },
      "tarv login: that is no code; paste the code shown by xAI");
  return signIn.finish(cancel);
}

Result<std::string> signInToGoogle(const CommandCall& call, const CancelToken& cancel) {
  GoogleSignIn signIn = TRY(GoogleSignIn::begin());
  TRY(call.out.write(
      fmt::format("Open this URL to sign in with Google:\n{}\n\nWaiting for browser authorization...\n"
                  "Paste the full callback URL and press enter if the browser cannot reach 127.0.0.1.\n",
                  signIn.url())));
  signIn::openBrowser(signIn.url());
  // The same lifetime rule holds as for the subscription reader: signIn must outlive it, and it
  // must last through finish.
  const PasteReader reader(
      call.err, [&signIn](std::string_view line) { return signIn.pasteUrl(line).has_value(); },
      "tarv login: paste the full callback URL from your browser (http://127.0.0.1:.../oauth2callback?...)");
  return signIn.finish(cancel);
}

std::string failureText(ProviderKind provider, Error error) {
  log::trace("auth", "sign-in failed provider={} err={}", base::providerName({provider, {}, {}}),
             errorName(error));
  // Every provider but Google is worded as a tarv login.
  const CredentialKind kind =
      provider == ProviderKind::google ? CredentialKind::googleSubscription : CredentialKind::tarvLogin;
  const Error told = auth::failureForUser(kind, error);
  // These two are told apart after the mapping by failureForUser, and name the account they
  // concern.
  if (told == Error::CredentialStorageUnavailable || told == Error::CredentialRefreshPersistenceUncertain) {
    return fmt::format("{}: {}", connections::accountLabel(provider),
                       connections::runFailureText(told).value_or(""));
  }
  // Goes by the error as it came in, not by the mapped one, so the cases here must name the errors
  // of the sign-in itself.
  switch (error) {
    case Error::TeamRequestFailed:
      return "Quorvel teams could not be loaded; the current credential is unchanged";
    case Error::ChatGptAuthorizationFailed:
    case Error::GrokAuthorizationFailed:
    case Error::GoogleAuthorizationFailed:
    case Error::AccessDenied:
      return "authorization denied";
    case Error::ExpiredToken:
    case Error::LoginTimedOut:
      return "authorization expired; run tarv login again";
    case Error::ChatGptOAuthCallbackPortUnavailable:
      return "failed to sign in: the ports 1455 and 1457 are both in use by other programs";
    default:
      return "failed to sign in";
  }
}

}  // namespace tarv::login
