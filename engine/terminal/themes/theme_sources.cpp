#include "engine/terminal/themes/theme_sources.h"

#include <fmt/format.h>

#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/mods_switch.h"
#include "engine/config/values/theme_value.h"

namespace tarv::terminal {
namespace {

bool isReserved(std::string_view name) {
  const auto value = values::parseTheme(name);
  return value && value->kind != ThemeValue::Kind::named;
}

bool hasTheme(const ThemeFolder& folder, std::string_view name) {
  // A link that leads nowhere is a theme that does not load.
  return fs::statPath(fs::here, fmt::format("{}/{}.json", folder.path, name)).has_value();
}

ThemeEntry readEntry(const ThemeFolder& folder, std::string name) {
  ThemeEntry entry{.name = std::move(name),
                   .source = folder.mod.empty() ? ThemeSource::file : ThemeSource::mod,
                   .folder = folder};
  if (isReserved(entry.name)) {
    entry.failure = ThemeFailure::reservedName;
  } else if (!values::isThemeName(entry.name)) {
    entry.failure = ThemeFailure::badName;
  } else if (const ThemeFile file = readThemeFile(folder, entry.name); file.theme) {
    entry.light = file.theme->isLight;
  } else {
    entry.failure = file.failure;
  }
  return entry;
}

void scan(const ThemeFolder& folder, ThemeSources::Catalog& catalog) {
  const auto opened = fs::openDir(fs::here, folder.path);
  if (!opened) return;
  const auto entries = fs::list(*opened);
  if (!entries) return log::trace("theme", "can't list {}: {}", folder.path, errorName(entries.error()));
  std::vector<ThemeEntry> found;
  for (const fs::Entry& file : *entries) {
    if (!file.name.ends_with(".json") || file.name == ".json") continue;
    if (found.size() == ThemeSources::mostListed) {
      catalog.capped = true;
      log::trace("theme", "theme_catalog_folder_capped max={}", ThemeSources::mostListed);
      break;
    }
    found.push_back(readEntry(folder, file.name.substr(0, file.name.size() - 5)));
  }
  std::ranges::stable_sort(found, {}, [](const ThemeEntry& entry) { return text::lowered(entry.name); });
  std::ranges::move(found, std::back_inserter(catalog.entries));
}

}  // namespace

std::string_view sourceName(ThemeSource source) {
  constexpr std::string_view names[] = {"none", "shipped", "file", "mod", "mod"};
  return names[static_cast<std::size_t>(source)];
}

ThemeSources::ThemeSources() {
  const auto home = env::homeDir();
  if (!home) return;
  own_ = ThemeFolder{resolveHomeFolder(*home, {"themes"}), {}};
  const auto modsFolder = settings::modsInUse(home);
  if (!modsFolder) return;
  auto pinned = mods::scanInstalled(*modsFolder);
  if (!pinned) return;
  pinned_ = std::move(*pinned);
  for (auto& [mod, path] : mods::contentFolders(pinned_, "themes")) mods_.push_back({path, mod});
}

ThemeSources::Found ThemeSources::find(std::string_view name) const {
  if (!values::isThemeName(name)) return {};
  if (own_ && hasTheme(*own_, name)) return {ThemeSource::file, *own_};
  std::vector<const ThemeFolder*> owners;
  for (const ThemeFolder& folder : mods_) {
    if (hasTheme(folder, name)) owners.push_back(&folder);
  }
  if (owners.size() == 1) return {ThemeSource::mod, *owners[0]};
  if (findShipped(name)) return {ThemeSource::shipped};
  return {owners.empty() ? ThemeSource::none : ThemeSource::twoMods};
}

ThemeSources::Catalog ThemeSources::list() const {
  Catalog catalog;
  if (own_) scan(*own_, catalog);
  for (const ShippedTheme& shipped : shippedThemes) {
    const bool hidden = std::ranges::count(catalog.entries, shipped.name, &ThemeEntry::name) > 0;
    if (!hidden)
      catalog.entries.push_back({.name = std::string(shipped.name), .source = ThemeSource::shipped});
  }
  const std::size_t ofMods = catalog.entries.size();
  for (const ThemeFolder& folder : mods_) scan(folder, catalog);
  // A name that two mods have names neither.
  const std::span entries = std::span(catalog.entries).subspan(ofMods);
  for (ThemeEntry& entry : entries) {
    if (std::ranges::count(entries, entry.name, &ThemeEntry::name) > 1)
      entry.failure = ThemeFailure::inTwoMods;
  }
  return catalog;
}

std::string acceptedThemes(const ThemeSources::Catalog& catalog) {
  constexpr std::size_t most = 24;
  std::vector<std::string_view> names = {"off", "tarv", "light", "dark"};
  std::size_t others = 0;
  for (const ThemeEntry& entry : catalog.entries) {
    if (entry.failure) continue;
    names.size() < most ? names.push_back(entry.name) : void(++others);
  }
  std::string out;
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (i > 0) out += others == 0 && i + 1 == names.size() ? ", or " : ", ";
    out += names[i];
  }
  return others > 0 ? fmt::format("{}, or one of {} more that /theme lists", out, others) : out;
}

}  // namespace tarv::terminal
