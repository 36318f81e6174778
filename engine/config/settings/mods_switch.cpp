/*
 * Reads settings.json afresh on each call and answers whether mods may be used. An unreadable
 * file, broken JSON and a missing key all end as off, and only the unreadable file leaves a trace.
 */
#include "engine/config/settings/mods_switch.h"

#include "engine/base/system/trace.h"
#include "engine/config/settings/settings_file.h"
#include "engine/mods/layout.h"

namespace tarv::settings {

bool modsAreOn(std::string_view userHome) {
  const auto home = HomeDir::open(userHome, HomeDir::Access::read);
  const auto file = home ? readHomeFile(*home) : fail(home.error());
  if (!file) {
    log::trace("mods", "event=settings_unreadable error={}", errorName(file.error()));
    return false;
  }
  const auto document = file->text ? json::parseObject(*file->text) : std::nullopt;
  const json::Value* experimental = document ? document->find("experimental") : nullptr;
  const json::Value* mods = experimental ? experimental->find("mods") : nullptr;
  return mods && mods->boolean() == true;
}

std::optional<std::string> modsInUse(const std::optional<std::string>& userHome) {
  if (!userHome) return {};
  std::string folder = mods::folderPath(*userHome);
  // The cheap look for the folder goes first; swapped round, a user without mods would pay for
  // opening and parsing the settings.
  if (!fs::exists(fs::here, folder) || !modsAreOn(*userHome)) return {};
  return folder;
}

}  // namespace tarv::settings
