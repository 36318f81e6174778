// Has providers revoke tokens that the user has given up, so that a copy left elsewhere stops working.
#pragma once

#include "engine/auth/oauth/request.h"
#include "engine/auth/store/kept_sign_outs.h"

namespace tarv::revocation {

using keptSignOuts::Queue;

// Sends one entry to the provider of its queue.
Result<> revoke(Queue queue, const KeptSignOut& entry, const CancelToken& cancel);

// Whether trying again can't help: such an entry is forgotten.
bool isHopeless(Error error);

// For a sign-out: keeps the entry, and answers whether it could.
bool keepFirst(Queue queue, const KeptSignOut& entry);

enum class SignOut : std::uint8_t {
  revoked,
  tryLater,     // kept for the next sign-in or sign-out
  unconfirmed,  // nobody will try again
};
// Sends an entry that was kept first, if it could be, and forgets it unless it is to be tried again.
SignOut finish(Queue queue, const KeptSignOut& entry, bool kept, const CancelToken& cancel);

struct Earlier {
  std::uint32_t dropped = 0;  // pushed out unrevoked: the user is to be told, then keptSignOuts::noteTold
};
// Sends what earlier sign-outs have left. `announce` is called once if there is anything to send.
Earlier sendEarlier(Queue queue, const std::function<void()>& announce, const CancelToken& cancel);

}  // namespace tarv::revocation
