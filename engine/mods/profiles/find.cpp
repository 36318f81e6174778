/*
 * Turns a profile name into a profile by asking the sources in a fixed order: the home folder, the
 * mods, the project, and last the built-in table. load() stops at the first source that answers,
 * be it with a profile or with a Problem, while list() walks the same order through a Listing that
 * remembers the names it has seen. Both open the mods anew with openMods() and must hold its
 * result while they read from its folders. An empty optional means that a source doesn't have the
 * name, so the search goes on.
 */
#include "engine/mods/profiles/find.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/home.h"
#include "engine/base/system/trace.h"
#include "engine/config/settings/mods_switch.h"
#include "engine/config/values/value_words.h"
#include "engine/mods/installed.h"

namespace tarv::profiles {
namespace {

const Profile builtin[] = {{.name = "main", .description = "tarv itself, with every tool"},
                           {.name = "agent", .description = "A copy of the agent that starts it"}};

// The installed mods, held still, and their folders of profiles.
struct ModProfiles {
  mods::PinnedSet mods;
  std::vector<mods::ContentFolder> folders;
};

// Mods that are off or can't be scanned give an empty result and no error, only a trace, so the
// home and project profiles are still found.
ModProfiles openMods(const Sources& sources) {
  ModProfiles found;
  if (!sources.modsFolder) return found;
  auto scan = mods::scanInstalled(*sources.modsFolder);
  if (!scan) {
    log::trace("profile", "event=mods_unreadable error={}", errorName(scan.error()));
    return found;
  }
  for (const std::string& warning : scan->warnings)
    log::trace("profile", "event=mod_passed_over {}", warning);
  // The set moves first, so the folders are taken from the object that the caller goes on holding.
  found.mods = std::move(*scan);
  found.folders = mods::contentFolders(found.mods, "agents");
  return found;
}

// Whatever stands there: one that is broken is told of, not passed over.
bool hasProfile(const std::string& folder, std::string_view name) {
  const auto info = fs::statPath(fs::here, paths::join({folder, name, "profile.json"}));
  // Only a missing file, or a path through something that isn't a folder, counts as absent. With
  // another error, such as denied access, the answer is yes, so that loading the profile tells why
  // it fails.
  return info || (info.error() != Error::FileNotFound && info.error() != Error::NotDir);
}

Loaded<std::optional<Profile>> loadFromFolder(const mods::ContentFolder& folder, std::string_view name) {
  // The root is the folder above: for mods/a/agents it is mods/a, so a profile may link to other
  // files of its mod but not out of it.
  auto profile = loadFolder(folder.path, name, ProfileSource::mod, std::string(*paths::parent(folder.path)));
  if (profile && *profile) (*profile)->mod = folder.mod;
  return profile;
}

// Counts the mods that have the name before it loads anything, so a broken profile in one still
// clashes with a good one in another.
Loaded<std::optional<Profile>> findInMods(const ModProfiles& mods, std::string_view name) {
  std::vector<const mods::ContentFolder*> having;
  for (const mods::ContentFolder& folder : mods.folders) {
    if (hasProfile(folder.path, name)) having.push_back(&folder);
  }
  if (having.empty()) return std::nullopt;
  if (having.size() == 1) return loadFromFolder(*having[0], name);
  std::vector<std::string_view> names;
  for (const mods::ContentFolder* folder : having) names.push_back(folder->mod);
  return std::unexpected(
      Problem{.text = fmt::format("profile '{}' is defined by multiple mods ({}); remove or disable one",
                                  name, fmt::join(names, ", "))});
}

std::string projectFolder(const std::string& project) {
  return paths::join({project, ".tarv", "agents"});
}

// The names of a folder's profiles; of links none.
std::vector<std::string> namesIn(const std::string& path) {
  std::vector<std::string> names;
  const auto folder = fs::openDir(fs::here, path);
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return names;
  for (const fs::Entry& entry : *entries) {
    // "main" is skipped because load() answers that name before it looks into a folder.
    if (entry.kind == fs::FileKind::folder && values::isProfileName(entry.name) && entry.name != "main" &&
        hasProfile(path, entry.name)) {
      names.push_back(entry.name);
    }
  }
  return names;
}

// Gathers profiles for list(). The sources must be added in the order of load(), since a name that
// is already there keeps later ones out.
class Listing {
 public:
  std::vector<Profile> take() && { return std::move(found_); }

  void add(Loaded<std::optional<Profile>> profile) {
    if (profile && *profile) found_.push_back(std::move(**profile));
  }
  void addFolder(const std::string& path, ProfileSource source, const std::optional<std::string>& root) {
    for (const std::string& name : namesIn(path)) {
      if (!has(name)) add(loadFolder(path, name, source, root));
    }
  }
  // A name that several mods define stands for nothing, not even for the project's profile.
  void addMods(const ModProfiles& mods) {
    std::vector<std::string> names;
    for (const mods::ContentFolder& folder : mods.folders) {
      for (std::string& name : namesIn(folder.path)) {
        if (!has(name) && std::ranges::find(names, name) == names.end()) names.push_back(std::move(name));
      }
    }
    // Each name is looked up once over all the mods, since only then does a clash show.
    for (const std::string& name : names) {
      auto profile = findInMods(mods, name);
      // The name stays blocked for the project and the built-in ones too, as load() would stop at
      // the same Problem.
      if (!profile) taken_.push_back(name);
      add(std::move(profile));
    }
  }
  void addBuiltin() {
    for (const Profile& profile : builtin) {
      if (!has(profile.name)) found_.push_back(profile);
    }
  }

 private:
  bool has(std::string_view name) const {
    return std::ranges::find(found_, name, &Profile::name) != found_.end() ||
           std::ranges::find(taken_, name) != taken_.end();
  }

  std::vector<Profile> found_;
  std::vector<std::string> taken_;
};

}  // namespace

Sources sourcesOf(const std::optional<std::string>& userHome, const std::optional<std::string>& workspace) {
  return {.homeFolder = userHome ? std::optional(resolveHomeFolder(*userHome, {"agents"})) : std::nullopt,
          .modsFolder = settings::modsInUse(userHome),
          .project = workspace};
}

Loaded<Profile> load(const Sources& sources, std::string_view name) {
  if (!values::isProfileName(name)) {
    return std::unexpected(Problem{
        .text = fmt::format("profile name '{}' must use lowercase letters, digits, '-', or '_'", name)});
  }
  // Answered before the folders, so agents/main/profile.json has no effect.
  if (name == "main") return builtin[0];
  const auto found = [&]() -> Loaded<std::optional<Profile>> {
    if (sources.homeFolder) {
      auto profile = loadFolder(*sources.homeFolder, name, ProfileSource::home, {});
      // A broken profile ends the search as well; it doesn't give way to another of the same name
      // further down.
      if (!profile || *profile) return profile;
    }
    // The temporary lives to the end of this statement, so the mods stay pinned while findInMods()
    // reads them.
    auto profile = findInMods(openMods(sources), name);
    if (!profile || *profile) return profile;
    if (sources.project)
      return loadFolder(projectFolder(*sources.project), name, ProfileSource::project, sources.project);
    return std::nullopt;
  }();
  if (!found) return std::unexpected(found.error());
  if (*found) return std::move(**found);
  // Comes after the folders, so a user, mod or project may define an "agent" of its own.
  if (name == "agent") return builtin[1];
  std::vector<std::string> names;
  for (const Profile& profile : list(sources)) names.push_back(profile.name);
  std::ranges::sort(names);
  return std::unexpected(
      Problem{.code = Error::ProfileNotFound,
              .text = fmt::format("no profile named '{}'. Profiles: {}", name, fmt::join(names, ", "))});
}

Loaded<std::optional<Profile>> loadFromMod(const std::string& modsFolder, std::string_view mod,
                                           std::string_view name) {
  // Without home and project only the mods are opened. As no clash is looked for, a name that two
  // mods share can still be loaded here.
  const ModProfiles mods = openMods({.homeFolder = {}, .modsFolder = modsFolder, .project = {}});
  const auto folder = std::ranges::find(mods.folders, mod, &mods::ContentFolder::mod);
  if (folder == mods.folders.end()) return std::nullopt;
  return loadFromFolder(*folder, name);
}

std::vector<Profile> list(const Sources& sources) {
  Listing listing;
  if (sources.homeFolder) listing.addFolder(*sources.homeFolder, ProfileSource::home, {});
  listing.addMods(openMods(sources));
  if (sources.project)
    listing.addFolder(projectFolder(*sources.project), ProfileSource::project, sources.project);
  listing.addBuiltin();
  return std::move(listing).take();
}

}  // namespace tarv::profiles
