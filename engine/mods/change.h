// The only way to change which mods are installed. What the user agreed to is what gets installed: a mod is
// copied first, looked at in the copy, and the copy then takes its place among the others.
#pragma once

#include "engine/mods/manifest.h"
#include "engine/mods/refusal.h"

namespace tarv::mods {

// A private copy of what may be installed; deleted unless it is.
class StagedMod {
 public:
  StagedMod(std::string path) : path_(std::move(path)) {}
  StagedMod(StagedMod&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  StagedMod& operator=(StagedMod&& other) noexcept;
  ~StagedMod();

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

// An empty private folder for something that is fetched or copied; what others left there an hour ago goes
// away.
Result<StagedMod> makeStage(const std::string& modsPath);
Changed<StagedMod> stage(const std::string& modsPath, const fs::Folder& source);

// Adds it under this name, which is that of its manifest, or replaces the installed copy. `record`: where it
// came from (source.h).
Changed<void> addMod(const std::string& modsPath, std::string_view name, StagedMod mod,
                     std::string_view record);
Changed<void> updateMod(const std::string& modsPath, std::string_view name, StagedMod mod,
                        std::string_view record);
Changed<void> enableMod(const std::string& modsPath, std::string_view name, bool enable);
Changed<void> removeMod(const std::string& modsPath, std::string_view name);

}  // namespace tarv::mods
