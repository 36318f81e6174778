/*
 * Signs the user in to a model provider, or takes an API key for one, and after a sign-in has new
 * chats use that provider. runLogin settles usage errors and host-managed setups first, then
 * starts run in an interruptible call. run picks the way and either ends in enterKey or goes on
 * through signInTo, useProvider and the closing notices. A failure of the sign-in itself is turned
 * into text and an exit status by reportFailure; errors from the other steps travel up to the
 * caller through TRY.
 */
#include "engine/commands/login.h"

#include <fmt/format.h>

#include "engine/base/system/system_error.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/commands/earlier_sign_outs.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/key_entry.h"
#include "engine/commands/login_options.h"
#include "engine/commands/provider_switch.h"
#include "engine/commands/terminal_sign_in.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/settings/settings_file.h"
#include "native/terminal.h"

namespace tarv {
namespace {

// The shell convention for a command ended by Ctrl-C: 128 plus 2, the number of SIGINT.
constexpr int interrupted = 130;

// Asks a person who named no provider; elsewhere it is the gateway.
Result<LoginOptions> chooseWay(const CommandCall& call, const LoginOptions& options,
                               const CancelToken& cancel) {
  // A named provider, the API key flag or a standard input that is no terminal skips the menu, so
  // a script is not left waiting for an answer. The result holds a provider on every path, and run
  // depends on that when it dereferences the optional. The flag alone gives the gateway with
  // apiKey true.
  if (options.provider || options.apiKey || !native::isTerminal(native::StandardStream::input)) {
    return LoginOptions{options.provider.value_or(ProviderKind::gateway), options.apiKey};
  }
  static constexpr std::pair<std::string_view, LoginOptions> ways[] = {
      {"Quorvel AI Gateway", {ProviderKind::gateway}},
      {"Google AI Ultra plan", {ProviderKind::google}},
      {"ChatGPT subscription (Codex)", {ProviderKind::codex}},
      {"Grok subscription", {ProviderKind::grok}},
      {"AI Gateway API key", {ProviderKind::gateway, true}},
      {"Gemini API key", {ProviderKind::google, true}},
  };
  std::string text = "How do you want to reach a model?\n";
  for (std::size_t i = 0; i < std::size(ways); ++i) text += fmt::format("  {}. {}\n", i + 1, ways[i].first);
  TRY(call.out.write(text));
  while (true) {
    TRY(call.out.write("Number [1]: "));
    const auto line = native::readLine(false, cancel);
    if (!line && line.error() == native::SystemError(ECANCELED)) return fail(Error::Cancelled);
    // Closed input can bring no further answer, so it ends the command instead of prompting again.
    if (!line || !*line) return fail(Error::TerminalInputClosed);
    const std::string_view answer = text::trim(**line);
    // Just pressing Enter takes the 1 that the prompt offers. "3" picks ways[2], the Codex
    // subscription, while "0" and "7" fail the range check below and bring the prompt back. The
    // upper bound comes from the table, so a new entry is covered without a change here.
    const auto number = answer.empty() ? 1 : text::parseNumber<std::size_t>(answer);
    if (number && *number >= 1 && *number <= std::size(ways)) return ways[*number - 1].second;
  }
}

Result<> tellOfEndpoint(const CommandCall& call) {
  if (connections::gatewayEndpoint().baseUrl.empty()) return {};
  return output::writeLine(
      call.out, fmt::format("A gateway endpoint in {} is in use; this sign-in applies once it is removed.",
                            settings::fileLabel()));
}

// The key path ends here: run makes no provider switch after it. A false from enterApiKey becomes
// the failed status with no message added, while an error goes up through TRY.
Result<int> enterKey(const CommandCall& call, ProviderKind provider, const CancelToken& cancel) {
  if (!TRY(login::enterApiKey(call, provider, cancel))) return commands::failed;
  if (provider == ProviderKind::gateway) TRY(tellOfEndpoint(call));
  return commands::succeeded;
}

// New chats go to where the user has just signed in. Answers the notice about it; nothing: the user has been
// told why not.
Result<std::optional<std::string>> useProvider(const CommandCall& call, ProviderKind provider,
                                               CredentialKind kind, const CancelToken& cancel) {
  // With an endpoint in the settings the gateway sign-in does not apply yet, so no switch is made.
  // The empty string means success with nothing to print, and run must keep it apart from an
  // absent notice, which means the switch did not take effect.
  const bool ownEndpoint =
      provider == ProviderKind::gateway && !connections::gatewayEndpoint().baseUrl.empty();
  if (ownEndpoint) return "";
  const auto outcome = TRY(
      commands::switchProvider(call, {.target = {provider, {}, {}}, .signedInWith = kind, .cancel = cancel}));
  return outcome.inEffect ? std::optional(outcome.notice) : std::nullopt;
}

// What went wrong with a Google sign-in, as far as it has words of its own.
std::string_view googleFailureText(Error error) {
  switch (error) {
    case Error::GoogleScopeMissing:
      return "Google did not grant permission to run Gemini models on your Google AI Ultra plan.\nRun tarv "
             "login "
             "google to try again.\n";
    case Error::LoginTimedOut:
      return "tarv login google: sign-in timed out; run tarv login google to try again\n";
    case Error::GoogleClientNotConfigured:
      return "tarv login google: this build has no Google client secret, so it cannot sign in with Google. "
             "Use "
             "tarv login google --api-key.\n";
    case Error::GoogleAccessDenied:
      return "Sign-in was canceled.\n";
    default:
      return {};
  }
}

// Cancelling ends quietly with its own status. Errors of the terminal or the output are handed on
// as errors, not written up here. For the rest, Google's own wording is tried first, and an empty
// text falls back to failureText.
Result<int> reportFailure(const CommandCall& call, ProviderKind provider, Error error) {
  switch (error) {
    case Error::Cancelled:
      return interrupted;
    case Error::TerminalHungUp:
    case Error::OutputReaderGone:
    case Error::OutputWriteFailed:
    case Error::TerminalInputClosed:
      return fail(error);
    default:
      break;
  }
  const std::string_view text = provider == ProviderKind::google ? googleFailureText(error) : "";
  if (text.empty()) {
    TRY(commands::tellFailure(call, login::failureText(provider, error)));
  } else {
    TRY(call.err.write(text));
  }
  return commands::failed;
}

struct SignedIn {
  CredentialKind kind;
  std::string text;  // whole lines
};

// TRY leaves with the error, so a SignedIn exists only after its flow has succeeded. The kind has
// to match the flow that ran, because run passes it both to the provider switch and to
// rememberCredential.
Result<SignedIn> signInTo(const CommandCall& call, ProviderKind provider, const CancelToken& cancel) {
  switch (provider) {
    case ProviderKind::codex:
      TRY(login::signInToSubscription(call, Subscription::codex, cancel));
      return SignedIn{CredentialKind::chatgptSubscription, "Signed in with Codex.\n"};
    case ProviderKind::grok:
      TRY(login::signInToSubscription(call, Subscription::grok, cancel));
      return SignedIn{CredentialKind::grokSubscription, "Signed in with Grok.\n"};
    case ProviderKind::google: {
      const std::string email = TRY(login::signInToGoogle(call, cancel));
      return SignedIn{
          CredentialKind::googleSubscription,
          fmt::format("Google AI Ultra plan connected ({}).\nRequests follow the Gemini API Unpaid "
                      "Services Terms: https://ai.google.dev/gemini-api/terms#unpaid-services\n",
                      text::sanitized(email))};
    }
    default:
      TRY(login::signInToGateway(call, cancel));
      return SignedIn{
          CredentialKind::tarvLogin,
          "Signed in to Quorvel.\nAI Gateway access may still require billing or API setup for the "
          "selected account.\n"};
  }
}

Result<int> run(const CommandCall& call, const LoginOptions& asked, const CancelToken& cancel) {
  const LoginOptions options = TRY(chooseWay(call, asked, cancel));
  const ProviderKind provider = *options.provider;
  if (options.apiKey) return enterKey(call, provider, cancel);
  // Sign-outs still waiting for revocation are dealt with before a new sign-in starts; an error
  // here ends the command with no sign-in attempted.
  TRY(login::revokeEarlierSignOuts(call, provider, cancel));
  // Not wrapped in TRY, because reportFailure needs the error to choose the words and the status.
  const auto signedIn = signInTo(call, provider, cancel);
  if (!signedIn) return reportFailure(call, provider, signedIn.error());
  // Written before the switch, so the user learns that the sign-in worked even if the next step
  // fails.
  TRY(call.out.write(signedIn->text));
  const auto notice = TRY(useProvider(call, provider, signedIn->kind, cancel));
  if (!notice) {
    // The sign-in is kept: nobody needs to do it again.
    if (!TRY(commands::rememberCredential(call, signedIn->kind))) return commands::failed;
    TRY(output::writeLine(call.err, fmt::format("You are signed in. Once that works, run tarv provider {}.",
                                                base::providerName({provider, {}, {}}))));
    // The status is failed although the credential is kept, since new chats did not move to the
    // provider.
    return commands::failed;
  }
  if (!notice->empty()) TRY(output::writeLine(call.out, *notice));
  if (provider == ProviderKind::gateway) TRY(tellOfEndpoint(call));
  return commands::succeeded;
}

}  // namespace

Result<int> runLogin(const CommandCall& call) {
  const auto options = login::parseLogin(call);
  if (!options && options.error() == Error::ApiKeyNeedsQuorvelOrGoogle) {
    TRY(commands::tellFailure(call, "--api-key works only with quorvel or google"));
    return commands::usageError;
  }
  if (!options) return commands::reportUsageError(call, options.error());
  // Arguments are checked before this, so a mistyped command is a usage error under a managing
  // host too.
  if (connections::hostManaged()) {
    TRY(output::writeLine(call.out, "Authentication is managed by the host."));
    return commands::succeeded;
  }
  return commands::runInterruptibly([&](const CancelToken& cancel) { return run(call, *options, cancel); });
}

}  // namespace tarv
