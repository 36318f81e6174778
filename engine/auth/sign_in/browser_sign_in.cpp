/*
 * Ties one browser sign-in to its own loopback port, PKCE verifier and state, then waits for
 * whichever answer comes first: the browser's return or one pasted by hand. The listener polls
 * take() while put() may run on another thread, so a mutex guards the hand-over.
 */
#include "engine/auth/sign_in/browser_sign_in.h"

#include <fmt/format.h>

#include "engine/auth/oauth/token.h"

namespace tarv {

void PastedAnswer::put(Callback answer) {
  const std::lock_guard lock(mutex_);
  answer_ = std::move(answer);
}

std::optional<Callback> PastedAnswer::take() {
  const std::lock_guard lock(mutex_);
  // Leaves nothing behind, so one pasted answer can't be used twice.
  return std::exchange(answer_, std::nullopt);
}

// Relies on the order in which the members are declared: the port is read from the member, since
// the argument has been moved from, and the challenge needs the finished verifier.
BrowserSignIn::BrowserSignIn(CallbackListener socket, std::string_view host, std::string_view path)
    : listener(std::move(socket)),
      redirectUri(fmt::format("http://{}:{}{}", host, listener.port(), path)),
      verifier(oauth::makeVerifier()),
      state(oauth::makeVerifier()),
      challenge(oauth::makeChallenge(verifier)) {}

std::string BrowserSignIn::authorizationUrl(std::string_view endpoint, const oauth::Form& query) const {
  return fmt::format("{}{}{}", endpoint, endpoint.contains('?') ? '&' : '?', query.text());
}

Result<Callback> BrowserSignIn::awaitReturn(std::string_view path, std::string_view origin,
                                            const CallControl& control) {
  return listener.wait({.path = path, .allowedOrigin = origin, .state = state}, control,
                       [this] { return pasted.take(); });
}

Result<> signIn::checkStore(const auth::StoreNames& names) {
  const auto home = auth::openHome(HomeDir::Access::repair);
  if (!home) return fail(auth::storageError(names.file, home.error()));
  // With no home there are no entries to check, which counts as success.
  if (!*home) return {};
  TRY(auth::checkReplaceable(home->folder, names.file));
  return auth::checkReplaceable(home->folder, names.lock);
}

}  // namespace tarv
