// The private files of the home folder in which sign-ins are kept.
#pragma once

#include <optional>
#include <string_view>

#include "engine/base/files/home.h"
#include "engine/base/secret_string.h"

namespace tarv::auth {

// Error: HomeNotSet, and those of HomeDir::open.
Result<HomeDir> openHome(HomeDir::Access access);

// What a store answers for a failure of the disk: Cancelled and LockBusy as they are, everything else, traced
// with the file's name, as CredentialStorageUnavailable.
Error storageError(std::string_view file, Error error);

// Nothing when there is no such file. Errors: InsecureAuthFile (others may touch it, or it has another name
// too), CredentialStorageUnavailable.
Result<std::optional<SecretString>> readCredentialFile(const fs::Folder& home, std::string_view name,
                                                       std::size_t mostBytes = 65536);
// Clears the text.
Result<> writeCredentialFile(const fs::Folder& home, std::string_view name, std::string&& text);
// Whether there was one.
Result<bool> deleteCredentialFile(const fs::Folder& home, std::string_view name);

// Asked before a request whose answer must be saved: could the file be replaced?
// Error: CredentialStorageUnavailable.
Result<> checkReplaceable(const fs::Folder& home, std::string_view name);

}  // namespace tarv::auth
