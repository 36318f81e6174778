/*
 * Turns what the enabled mods offer into connections and joins them to those from settings. Each
 * manifest goes through parseObject, the same reader that settings use, and a refused one becomes
 * one problem line without stopping the other mods. addModProviders first gathers all offers and
 * only then decides name by name, since a clash between two mods shows only when both are known.
 * Accepted connections are appended in the order of the mod list, after those of the settings.
 */
#include "engine/config/connections/mod_providers.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/error_text.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/config/settings/field_errors.h"
#include "engine/config/settings/settings_file.h"
#include "engine/mods/entries.h"
#include "native/paths.h"

namespace tarv::connections {
namespace {

// Why a mod's definition was refused.
std::string explain(const ConfigPath& path, Error error) {
  // The path is empty when the fault lies in the providers value itself, such as too many members.
  // A fault in member x gives "providers.x".
  const std::string place = path.text().empty() ? "providers" : "providers." + path.text();
  const std::string_view text =
      error == Error::InvalidAuth
          ? R"(auth is {"type": "none"}, {"type": "bearer", "env": "VARIABLE"}, or )"
            R"({"type": "command", "command": ["program", "argument"]}; a mod's program must stay inside the mod)"
          : configFieldErrorText(error).value_or("could not parse providers");
  return fmt::format("{}: {}.", place, text);
}

// Call it only with `problem` set. Problems without a case here are taken to carry a `failure`,
// which the default branch reads unchecked.
std::string_view problemText(const mods::ModEntry& entry) {
  switch (*entry.problem) {
    case mods::ModEntryProblem::bothLinks:
      return "has both enabled and disabled links; skipped.";
    case mods::ModEntryProblem::invalidName:
      return "invalid mod name.";
    case mods::ModEntryProblem::notSymlink:
      return "mod entry is not a symbolic link.";
    default:
      return mods::manifestFailureText(*entry.failure);
  }
}

// The connections of one mod, or what is wrong with it. All or nothing: half a mod would only confuse.
std::expected<std::vector<ConfiguredProvider>, std::string> readMod(const std::string& modsFolder,
                                                                    const mods::ModEntry& mod) {
  // The manifest may be read only once no problem is recorded.
  if (mod.problem) return std::unexpected(std::string(problemText(mod)));
  // The folder goes along because relative programs are resolved against it and the connection's
  // digest includes it.
  return readModProviders(*mod.manifest, {mod.name, paths::join({modsFolder, mod.name})});
}

}  // namespace

std::expected<std::vector<ConfiguredProvider>, std::string> readModProviders(const ModManifest& manifest,
                                                                             const ModSource& mod) {
  // A mod without providers is no error: it yields an empty list.
  if (!manifest.providers) return {};
  ConfigPath path;
  auto set = parseObject(*manifest.providers, &mod, path);
  if (!set) return std::unexpected(explain(path, set.error()));
  // The set's warnings can be dropped, as parseObject adds them only when it reads without a mod.
  return std::move(set->providers);
}

ConfiguredProviderSet addModProviders(ConfiguredProviderSet settings, const std::string& modsFolder,
                                      std::vector<std::string>& problems) {
  const auto list = mods::listEntries(modsFolder);
  if (!list) {
    problems.push_back(fmt::format("mods folder could not be read: {}.", fileErrorText(list.error())));
    return settings;
  }
  if (list->truncated) {
    problems.push_back(
        fmt::format("more than {} mods are installed; extra mods were skipped.", mods::mostMods));
  }
  std::vector<ConfiguredProvider> candidates;
  for (const mods::ModEntry& mod : list->entries) {
    // A disabled mod is passed over before its problems are looked at, so it adds no line even
    // when its manifest is broken.
    if (!mod.enabled) continue;
    auto offered = readMod(modsFolder, mod);
    if (offered) {
      std::ranges::move(*offered, std::back_inserter(candidates));
    } else {
      problems.push_back(fmt::format("mod {}: {}", mod.name, offered.error()));
    }
  }

  // Counted before the loop appends, so that the check against settings doesn't take connections
  // of earlier mods for the user's own.
  const std::size_t fromSettings = settings.providers.size();
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    ConfiguredProvider& candidate = candidates[i];
    const auto sameName = [&](const ConfiguredProvider& other) { return other.name == candidate.name; };
    // Built anew in each round, because push_back below may move the vector's storage.
    const std::span first(settings.providers.data(), fromSettings);
    if (std::ranges::any_of(first, sameName)) {
      problems.push_back(fmt::format("mod {}: provider {} is already in {}; using settings.",
                                     *candidate.modName, candidate.name, settings::fileLabel()));
      continue;
    }
    // With offers a, b, a the line about a is written at index 0, and index 2 is skipped here.
    if (std::any_of(candidates.begin(), candidates.begin() + i, sameName))
      continue;  // told with the first one
    // The candidate itself is among the definers, so a single entry means that no other mod claims
    // the name.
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
      // The list grows by one at a time and parseObject accepts no more than the limit, so the
      // equality test above is enough to stop it.
      settings.providers.push_back(candidate);
    }
  }
  return settings;
}

}  // namespace tarv::connections
