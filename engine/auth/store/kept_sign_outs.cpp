/*
 * Stores kept sign-outs, with their tokens and revocation details, in one file for each queue.
 * keep adds an entry, read copies the queue, forget removes by refresh token and noteTold lowers
 * the count of lost entries. Each of them loads the file through a LockedStore, and the changes
 * are saved while that store is still held. The queues are bounded by entries, bytes and age;
 * entries pushed out by the first two limits are counted in dropped.
 */
#include "engine/auth/store/kept_sign_outs.h"

#include <algorithm>
#include <functional>

#include "engine/base/json/json_document.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"

namespace tarv::keptSignOuts {
namespace {

constexpr std::size_t mostBytes = 262144;
constexpr std::size_t mostEntries = 8;
constexpr std::size_t mostText = 4096;
// 30 days are 2,592,000,000 ms, more than a 32-bit int holds, so the product starts with a long
// long.
constexpr std::int64_t longestMs = 30ll * 24 * 3600 * 1000;

// Indexed by the value of Queue, so the rows must follow the order of that enum, as must the names
// in queueName.
const auth::StoreNames& namesOf(Queue queue) {
  static constexpr auth::StoreNames names[] = {
      {"chatgpt-revocations.json", "chatgpt-revocations.lock", "Codex kept sign-outs", 12000},
      {"grok-revocations.json", "grok-revocations.lock", "Grok kept sign-outs", 12000},
      {"google-revocations.json", "google-revocations.lock", "Google kept sign-outs", 12000},
      {"auth-revocations.json", "auth-revocations.lock", "tarv login kept sign-outs", 12000},
      {"mcp-revocations.json", "mcp-revocations.lock", "MCP kept sign-outs", 12000},
  };
  return names[static_cast<std::size_t>(queue)];
}

// The texts of an entry with their names in the file, in its order.
template <class Entry, class Visit>
void eachText(Entry& entry, const Visit& visit) {
  // This one list drives the size check, the reading and the writing, so a new text is added here
  // once. The visitor gets both std::string and SecretString members and has to accept either.
  visit("refresh_token", entry.refreshToken);
  visit("access_token", entry.accessToken);
  visit("issuer", entry.issuer);
  visit("client_id", entry.clientId);
  visit("token_type_hint", entry.tokenTypeHint);
  visit("revocation_endpoint", entry.revocationEndpoint);
  visit("client_secret", entry.clientSecret);
  visit("client_auth", entry.clientAuth);
  visit("server_url", entry.serverUrl);
}

std::string_view viewOf(const std::string& text) {
  return text;
}
std::string_view viewOf(const SecretString& text) {
  return text.view();
}

bool isWhole(const KeptSignOut& entry) {
  // Only the refresh token is required, since it identifies the entry; the other texts may be
  // empty but keep to the same size limit.
  bool fits = !entry.refreshToken.empty();
  eachText(entry,
           [&](std::string_view, const auto& text) { fits = fits && viewOf(text).size() <= mostText; });
  return fits;
}

bool holds(const KeptSignOuts& queue, const SecretString& token) {
  return std::ranges::any_of(queue.entries,
                             [&](const KeptSignOut& entry) { return entry.refreshToken == token; });
}

// The queue must not be empty. New entries are appended, so the first is the oldest. The count
// stops at its maximum instead of wrapping to 0.
void dropOldest(KeptSignOuts& queue) {
  queue.entries.erase(queue.entries.begin());
  if (queue.dropped < UINT32_MAX) ++queue.dropped;
}

// All or nothing: a single unsound entry makes load treat the whole file as lost.
std::optional<KeptSignOuts> parse(const SecretString& text) {
  json::Document document;
  const auto root = document.parse(text.view());
  if (!root || (*root)["version"].count() != 1 || !(*root)["entries"].is(json::Kind::array)) return {};
  const std::uint64_t dropped = (*root)["dropped"].count().value_or(0);
  if (dropped > UINT32_MAX) return {};
  KeptSignOuts queue{.dropped = static_cast<std::uint32_t>(dropped)};
  for (const json::Field field : (*root)["entries"].elements()) {
    KeptSignOut entry;
    const auto savedAt = field["saved_at_ms"].value().integer();
    bool typed = savedAt.has_value();
    eachText(entry, [&](std::string_view name, auto& member) {
      // A text may be absent, but one that is present with another type makes the entry invalid.
      typed = typed && (!field[name].exists() || field[name].text());
      member = std::remove_cvref_t<decltype(member)>(field[name].text().value_or(""));
    });
    if (!typed || !isWhole(entry)) return {};
    entry.savedAtMs = *savedAt;
    // Of entries with the same refresh token the first is kept, and the repeats don't count as
    // dropped.
    if (!holds(queue, entry.refreshToken)) queue.entries.push_back(std::move(entry));
  }
  while (queue.entries.size() > mostEntries) dropOldest(queue);
  return queue;
}

std::string serialize(const KeptSignOuts& queue) {
  std::string text;
  text.reserve(mostBytes);
  json::JsonWriter out(text);
  out.beginObject().member("version", 1).key("entries").beginArray();
  for (const KeptSignOut& entry : queue.entries) {
    out.beginObject().member("saved_at_ms", entry.savedAtMs);
    eachText(entry, [&](std::string_view name, const auto& member) {
      // Empty texts are left out; parse reads an absent one as empty again.
      if (!viewOf(member).empty()) out.member(name, viewOf(member));
    });
    out.endObject();
  }
  out.endArray();
  if (queue.dropped > 0) out.member("dropped", queue.dropped);
  out.endObject();
  return text += '\n';
}

// A file that can't be trusted or read may have held a sign-out: the user is told of it like of a dropped
// one.
Result<KeptSignOuts> load(const auth::LockedStore& store, Queue queue) {
  const auto text = auth::readCredentialFile(store.home(), store.file(), mostBytes);
  // Other read errors go back to the caller, so keep and edit stop before they overwrite a file
  // that may still be good.
  if (!text && text.error() != Error::InsecureAuthFile) return fail(text.error());
  // A missing or empty file is a fresh queue and not a loss, so dropped stays 0.
  if (text && (!*text || (*text)->empty())) return KeptSignOuts{};
  auto read = text ? parse(**text) : std::nullopt;
  if (!read) {
    log::trace("auth", "kept sign-outs lost queue={}", queueName(queue));
    return KeptSignOuts{.dropped = 1};
  }
  const std::int64_t now = clock::nowMs();
  // A time ahead of the clock would give a negative age and keep the entry past its 30 days. With
  // now at 1000, a saved time of 5000 becomes 1000 and the age 0.
  for (KeptSignOut& entry : read->entries) entry.savedAtMs = std::min(entry.savedAtMs, now);
  const auto expired = std::erase_if(
      read->entries, [now](const KeptSignOut& entry) { return now - entry.savedAtMs > longestMs; });
  if (expired > 0) log::trace("auth", "kept sign-outs expired queue={} count={}", queueName(queue), expired);
  return std::move(*read);
}

Result<> save(const auth::LockedStore& store, KeptSignOuts& queue) {
  // A queue without entries but with a dropped count is still written, so that the user can be
  // told of the loss later.
  if (queue.entries.empty() && queue.dropped == 0) {
    TRY(auth::deleteCredentialFile(store.home(), store.file()));
    return {};
  }
  std::string text = serialize(queue);
  // Eight entries with nine texts of 4096 bytes are 294,912 bytes, so the byte limit can be passed
  // within the entry limit. The last entry is never dropped here.
  while (text.size() > mostBytes && queue.entries.size() > 1) {
    dropOldest(queue);
    // Cleared before the assignment, which could otherwise free the old buffer with tokens in it.
    SecretString::wipe(text);
    text = serialize(queue);
  }
  return auth::writeCredentialFile(store.home(), store.file(), std::move(text));
}

// Changes what is there, if anything is. `change` answers whether it did.
Result<> edit(Queue queue, const std::function<bool(KeptSignOuts&)>& change) {
  const auto store = TRY(auth::LockedStore::take(namesOf(queue)));
  // Without a store or a file there is nothing to change, and the edit succeeds without creating
  // either.
  if (!store || !fs::exists(store->home(), store->file())) return {};
  KeptSignOuts kept = TRY(load(*store, queue));
  // When nothing changed, the file isn't written, so entries that load has just expired stay in it
  // until a later save.
  if (!change(kept)) return {};
  return save(*store, kept);
}

}  // namespace

std::string_view queueName(Queue queue) {
  constexpr std::string_view names[] = {"codex", "grok", "google", "tarv_login", "mcp"};
  return names[static_cast<std::size_t>(queue)];
}

Result<> keep(Queue queue, KeptSignOut entry) {
  if (!isWhole(entry)) return fail(Error::InvalidKeptSignOut);
  const auto store = auth::LockedStore::make(namesOf(queue));
  if (!store)
    return fail(store.error() == Error::HomeNotSet ? Error::KeptSignOutsUnavailable : store.error());
  KeptSignOuts kept = TRY(load(*store, queue));
  // Keeping the same token again succeeds without a write, and the first entry retains its time
  // and so its expiry.
  if (holds(kept, entry.refreshToken)) return {};
  // Replaces whatever time the caller set, so the 30 days run from here. A ninth entry then pushes
  // out the oldest and raises dropped by one.
  entry.savedAtMs = clock::nowMs();
  kept.entries.push_back(std::move(entry));
  while (kept.entries.size() > mostEntries) dropOldest(kept);
  return save(*store, kept);
}

Result<KeptSignOuts> read(Queue queue) {
  KeptSignOuts kept;
  // Answering false makes this edit read-only. If edit finds no file, the callback doesn't run and
  // kept stays an empty queue.
  TRY(edit(queue, [&kept](KeptSignOuts& all) {
    kept = all;
    return false;
  }));
  return kept;
}

Result<> forget(Queue queue, const SecretString& refreshToken) {
  return edit(queue, [&](KeptSignOuts& kept) {
    // A token that isn't in the queue is no error and causes no write.
    return std::erase_if(kept.entries,
                         [&](const KeptSignOut& entry) { return entry.refreshToken == refreshToken; }) > 0;
  });
}

Result<> noteTold(Queue queue, std::uint32_t count) {
  return edit(queue, [count](KeptSignOuts& kept) {
    // Subtracts what was told instead of resetting: if 3 were told and a fourth was dropped
    // meanwhile, 1 remains. The minimum keeps the unsigned count from wrapping when count is
    // larger.
    kept.dropped -= std::min(kept.dropped, count);
    return true;
  });
}

}  // namespace tarv::keptSignOuts
