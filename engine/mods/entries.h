// The list of installed mods, good and bad, as `tarv mod list` and the scan see it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/mods/manifest.h"

namespace tarv::mods {

enum class ModEntryProblem : std::uint8_t {
  bothLinks,  // on and off at once
  invalidName,
  notSymlink,
  linkBroken,
  manifestMissing,
  manifestUnreadable,  // too large or no valid manifest
  manifestNameMismatch,
  unreadable,
};

struct ModEntry {
  std::string name;
  bool enabled = false;
  std::optional<ModEntryProblem> problem;
  std::optional<ModManifest> manifest;        // of an entry without a problem
  std::optional<ModManifestFailure> failure;  // why there is none
};

struct EntryList {
  std::vector<ModEntry> entries;  // sorted by name
  bool truncated = false;         // more than `mostMods` are there
};

constexpr std::size_t mostMods = 32;

// A missing folder is an empty list.
Result<EntryList> listEntries(const std::string& modsPath);
// One mod; nothing when it isn't installed.
Result<std::optional<ModEntry>> findEntry(const std::string& modsPath, std::string_view name);

}  // namespace tarv::mods
