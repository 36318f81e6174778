/*
 * Switches the saved login to another team. chooseTeam renews the login, lists the teams, asks,
 * tries the choice against the gateway and only then saves it; run then puts that login to use. A
 * failure before the save leaves the stored team as it was, while a later one doesn't undo the
 * save.
 */
#include "engine/commands/teams.h"

#include "engine/auth/oauth/renewal.h"
#include "engine/auth/sign_in/teams.h"
#include "engine/auth/store/saved_login.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/provider_switch.h"
#include "engine/commands/team_prompt.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/providers/open_backend.h"

namespace tarv {
namespace {

// Asks the gateway as the team would; a server that doesn't answer is no refusal.
Result<> tryTeam(Credential credential, const GatewayTeam& team, const CancelToken& cancel) {
  // `credential` is a copy, so the caller's keeps its team.
  credential.teamId = team.id;
  credential.teamSlug = team.slug;
  const auto backend = TRY(providers::openBackend({}));
  const auto models =
      backend->listModels({.credential = std::move(credential), .control = {.cancel = cancel}});
  // Cancellation must be tested first: a cancelled listing has no models either, and could
  // otherwise pass as a server that didn't answer.
  TRY(checkCancelled(cancel));
  const bool refused = !models && models.error().reason == CatalogFailureReason::authentication;
  return refused ? fail(Error::TeamValidationFailed) : Result<>();
}

Result<> saveTeam(const SavedLogin& before, const GatewayTeam& team, const CancelToken& cancel) {
  // The store stays locked from the load to the save. The prompt may have been open for long, so
  // the login is read again: if its issuer or team is no longer what chooseTeam saw, the switch is
  // dropped. The other fields keep their freshly loaded values.
  const auto store = TRY(auth::LockedStore::make(savedLogin::names, cancel));
  auto login = TRY(savedLogin::load(store.home()));
  if (!login || login->issuer != before.issuer || login->teamId != before.teamId)
    return fail(Error::SessionChanged);
  login->teamId = team.id;
  login->teamSlug = team.slug;
  return savedLogin::save(store, *login);
}

Result<> chooseTeam(const CommandCall& call, const CancelToken& cancel) {
  const auto credential = TRY(renewal::tarvLogin({.cancel = cancel}));
  const auto login = TRY(savedLogin::peek());
  if (!credential || !login) return fail(Error::NoSession);
  const auto listed = teams::list(login->issuer, credential->secret, {.cancel = cancel});
  TRY(checkCancelled(cancel));
  if (!listed) return fail(Error::TeamRequestFailed);
  // `team` points into `listed`, which lives until saveTeam is done.
  const GatewayTeam* team = TRY(promptForTeam(call, *listed, cancel, teams::findKept(*listed)));
  if (!team) return fail(Error::InvalidTeamSelection);
  // This also catches a limited team that promptForTeam picked without asking.
  if (team->limited) return fail(Error::TeamNeedsSignIn);
  TRY(tryTeam(*credential, *team, cancel));
  return saveTeam(*login, *team, cancel);
}

std::string_view failureText(Error error) {
  switch (error) {
    case Error::NoSession:
      return "run tarv login first";
    case Error::SessionChanged:
      return "authentication changed; try again";
    case Error::InvalidTeamSelection:
      return "no team selected";
    case Error::TeamNeedsSignIn:
      return "the selected team needs its own sign-in, such as SAML single sign-on; choose it with tarv "
             "login";
    case Error::TeamValidationFailed:
      return "selected team could not access AI Gateway";
    case Error::TeamRequestFailed:
      return "failed to list Quorvel teams";
    case Error::AccessDenied:
      return "authorization denied";
    default:
      return "failed to switch team";
  }
}

Result<int> run(const CommandCall& call, const CancelToken& cancel) {
  // 130 is the shell's number for a command ended by an interrupt, 128 plus signal 2.
  constexpr int interrupted = 130;
  const auto chosen = chooseTeam(call, cancel);
  if (!chosen) {
    if (chosen.error() == Error::Cancelled) return interrupted;
    // With the terminal or the reader gone, a message may reach nobody, so the error is passed up
    // instead of being told.
    if (chosen.error() == Error::TerminalHungUp || chosen.error() == Error::OutputReaderGone)
      return fail(chosen.error());
    TRY(commands::tellFailure(call, failureText(chosen.error())));
    return commands::failed;
  }
  // With a base URL set for the gateway, only the credential is remembered. Otherwise
  // switchProvider does the work, and its notice is printed whether or not the switch is in
  // effect.
  if (!connections::gatewayEndpoint().baseUrl.empty())
    return TRY(commands::rememberCredential(call, CredentialKind::tarvLogin)) ? commands::succeeded
                                                                              : commands::failed;
  const auto outcome =
      TRY(commands::switchProvider(call, {.signedInWith = CredentialKind::tarvLogin, .cancel = cancel}));
  if (!outcome.notice.empty()) TRY(output::writeLine(call.out, outcome.notice));
  return outcome.inEffect ? commands::succeeded : commands::failed;
}

}  // namespace

Result<int> runTeams(const CommandCall& call) {
  if (!call.args.empty()) {
    TRY(output::writeLine(call.err, "usage: tarv teams"));
    return commands::usageError;
  }
  // Arguments are checked first, so a wrong call is a usage error even under a host. A login
  // managed by the host isn't touched, and the command still succeeds.
  if (connections::hostManaged()) {
    TRY(output::writeLine(call.out, "Authentication is managed by the host."));
    return commands::succeeded;
  }
  return commands::runInterruptibly([&](const CancelToken& cancel) { return run(call, cancel); });
}

}  // namespace tarv
