// A credential file with its lock held. Several tarvs run at once; whoever changes a sign-in takes the lock,
// reads the file again, and so builds on the newest tokens.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/auth/store/credential_file.h"
#include "engine/base/files/lock_file.h"

namespace tarv::auth {

struct StoreNames {
  std::string_view file;   // "auth.json"
  std::string_view lock;   // "auth.lock"
  std::string_view label;  // for traces: "tarv login"
  // How long to wait for a holder that shows no sign of life.
  std::int64_t limitMs = 17000;
};

class LockedStore {
 public:
  // Nothing when there is no home folder, so that nothing can be saved.
  // Errors: HomeNotSet, LockBusy, Cancelled, CredentialStorageUnavailable.
  static Result<std::optional<LockedStore>> take(const StoreNames& names, const CancelToken& cancel = {});
  // The same for what is to be saved: makes the home folder.
  static Result<LockedStore> make(const StoreNames& names, const CancelToken& cancel = {});

  const fs::Folder& home() const { return home_.folder; }
  std::string_view file() const { return names_.file; }

  // A sign of life, before each step that may take long: whoever waits goes on waiting.
  void stamp() const;

 private:
  LockedStore(HomeDir home, fs::LockFile lock, const StoreNames& names)
      : home_(std::move(home)), lock_(std::move(lock)), names_(names) {}
  static Result<LockedStore> lock(HomeDir home, const StoreNames& names, const CancelToken& cancel);

  HomeDir home_;
  fs::LockFile lock_;
  StoreNames names_;
};

}  // namespace tarv::auth
