/*
 * Keeps each API key as plain text in a file of its own, and answers for other stores whether a
 * credential file or a keychain can be used. In storedKey, read() does the checking and probe()
 * builds on it, while write() replaces the file whole. Details of a failure go to the trace; the
 * caller gets one of a few StoredKey errors.
 */
#include "engine/auth/store/stored_key.h"

#include "engine/auth/store/credential_file.h"
#include "engine/base/files/durable.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv {

using auth::openHome;

namespace {

std::string_view fileName(storedKey::Key key) {
  return key == storedKey::Key::gateway ? "api-key" : "gemini-api-key";
}

}  // namespace

auth::Presence auth::probeCredentialFile(std::string_view name, std::size_t mostBytes) {
  const auto home = openHome(HomeDir::Access::read);
  if (!home) return Presence::unknown;
  if (!*home) return Presence::absent;
  const auto info = fs::statPath(home->folder, name);
  if (!info) return info.error() == Error::FileNotFound ? Presence::absent : Presence::unknown;
  // A second hard link would be another name for the same secret. An empty file counts as unknown,
  // not absent, because something is there that can't be used.
  const bool usable = info->isFile() && info->links == 1 && info->isPrivate() && info->size >= 1;
  return usable && info->size <= mostBytes ? Presence::present : Presence::unknown;
}

Error auth::keychainError() {
  const std::string_view disabled = env::get("TARV_DISABLE_KEYCHAIN").value_or("");
  const bool yes = disabled == "1" || text::equalsIgnoreCase(disabled, "true");
  return yes ? Error::KeychainDisabled : Error::UnsupportedPlatform;
}

Result<std::optional<SecretString>> storedKey::read(Key key) {
  const auto unreadable = [&](Error error) {
    log::trace("auth", "stored key not read file={} err={}", fileName(key), errorName(error));
    return fail(Error::StoredKeyUnreadable);
  };
  const auto home = openHome(HomeDir::Access::read);
  if (!home) return unreadable(home.error());
  if (!*home) return std::nullopt;
  // The file is opened first and then checked through the open handle, so the checks and the
  // reading concern the same file even if the name is given to another in between. A symbolic link
  // is not followed.
  const auto file = fs::open(home->folder, fileName(key), {.followLinks = false});
  if (!file && file.error() == Error::FileNotFound) return std::nullopt;
  if (!file) return unreadable(file.error());
  const auto info = fs::statFile(*file);
  if (!info) return unreadable(info.error());
  if (!info->isFile() || !info->isPrivate()) return fail(Error::StoredKeyInsecure);
  // One byte above what write() allows, so that a key of 8192 bytes with a line end after it still
  // fits.
  auto text = fs::readWhole(*file, mostBytes + 1);
  if (!text) return unreadable(text.error());
  // The order matters: the secret is taken out, then the plain text is wiped, and only then may
  // the function return.
  SecretString secret{text::trim(*text)};
  SecretString::wipe(*text);
  if (secret.empty()) return std::nullopt;
  return secret;
}

// Reads the key itself, unlike probeCredentialFile(), so a file with nothing but blanks is absent
// here.
auth::Presence storedKey::probe(Key key) {
  const auto secret = read(key);
  if (!secret) return auth::Presence::unknown;
  return *secret ? auth::Presence::present : auth::Presence::absent;
}

Result<> storedKey::write(Key key, const SecretString& secret) {
  const auto failed = [&](std::string_view step, Error error) {
    log::trace("auth", "stored key not saved step={} err={}", step, errorName(error));
    return fail(Error::StoredKeyWriteFailed);
  };
  // The limit holds for the trimmed text, which is also what is written: 8192 characters and a
  // line end pass.
  const std::string_view text = text::trim(secret.view());
  if (text.empty() || text.size() > mostBytes) return fail(Error::StoredKeyWriteFailed);
  const auto home = openHome(HomeDir::Access::own);
  if (!home) return failed("home", home.error());
  const auto written = durable::writeFileAtomic(home->folder, fileName(key), text);
  if (!written) return failed("replace", written.error());
  return {};
}

Result<bool> storedKey::remove(Key key) {
  const auto home = openHome(HomeDir::Access::repair);
  if (home && !*home) return false;
  // A home that can't be opened becomes the same kind of result as a failed delete, so both share
  // the trace and error below.
  const auto removed = home ? auth::deleteCredentialFile(home->folder, fileName(key)) : fail(home.error());
  if (removed) return *removed;
  log::trace("auth", "stored key not removed file={} err={}", fileName(key), errorName(removed.error()));
  return fail(Error::StoredKeyWriteFailed);
}

}  // namespace tarv
