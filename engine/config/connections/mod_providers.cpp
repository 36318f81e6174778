#include "engine/config/connections/mod_providers.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/error_text.h"
#include "engine/base/files/files.h"
#include "engine/config/connections/mod_manifest.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/config/settings/field_errors.h"
#include "engine/config/settings/settings_file.h"
#include "native/paths.h"

namespace tarv::connections {
namespace {

// One entry of the mods folder, or two: "name" is a mod that is on, "name.off" one that is off.
struct ModName {
  std::string name;
  bool enabled = false;
  bool enabledIsLink = false;
  bool disabled = false;
};

constexpr std::size_t mostMods = 32;

struct ModScan {
  std::vector<ModName> mods;  // sorted by name
  bool truncated = false;
};

Result<ModScan> scanFolder(const fs::Folder& folder) {
  ModScan scan;
  for (const fs::Entry& entry : TRY(fs::list(folder))) {
    if (entry.name.starts_with('.')) continue;
    std::string_view name = entry.name;
    const bool disabled = name.ends_with(".off");
    if (disabled) name.remove_suffix(4);
    auto mod = std::ranges::find(scan.mods, name, &ModName::name);
    if (mod == scan.mods.end()) {
      if (scan.mods.size() == mostMods) {
        scan.truncated = true;
        continue;
      }
      mod = scan.mods.insert(mod, ModName{.name = std::string(name)});
    }
    (disabled ? mod->disabled : mod->enabled) = true;
    if (!disabled) mod->enabledIsLink = entry.kind == fs::FileKind::link;
  }
  std::ranges::sort(scan.mods, {}, &ModName::name);
  return scan;
}

// Why a mod's definition was refused.
std::string explain(const ConfigPath& path, Error error) {
  const std::string place = path.text().empty() ? "providers" : "providers." + path.text();
  const std::string_view text =
      error == Error::InvalidAuth
          ? R"(auth is {"type": "none"}, {"type": "bearer", "env": "VARIABLE"}, or )"
            R"({"type": "command", "command": ["program", "argument"]}; a mod's program must stay inside the mod)"
          : configFieldErrorText(error).value_or("could not parse providers");
  return fmt::format("{}: {}.", place, text);
}

// The connections of one mod, or what is wrong with it. All or nothing: half a mod would only confuse.
std::expected<std::vector<ConfiguredProvider>, std::string> readMod(const fs::Folder& folder,
                                                                    const std::string& modsFolder,
                                                                    const ModName& mod) {
  if (mod.disabled) return std::unexpected("has both enabled and disabled links; skipped.");
  if (!mod.enabledIsLink) return std::unexpected("mod entry is not a symbolic link.");
  const auto manifest = mods::readManifest(folder, mod.name);
  if (!manifest) return std::unexpected(std::string(mods::manifestFailureText(manifest.error())));
  if (!manifest->providers) return {};
  const ModSource source{mod.name, paths::join({modsFolder, mod.name})};
  ConfigPath path;
  auto set = parseObject(*manifest->providers, &source, path);
  if (!set) return std::unexpected(explain(path, set.error()));
  return std::move(set->providers);
}

}  // namespace

ConfiguredProviderSet addModProviders(ConfiguredProviderSet settings, const std::string& modsFolder,
                                      std::vector<std::string>& problems) {
  const auto unreadable = [&](Error error) {
    problems.push_back(fmt::format("mods folder could not be read: {}.", fileErrorText(error)));
    return std::move(settings);
  };
  const auto folder = fs::openDir(fs::here, modsFolder);
  if (!folder && folder.error() == Error::FileNotFound) return settings;
  if (!folder) return unreadable(folder.error());
  const auto scan = scanFolder(*folder);
  if (!scan) return unreadable(scan.error());

  if (scan->truncated) {
    problems.push_back(fmt::format("more than {} mods are installed; extra mods were skipped.", mostMods));
  }
  std::vector<ConfiguredProvider> candidates;
  for (const ModName& mod : scan->mods) {
    if (!mod.enabled) continue;
    if (!mods::isValidName(mod.name)) {
      problems.push_back(fmt::format("mod {}: invalid mod name.", mod.name));
      continue;
    }
    auto offered = readMod(*folder, modsFolder, mod);
    if (offered) {
      std::ranges::move(*offered, std::back_inserter(candidates));
    } else {
      problems.push_back(fmt::format("mod {}: {}", mod.name, offered.error()));
    }
  }

  const std::size_t fromSettings = settings.providers.size();
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    ConfiguredProvider& candidate = candidates[i];
    const auto sameName = [&](const ConfiguredProvider& other) { return other.name == candidate.name; };
    const std::span first(settings.providers.data(), fromSettings);
    if (std::ranges::any_of(first, sameName)) {
      problems.push_back(fmt::format("mod {}: provider {} is already in {}; using settings.",
                                     *candidate.modName, candidate.name, settings::fileLabel()));
      continue;
    }
    if (std::any_of(candidates.begin(), candidates.begin() + i, sameName))
      continue;  // told with the first one
    std::vector<std::string> definers;
    for (const ConfiguredProvider& other : candidates) {
      if (sameName(other)) definers.push_back(*other.modName);
    }
    if (definers.size() == 2) {
      problems.push_back(fmt::format("provider {} is defined by both mod {} and mod {}; neither loaded.",
                                     candidate.name, definers[0], definers[1]));
    } else if (definers.size() > 2) {
      problems.push_back(fmt::format("provider {} is defined by mods {}; none loaded.", candidate.name,
                                     fmt::join(definers, ", ")));
    } else if (settings.providers.size() == mostConfiguredProviders) {
      problems.push_back(
          fmt::format("mod {}: provider {} skipped; tarv supports at most {} custom connections.",
                      *candidate.modName, candidate.name, mostConfiguredProviders));
    } else {
      settings.providers.push_back(candidate);
    }
  }
  return settings;
}

}  // namespace tarv::connections
