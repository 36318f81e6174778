// The installed mods, held still while somebody reads their files.
//
//   const auto set = mods::scanInstalled(mods::folderPath(home));
//   for (const auto& [mod, path] : mods::contentFolders(*set, "skills")) ...
//
// As long as the set lives, nobody deletes or changes the copies that it names, in any process.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/files/lock_file.h"

namespace tarv::mods {

struct PinnedMod {
  std::string name;
  std::string id;    // of the copy: an update gives a mod another one
  std::string path;  // of the copy, absolute and without links
  fs::LockFile pin;
};

struct PinnedSet {
  std::vector<PinnedMod> mods;        // sorted by name
  std::vector<std::string> warnings;  // "mod docs: mod link is broken"
  std::uint64_t fingerprint = 0;      // folderFingerprint() as it was before the scan
};

// Pins every mod that is installed and on; what is wrong with the others is a warning. Without any mod it
// costs one look at the disk.
Result<PinnedSet> scanInstalled(const std::string& modsPath);

// Changes whenever a mod is added, updated, removed or switched. Compare it within one process only.
std::uint64_t folderFingerprint(const std::string& modsPath);

// The mods of the set that have such a folder at their top ("skills", "agents", "themes"); a link is none.
struct ContentFolder {
  std::string mod;
  std::string path;
};
std::vector<ContentFolder> contentFolders(const PinnedSet& set, std::string_view kind);

// Pins one mod. Errors: FileNotFound (not installed, or off), BadRecord (its link leads nowhere that tarv
// made), LockBusy.
Result<PinnedMod> pinByName(const std::string& modsPath, std::string_view name,
                            std::int64_t timeoutMs = 2000);

}  // namespace tarv::mods
