// Takes sign-ins off this machine. The tokens are kept for their provider to revoke before the file goes, so
// that none is forgotten; the network is asked after the lock is let go.
#pragma once

#include <functional>
#include <string>

#include "engine/auth/oauth/revocation.h"
#include "engine/auth/store/subscription_login.h"

namespace tarv {

struct SignOutResult {
  bool removed = false;  // there was a sign-in
  revocation::SignOut revocation = revocation::SignOut::revoked;
  std::string nowActive;  // Google: the e-mail address of the account that is in use now
};

// `announce` is called before the network is. Errors mean that the sign-in may still be there.
namespace signOut {

Result<SignOutResult> gateway(const std::function<void()>& announce, const CancelToken& cancel);
Result<SignOutResult> subscription(Subscription which, const std::function<void()>& announce,
                                   const CancelToken& cancel);
// The account in use. Only with `revoke` does Google learn of it: other programs may share the consent.
Result<SignOutResult> google(bool revoke, const CancelToken& cancel);

}  // namespace signOut

}  // namespace tarv
