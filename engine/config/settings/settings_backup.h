// Copies of settings.json in the home folder's `backups`: what stood there before each change, and what could
// not be read. Nothing restores them by itself.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/files/home.h"

namespace tarv::settings_backup {

enum class Kind : std::uint8_t {
  backup,   // the file before a change; the five newest are kept
  corrupt,  // a file that was no settings object; the three newest, none twice
};

// Writers hold settings.lock. Errors: BackupSequenceExhausted and those of the files.
Result<> writeCopy(const fs::Folder& home, Kind kind, std::string_view contents);

// The path of the newest backup that can still be read as settings.
Result<std::optional<std::string>> findNewest(const HomeDir& home);

}  // namespace tarv::settings_backup
