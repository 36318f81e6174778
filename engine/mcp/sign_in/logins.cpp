/*
 * Keeps the logins of all servers in one JSON file, and beside it a second file with notes on
 * logins that were given up. Whoever changes either file takes the store's lock, reads the file
 * whole, alters the list in memory and replaces the file; lookups go without the lock. The lock
 * lasts as long as the Store object, which therefore has to live until the write is done. Renewals
 * have lock files of their own, one for each server.
 */
#include "engine/mcp/sign_in/logins.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/auth/store/credential_file.h"
#include "engine/base/digest/digest.h"
#include "engine/base/files/durable.h"
#include "engine/base/json/json_document.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/mcp/sign_in/login_record.h"

namespace tarv {
namespace {

constexpr std::string_view folderName = "mcp-credentials";
constexpr std::string_view fileName = "credentials-v3.json";
constexpr std::string_view droppedName = "dropped-v1.json";
// Holds for reading and writing alike: a larger file would be refused at the next read, so it
// isn't written in the first place.
constexpr std::size_t mostBytes = 1u << 20;
constexpr std::size_t mostDropped = 64;

// The credential stays unparsed text, so that a change to one server's login writes the others
// back as they were, even those that parseRecord would turn down.
struct Entry {
  McpLoginOwner owner;
  SecretString credential;  // JSON text
};

Result<fs::Folder> openFolder() {
  const HomeDir home = TRY(auth::openHome(HomeDir::Access::own));
  return durable::openPrivateDir(home.folder, folderName);
}

// Members are destroyed in reverse order, so the lock is let go before its folder is closed.
struct Store {
  fs::Folder folder;
  fs::LockFile lock;
};
Result<Store> lockStore() {
  fs::Folder folder = TRY(openFolder());
  auto lock = TRY(fs::acquireLockFile(folder, "credentials-v3.lock", 2000));
  return Store{std::move(folder), std::move(lock)};
}

// Empty text is an empty store. Otherwise it's all or nothing: one entry without a name, url or
// credential makes the whole store unreadable, because an entry that was merely skipped would
// vanish from the file at the next write.
Result<std::vector<Entry>> parse(const SecretString& text) {
  const auto unreadable = fail(Error::CredentialStoreUnreadable);
  std::vector<Entry> entries;
  if (text.empty()) return entries;
  json::Document document;
  const auto root = document.parse(text.view());
  const auto version = root ? (*root)["version"].count() : std::nullopt;
  // Versions 1 and 2 are both read, and writeEntries writes 2. A 3 is refused, so that it isn't
  // rewritten without what this code doesn't know.
  if (!version || *version < 1 || *version > 2 || !(*root)["servers"].is(json::Kind::array))
    return unreadable;
  for (const json::Field server : (*root)["servers"].elements()) {
    const auto name = server["name"].text(), url = server["url"].text(), login = server["credential"].text();
    if (!name || !url || !login) return unreadable;
    // writeEntries leaves out an empty workspace or mod; here they come back as empty, so that an
    // owner still compares equal after a round trip.
    entries.push_back(
        {{std::string(*name), std::string(*url), std::string(server["workspace"].text().value_or("")),
          std::string(server["mod_name"].text().value_or(""))},
         SecretString(*login)});
  }
  return entries;
}

Result<std::vector<Entry>> readEntries(const fs::Folder& folder) {
  // A missing file isn't an error but an empty list, so the first save can start from nothing.
  auto text = fs::ifExists(
      fs::readFile(folder, fileName, {.limit = mostBytes, .followLinks = false, .ownerOnly = true}));
  if (!text) {
    log::trace("mcp", "saved logins not read: {}", errorName(text.error()));
    return fail(text.error() == Error::StreamTooLong ? Error::CredentialStoreUnreadable : text.error());
  }
  return parse(SecretString(std::move(*text).value_or("")));
}

Result<> writeEntries(const fs::Folder& folder, const std::vector<Entry>& entries) {
  std::string text;
  text.reserve(mostBytes);  // so that no copy of a token stays behind
  json::JsonWriter out(text);
  out.beginObject().member("version", 2).key("servers").beginArray();
  for (const Entry& entry : entries) {
    out.beginObject().member("name", entry.owner.name).member("url", entry.owner.url);
    if (!entry.owner.workspace.empty()) out.member("workspace", entry.owner.workspace);
    if (!entry.owner.mod.empty()) out.member("mod_name", entry.owner.mod);
    out.member("credential", entry.credential.view()).endObject();
  }
  out.endArray().endObject();
  const auto written = text.size() <= mostBytes ? durable::writeFileAtomic(folder, fileName, text)
                                                : fail(Error::CredentialStoreUnreadable);
  // Wiped whether or not the write succeeded, which is why the result is held in a variable first.
  SecretString::wipe(text);
  return written;
}

// The zero byte after each part marks where it ends, so that "ab" and "c" don't hash like "a" and
// "bc". An empty workspace still adds its zero byte, while an empty mod adds nothing.
std::string keyOf(const McpLoginOwner& owner) {
  std::string text;
  for (const std::string* part : {&owner.name, &owner.url, &owner.workspace})
    text.append(*part).push_back('\0');
  if (!owner.mod.empty()) text.append(owner.mod).push_back('\0');
  return digest::sha256Hex(text);
}

// What can't be read is worth nothing, and is written anew.
json::Value readDropped(const fs::Folder& folder) {
  const auto text = fs::readFile(folder, droppedName, {.limit = 65536, .followLinks = false});
  auto root = text ? json::parseObject(*text) : std::nullopt;
  json::Value* list = root ? root->find("dropped") : nullptr;
  return list && list->array() ? std::move(*list) : json::Value(json::Array());
}

// `added`: null when there is nothing new to say about the server.
void replaceDropped(const fs::Folder& folder, const McpLoginOwner& owner, json::Value added) {
  // The store must be locked by now: the notes are read, changed and written whole, so of two
  // changes at once one would be lost.
  json::Value list = readDropped(folder);
  json::Array& entries = *list.array();
  const std::string key = keyOf(owner);
  const auto isOwners = [&](const json::Value& entry) { return json::textMember(entry, "key") == key; };
  // The erasing has to stay the left operand. On the right it would be skipped whenever there is a
  // note to add, and the server would end up with two notes, of which findDropped returns the
  // older.
  if (std::erase_if(entries, isOwners) == 0 && added.isNull()) return;
  if (!added.isNull()) entries.push_back(std::move(added));
  // New notes are appended, so the oldest are at the front: of 65 the first is erased and 64 stay.
  if (entries.size() > mostDropped) entries.erase(entries.begin(), entries.end() - mostDropped);
  const json::Value root = json::Object{{"version", 1}, {"dropped", std::move(list)}};
  // A failure is only traced, so that saving or removing a login doesn't fail over a note.
  if (const auto written = durable::writeFileAtomic(folder, droppedName, json::toText(root)); !written)
    log::trace("mcp", "dropped logins not noted: {}", errorName(written.error()));
}

// Takes two forms of one verb, as "written" follows "couldn't be" and "write" follows "isn't
// allowed to".
std::string describeProblem(Error error, std::string_view done, std::string_view verb) {
  const auto reason = [&]() -> std::string {
    switch (error) {
      case Error::DiskQuota:
      case Error::NoSpaceLeft:
        return "the disk is full";
      case Error::AccessDenied:
        return fmt::format("tarv isn't allowed to {} it", verb);
      case Error::ReadOnlyFileSystem:
        return "its disk is read-only";
      case Error::DurablePathUnsafe:
        return "it isn't a plain file";
      case Error::PrivateStatePermissionsUnsupported:
        return "its permissions let others read it, or tarv can't make them private";
      case Error::LockBusy:
        return "another tarv kept it busy";
      case Error::CredentialStoreUnreadable:
        return "a newer tarv saved it, or it's damaged";
      default:
        return std::string(errorName(error));
    }
  }();
  return fmt::format("{}/{}/{} couldn't be {}: {}", home::homeWord(), folderName, fileName, done, reason);
}

}  // namespace

// Without an expiry time a login is never due. With one at 100'000 and a skew of 30'000 it is due
// from 70'000 on.
bool McpLogin::isDue() const {
  return expiresAtMs && clock::nowMs() + skewMs >= *expiresAtMs;
}

void McpLogin::take(OAuthTokenResponse tokens) {
  constexpr std::int64_t longestLife = INT32_MAX;
  accessToken = std::move(tokens.accessToken);
  // A server needn't send a new refresh token with each renewal; without one the earlier stays in
  // use.
  if (!tokens.refreshToken.empty()) refreshToken = std::move(tokens.refreshToken);
  // Both times are reset before the early return, so that an answer without a lifetime doesn't
  // inherit those of the token it replaces.
  skewMs = 30'000;
  expiresAtMs.reset();
  if (!tokens.expiresIn) return;
  // Clamped before the multiplication, so that a huge lifetime can't overflow the milliseconds and
  // a negative one becomes 0.
  const std::int64_t seconds = std::clamp<std::int64_t>(*tokens.expiresIn, 0, longestLife);
  expiresAtMs = clock::nowMs() + seconds * 1000;
  // The skew is at most half the lifetime, or a short-lived token would be due from the start: 40
  // seconds give 20'000, while 3600 seconds keep 30'000.
  skewMs = std::min(seconds * 500, skewMs);
}

// Only a project's server is bound to its workspace, so that two projects with the same name and
// url in their entries keep separate logins, while other servers share theirs across workspaces.
McpLoginOwner mcpLogins::ownerOf(const McpServerConfig& server, std::string_view workspace) {
  McpLoginOwner owner{.name = server.name, .url = server.url};
  if (server.source == McpConfigSource::project) owner.workspace = workspace;
  if (server.source == McpConfigSource::mod) owner.mod = server.origin;
  return owner;
}

// Writers replace the file whole, so that readers need no lock.
Result<std::optional<McpLogin>> mcpLogins::find(const McpLoginOwner& owner) {
  const HomeDir home = TRY(auth::openHome(HomeDir::Access::repair));
  // Neither a missing home nor a missing folder is a failure here: it just means that no login is
  // saved.
  if (!home) return std::nullopt;
  const auto folder = fs::openDir(home.folder, folderName);
  if (!folder && folder.error() == Error::FileNotFound) return std::nullopt;
  if (!folder) return fail(folder.error());
  const std::vector<Entry> entries = TRY(readEntries(*folder));
  const auto entry = std::ranges::find(entries, owner, &Entry::owner);
  // A single record that can't be used looks like no login, whereas an unreadable file has already
  // been returned as an error.
  return entry == entries.end() ? std::nullopt : mcpLogins::parseRecord(entry->credential, owner.url);
}

Result<> mcpLogins::save(const McpLoginOwner& owner, const McpLogin& login) {
  const Store store = TRY(lockStore());
  // A store that can't be read ends the save here, before anything in it is overwritten.
  std::vector<Entry> entries = TRY(readEntries(store.folder));
  std::erase_if(entries, [&](const Entry& entry) { return entry.owner == owner; });
  entries.push_back({owner, writeRecord(login)});
  TRY(writeEntries(store.folder, entries));
  // Comes after the write, so that the note stays when the new login couldn't be saved.
  replaceDropped(store.folder, owner, {});
  return {};
}

Result<bool> mcpLogins::replace(const McpLoginOwner& owner, const SecretString& accessToken,
                                const std::optional<McpLogin>& login) {
  const Store store = TRY(lockStore());
  std::vector<Entry> entries = TRY(readEntries(store.folder));
  const auto entry = std::ranges::find(entries, owner, &Entry::owner);
  const auto saved = entry == entries.end() ? std::nullopt : parseRecord(entry->credential, owner.url);
  // Another tarv may have renewed the login or signed in since the caller read it, and its tokens
  // must not be overwritten. The lock keeps this comparison true until the write. A record that
  // can't be used counts as none and is left alone.
  if (!saved || !(saved->accessToken == accessToken)) return false;
  if (login)
    entry->credential = writeRecord(*login);
  else
    entries.erase(entry);
  TRY(writeEntries(store.folder, entries));
  return true;
}

Result<bool> mcpLogins::remove(const McpLoginOwner& owner) {
  const Store store = TRY(lockStore());
  std::vector<Entry> entries = TRY(readEntries(store.folder));
  // Comes before the return below, as a note can outlast the login that it is about.
  replaceDropped(store.folder, owner, {});
  if (std::erase_if(entries, [&](const Entry& entry) { return entry.owner == owner; }) == 0) return false;
  TRY(writeEntries(store.folder, entries));
  return true;
}

void mcpLogins::noteDropped(const McpLoginOwner& owner, const McpRefusal& refusal) {
  const auto store = lockStore();
  // The note is given up when the store can't be locked, and the caller isn't told.
  if (!store) return;
  const bool renewal = refusal.kind == McpRefusal::Kind::renewal;
  replaceDropped(store->folder, owner,
                 json::Object{{"key", keyOf(owner)},
                              {"kind", renewal ? "refresh_refused" : "login_refused"},
                              {"code", refusal.code.empty() ? json::Value() : json::Value(refusal.code)},
                              {"status", refusal.status},
                              {"at_ms", clock::nowMs()}});
}

std::optional<McpRefusal> mcpLogins::findDropped(const McpLoginOwner& owner) {
  const auto folder = openFolder();
  if (!folder) return {};
  // Needs no lock, since the notes too are replaced whole.
  const json::Value list = readDropped(*folder);
  const std::string key = keyOf(owner);
  for (const json::Value& entry : *list.array()) {
    if (json::textMember(entry, "key") != key) continue;
    using enum McpRefusal::Kind;
    const json::Value* status = entry.find("status");
    return McpRefusal{.kind = json::textMember(entry, "kind") == "refresh_refused" ? renewal : login,
                      .status = static_cast<int>(status ? status->integer().value_or(0) : 0),
                      .code = std::string(json::textMember(entry, "code"))};
  }
  return {};
}

std::optional<fs::LockFile> mcpLogins::lockRenewal(const McpLoginOwner& owner, const CancelToken& cancel) {
  constexpr std::int64_t longestRenewal = 32'000;
  const auto folder = openFolder();
  if (!folder) return {};
  // 16 hex digits are 64 bits of the hash, plenty to tell servers apart; two that shared them
  // would merely wait for each other.
  const std::string name = fmt::format("refresh-v3-{}.lock", keyOf(owner).substr(0, 16));
  auto lock = fs::acquireLockFile(*folder, name, longestRenewal, {.cancel = cancel});
  if (lock) return std::move(*lock);
  log::trace("mcp", "login renewed without its lock: {}", errorName(lock.error()));
  return {};
}

std::string mcpLogins::describeWriteError(Error error) {
  return describeProblem(error, "written", "write");
}
std::string mcpLogins::describeReadError(Error error) {
  return describeProblem(error, "read", "read");
}

}  // namespace tarv
