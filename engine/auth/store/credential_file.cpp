/*
 * Gives the stores of sign-ins their access to private files in the home folder. Reading turns a
 * missing file into an empty optional, reports files that others could touch as InsecureAuthFile
 * and folds other disk failures through storageError. Writing and deleting hand back the errors
 * they get. checkReplaceable only looks and changes nothing.
 */
#include "engine/auth/store/credential_file.h"

#include "engine/base/files/durable.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"

namespace tarv::auth {

Result<HomeDir> openHome(HomeDir::Access access) {
  const auto userHome = env::homeDir();
  if (!userHome) return fail(Error::HomeNotSet);
  return HomeDir::open(*userHome, access);
}

Error storageError(std::string_view file, Error error) {
  if (error == Error::Cancelled || error == Error::LockBusy) return error;
  log::trace("auth", "credential storage failed file={} err={}", file, errorName(error));
  return Error::CredentialStorageUnavailable;
}

Result<std::optional<SecretString>> readCredentialFile(const fs::Folder& home, std::string_view name,
                                                       std::size_t mostBytes) {
  auto text = fs::readFile(home, name, {.limit = mostBytes, .followLinks = false, .ownerOnly = true});
  if (text) return SecretString(std::move(*text));
  const Error error = text.error();
  // Nobody being signed in is an ordinary answer, so it is neither traced nor an error.
  if (error == Error::FileNotFound) return std::nullopt;
  if (error == Error::DurablePathUnsafe || error == Error::PrivateStatePermissionsUnsupported) {
    log::trace("auth", "credential file refused file={} err={}", name, errorName(error));
    return fail(Error::InsecureAuthFile);
  }
  return fail(storageError(name, error));
}

Result<> writeCredentialFile(const fs::Folder& home, std::string_view name, std::string&& text) {
  const auto written = durable::writeFileAtomic(home, name, text);
  // Runs whether or not the write succeeded, so a failure leaves no token in the caller's string.
  SecretString::wipe(text);
  return written;
}

Result<bool> deleteCredentialFile(const fs::Folder& home, std::string_view name) {
  durable::checkMutationHook();
  const auto deleted = fs::deleteFile(home, name);
  // A file that is already gone counts as success with false, which lets a sign-out be repeated.
  if (!deleted && deleted.error() == Error::FileNotFound) return false;
  if (!deleted) return fail(deleted.error());
  return true;
}

Result<> checkReplaceable(const fs::Folder& home, std::string_view name) {
  const auto info = fs::statPath(home, name);
  if (!info && info.error() == Error::FileNotFound) return {};
  // A second hard link would make the content reachable under another name, so exactly one is
  // required.
  if (info && info->isFile() && info->links == 1 && info->isPrivate()) return {};
  log::trace("auth", "credential file can't be replaced file={}", name);
  return fail(Error::CredentialStorageUnavailable);
}

}  // namespace tarv::auth
