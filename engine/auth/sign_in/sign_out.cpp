/*
 * Removes a saved sign-in in two stages. Under the store's lock it reads the tokens, puts them in
 * the revocation queue and then deletes or rewrites the file; after the lock is released it asks
 * the provider to revoke them. If the file can't be changed, the queued entry is taken back,
 * because that sign-in is still in use.
 */
#include "engine/auth/sign_in/sign_out.h"

#include "engine/auth/store/google_accounts.h"
#include "engine/auth/store/kept_team.h"
#include "engine/base/system/trace.h"

namespace tarv::signOut {
namespace {

using revocation::Queue;
using revocation::SignOut;

// Deletes the store's file. `entry`: its tokens, kept first; nothing when they could not be read.
struct Removal {
  bool removed = false;
  bool kept = false;
};
// A missing file is no error: it gives a Removal with removed false. In that case, as after a
// failed deletion, the entry is forgotten again, so that no later run revokes tokens that this
// call did not take away.
Result<Removal> remove(const auth::LockedStore& store, Queue queue, const KeptSignOut* entry) {
  const bool kept = entry && revocation::keepFirst(queue, *entry);
  const auto removed = auth::deleteCredentialFile(store.home(), store.file());
  if (removed && *removed) return Removal{true, kept};
  if (kept) (void)keptSignOuts::forget(queue, entry->refreshToken);
  if (removed) return Removal{};
  log::trace("auth", "{} not removed err={}", store.file(), errorName(removed.error()));
  return fail(Error::SessionDeleteFailed);
}

// The order of the tests matters: without a removal there is nothing to announce, and without an
// entry there is nothing to send. Only the last path touches the network.
SignOut revoke(Queue queue, const std::optional<KeptSignOut>& entry, const Removal& removal,
               const std::function<void()>& announce, const CancelToken& cancel) {
  if (!removal.removed) return SignOut::revoked;  // nothing to revoke
  if (!entry) return SignOut::unconfirmed;        // a damaged file had tokens in it
  announce();
  return revocation::finish(queue, *entry, removal.kept, cancel);
}

}  // namespace

Result<SignOutResult> gateway(const std::function<void()>& announce, const CancelToken& cancel) {
  // Declared outside the block because revoke needs them after the block's end has released the
  // store.
  std::optional<KeptSignOut> entry;
  Removal removal;
  {
    const auto store = TRY(auth::LockedStore::take(savedLogin::names, cancel));
    if (!store) return SignOutResult{};
    // A login that can't be read leaves the entry empty, yet the file is still deleted below.
    if (auto login = savedLogin::load(store->home()); login && *login) {
      entry = KeptSignOut{.refreshToken = std::move((*login)->refreshToken),
                          .accessToken = std::move((*login)->accessToken),
                          .issuer = std::move((*login)->issuer),
                          .clientId = std::move((*login)->clientId)};
    }
    removal = TRY(remove(*store, Queue::tarvLogin, entry ? &*entry : nullptr));
    // Reached also when there was no file, but not when the deletion failed: TRY has returned by
    // then.
    keptTeam::remove(*store);
  }
  return SignOutResult{removal.removed, revoke(Queue::tarvLogin, entry, removal, announce, cancel)};
}

Result<SignOutResult> subscription(Subscription which, const std::function<void()>& announce,
                                   const CancelToken& cancel) {
  const Queue queue = which == Subscription::codex ? Queue::codex : Queue::grok;
  std::optional<KeptSignOut> entry;
  Removal removal;
  {
    const auto store = TRY(auth::LockedStore::take(subscriptionLogin::names(which), cancel));
    if (!store) return SignOutResult{};
    if (auto login = subscriptionLogin::load(which, store->home()); login && *login)
      entry = KeptSignOut{.refreshToken = std::move((*login)->refreshToken)};
    removal = TRY(remove(*store, queue, entry ? &*entry : nullptr));
  }
  return SignOutResult{removal.removed, revoke(queue, entry, removal, announce, cancel)};
}

// The file holds several accounts, so it is saved again without the active one instead of being
// deleted.
Result<SignOutResult> google(bool revokes, const CancelToken& cancel) {
  KeptSignOut entry;
  bool kept = false;
  SignOutResult result;
  {
    const auto store = TRY(auth::LockedStore::take(googleAccounts::names, cancel));
    auto loaded = store ? googleAccounts::load(store->home()) : std::nullopt;
    // Without a store, loaded holds an empty optional and counts as success, so this branch is
    // entered only with a store that can be dereferenced. The empty optional leaves further down
    // with removed still false.
    if (!loaded) {  // what can't be read is of no use to anybody
      TRY(auth::deleteCredentialFile(store->home(), store->file()));
      result.removed = true;
      return result;
    }
    std::optional<GoogleAccounts>& accounts = *loaded;
    if (!accounts) return result;
    // A copy, since remove changes the accounts that the name is read from.
    const std::string subject = accounts->active;
    entry.refreshToken = accounts->find(subject)->refreshToken;
    kept = revokes && revocation::keepFirst(Queue::google, entry);
    accounts->remove(subject);
    if (const auto saved = googleAccounts::save(*store, *accounts); !saved) {
      if (kept) (void)keptSignOuts::forget(Queue::google, entry.refreshToken);
      return fail(saved.error());
    }
    result.removed = true;
    // Read after the removal, so active is looked up afresh; when it names no account, nowActive
    // stays empty.
    if (const GoogleAccount* next = accounts->find(accounts->active)) result.nowActive = next->email;
  }
  if (revokes) result.revocation = revocation::finish(Queue::google, entry, kept, cancel);
  return result;
}

}  // namespace tarv::signOut
