/*
 * Removes a saved sign-in from this machine and reports how its revocation at the provider went.
 * runLogout checks the arguments and the host, then runs a Logout, whose run method branches by
 * provider. Each branch removes the local credential first and stops if that fails; then it clears
 * the matching choice in the settings, deals with older sign-outs that still wait for revocation,
 * and prints what happened. A revocation that fails does not undo the local sign-out or change the
 * success status.
 */
#include "engine/commands/logout.h"

#include <fmt/format.h>

#include "engine/auth/sign_in/sign_out.h"
#include "engine/auth/store/stored_key.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/earlier_sign_outs.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/login_options.h"
#include "engine/commands/provider_switch.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/settings/settings_file.h"
#include "engine/config/settings/settings_update.h"
#include "native/terminal.h"

namespace tarv {
namespace {

using revocation::SignOut;

// Holds references to the call, the options and the cancel token, so it must not outlive them;
// runLogout creates one for a single run.
class Logout {
 public:
  Logout(const CommandCall& call, const LogoutOptions& options, const CancelToken& cancel)
      : call_(call), options_(options), cancel_(cancel) {}

  Result<int> run() {
    switch (options_.provider) {
      case ProviderKind::codex:
        return subscription(Subscription::codex, "Codex", "OpenAI");
      case ProviderKind::grok:
        return subscription(Subscription::grok, "Grok", "xAI");
      case ProviderKind::google:
        return google();
      default:
        return gateway();
    }
  }

 private:
  // For failures to remove or clear something locally: tells the user and answers the failed
  // status, so callers can return it directly.
  Result<int> refuse(std::string_view message) {
    TRY(commands::tellFailure(call_, message));
    return commands::failed;
  }

  // A wait of seconds is announced, but only to people.
  std::function<void()> announcement(std::string text) {
    // The callback owns its text but captures this, so it may be called only while the Logout
    // lives. A failed write is ignored, because a lost progress line must not stop the sign-out.
    return [this, text = std::move(text)] {
      if (native::isTerminal(native::StandardStream::errorOutput)) (void)call_.err.write(text);
    };
  }

  Result<> revokeEarlier() { return login::revokeEarlierSignOuts(call_, options_.provider, cancel_); }

  // Runs no longer look for what is gone.
  Result<> forgetChoice(std::initializer_list<CredentialKind> kinds) {
    // Settings that can't be loaded count as having no choice, which makes this a success with
    // nothing written. A choice outside the given kinds is left alone: with tarvLogin given and
    // geminiApiKey chosen, the file stays as it is. Errors come only from opening the home
    // directory or saving the patch.
    const auto settings = commands::loadForSwitch();
    const auto chosen = settings ? settings->settings.credentialSource : std::nullopt;
    if (!chosen || std::ranges::find(kinds, *chosen) == kinds.end()) return {};
    const auto userHome = env::homeDir();
    const auto home = userHome ? HomeDir::open(*userHome, HomeDir::Access::own) : fail(Error::HomeNotSet);
    const auto saved =
        home ? settings::applyPatch(*home, UserPatch{.unset = {"credential_source"}}) : fail(home.error());
    return saved ? Result<>() : fail(saved.error());
  }

  Result<int> gateway() {
    const auto out =
        signOut::gateway(announcement("revoking the tarv login at Quorvel (up to 45 s)...\n"), cancel_);
    if (!out) return refuse("failed to durably remove saved tarv login");
    // Unlike in the other branches, a failure here ends the command. By now the login itself is
    // gone, so the message says both things.
    if (!forgetChoice({CredentialKind::tarvLogin}))
      return refuse("signed out, but failed to clear the saved tarv login selection");
    TRY(output::writeLine(call_.out, out->removed ? "Signed out of tarv." : "No tarv login session found."));
    // Signing out takes away only the login. A stored key or a configured endpoint can still serve
    // requests, so the user is told about each one that remains.
    if (storedKey::probe(storedKey::Key::gateway) == auth::Presence::present) {
      TRY(output::writeLine(call_.out,
                            fmt::format("A stored API key is still in use; delete {}/api-key to remove it.",
                                        home::homeWord())));
    }
    if (!connections::gatewayEndpoint().baseUrl.empty()) {
      TRY(output::writeLine(call_.out, fmt::format("The gateway endpoint in {} is still in use; signing out "
                                                   "leaves it and its key file.",
                                                   settings::fileLabel())));
    }
    // Older sign-outs are tried again only when this one got through to the provider. Otherwise
    // the warning adds that tarv will try again only if the result is tryLater.
    if (out->revocation == SignOut::revoked) {
      TRY(revokeEarlier());
    } else {
      TRY(output::writeLine(
          call_.err,
          fmt::format("Warning: signed out locally, but the remote session could not be revoked.{}",
                      out->revocation == SignOut::tryLater ? " tarv will try again later." : "")));
    }
    return commands::succeeded;
  }

  // The name and provider serve only the messages. An unconfirmed revocation is reported as a
  // failure text, yet the command still succeeds, because the local session has been dealt with.
  Result<int> subscription(Subscription which, std::string_view name, std::string_view provider) {
    const auto out = signOut::subscription(
        which, announcement(fmt::format("revoking the {} login at {} (up to 15 s)...\n", name, provider)),
        cancel_);
    if (!out) return refuse(fmt::format("failed to durably remove saved {} login", name));
    (void)forgetChoice({CredentialKind::chatgptSubscription, CredentialKind::grokSubscription});
    if (out->revocation == SignOut::revoked) {
      TRY(revokeEarlier());
    } else {
      TRY(commands::tellFailure(
          call_, fmt::format("local {} session removed, but remote revocation could not be confirmed{}", name,
                             out->revocation == SignOut::tryLater ? "; tarv will try again later" : "")));
    }
    TRY(output::writeLine(call_.out, out->removed ? fmt::format("Signed out of {}.", name)
                                                  : fmt::format("No {} login session found.", name)));
    return commands::succeeded;
  }

  Result<int> google() {
    // This branch drops two credentials, the account session and the stored Gemini key, and either
    // one may be absent. If removing the key fails, the session has already been removed.
    const auto out = signOut::google(options_.disconnect, cancel_);
    if (!out) return refuse("failed to durably remove saved Google session");
    const auto key = storedKey::remove(storedKey::Key::gemini);
    if (!key) return refuse("failed to durably remove saved Gemini API key");
    (void)forgetChoice({CredentialKind::googleSubscription, CredentialKind::geminiApiKey});
    // With a disconnect, this step is left to tellDisconnection, where it depends on how the
    // revocation went.
    if (!options_.disconnect) TRY(revokeEarlier());
    if (out->removed && !options_.disconnect)
      TRY(output::writeLine(call_.out, "Signed out of Google AI Ultra plan on this device."));
    if (*key) TRY(output::writeLine(call_.out, "Signed out of Google."));
    if (options_.disconnect) {
      // With neither a session nor a key, a plain sign-out says that no key was found, while a
      // disconnect says that no session was found. With a key alone, the line about signing out of
      // Google above is enough in both cases.
      TRY(tellDisconnection(*out, *key));
    } else if (!out->removed && !*key) {
      TRY(output::writeLine(call_.out, "No Google API key found."));
    }
    if (!out->nowActive.empty()) {
      TRY(output::writeLine(call_.out, fmt::format("Requests go on with your other Google Account, {}.",
                                                   text::sanitized(out->nowActive))));
    }
    return commands::succeeded;
  }

  Result<> tellDisconnection(const SignOutResult& out, bool keyRemoved) {
    // Nothing was removed, so there is no revocation of this session to report. The line about a
    // missing session is left out if a key was removed, since google has already printed a line
    // for that.
    if (!out.removed) {
      TRY(revokeEarlier());
      return keyRemoved ? Result<>() : output::writeLine(call_.out, "No Google Account session found.");
    }
    if (out.revocation == SignOut::revoked) {
      TRY(revokeEarlier());
      return output::writeLine(call_.out, "Disconnected your Google Account.");
    }
    // Reached when a session was removed but its revocation is unconfirmed. Older sign-outs are
    // not tried here, and the user gets a way to finish by hand.
    return call_.err.write(fmt::format(
        "tarv logout: local Google session removed, but remote revocation could not be confirmed{}.\nYou can "
        "also remove tarv at https://myaccount.google.com/connections.\n",
        out.revocation == SignOut::tryLater ? "; tarv will try again later" : ""));
  }

  const CommandCall& call_;
  const LogoutOptions& options_;
  const CancelToken& cancel_;
};

}  // namespace

Result<int> runLogout(const CommandCall& call) {
  const auto options = login::parseLogout(call);
  if (!options && options.error() == Error::DisconnectNeedsGoogle) {
    TRY(commands::tellFailure(call, "--disconnect works only with google"));
    return commands::usageError;
  }
  if (!options) return commands::reportUsageError(call, options.error());
  if (connections::hostManaged()) {
    TRY(output::writeLine(call.out, "Authentication is managed by the host."));
    return commands::succeeded;
  }
  // The lambda borrows call and options from this frame and builds a Logout that lives until its
  // run returns.
  return commands::runInterruptibly(
      [&](const CancelToken& cancel) { return Logout(call, *options, cancel).run(); });
}

}  // namespace tarv
