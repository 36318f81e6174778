/*
 * Reads which mods there are and what state each is in. listEntries() gathers the names from the
 * folder and findEntry() is given one; both look up the links and leave the rest to readEntry(),
 * which fills in either the manifest or the problem that stands in its way. A broken mod is thus
 * still an entry, while an error means that the folder or the links could not be read.
 */
#include "engine/mods/entries.h"

#include <algorithm>

#include "engine/mods/layout.h"

namespace tarv::mods {
namespace {

// Several kinds fold into one problem; readEntry() keeps the whole failure beside it.
ModEntryProblem problemOf(const ModManifestFailure& failure) {
  using Kind = ModManifestFailure::Kind;
  switch (failure.kind) {
    case Kind::folderMissing:
      return ModEntryProblem::linkBroken;
    case Kind::manifestMissing:
      return ModEntryProblem::manifestMissing;
    case Kind::tooLarge:
    case Kind::invalid:
      return ModEntryProblem::manifestUnreadable;
    case Kind::nameMismatch:
      return ModEntryProblem::manifestNameMismatch;
    default:
      return ModEntryProblem::unreadable;
  }
}

ModEntry readEntry(const fs::Folder& folder, std::string_view name, const Links& links) {
  ModEntry entry{.name = std::string(name), .enabled = links.on.has_value()};
  // Checked first, as the name is used to build a link's name further down.
  if (!isValidName(name)) {
    entry.problem = ModEntryProblem::invalidName;
  } else if (links.on && links.off) {
    entry.problem = ModEntryProblem::bothLinks;
  } else if (links.on.value_or(fs::FileKind::link) != fs::FileKind::link ||
             links.off.value_or(fs::FileKind::link) != fs::FileKind::link) {
    // value_or() lets an absent link pass as a link, so that only what is there is judged.
    entry.problem = ModEntryProblem::notSymlink;
  } else {
    auto manifest = readManifest(folder, entry.enabled ? entry.name : disabledLinkName(name), name);
    if (manifest) {
      entry.manifest = std::move(*manifest);
    } else {
      entry.problem = problemOf(manifest.error());
      entry.failure = manifest.error();
    }
  }
  return entry;
}

}  // namespace

Result<EntryList> listEntries(const std::string& modsPath) {
  const auto folder = TRY(fs::ifExists(fs::openDir(fs::here, modsPath)));
  EntryList list;
  if (!folder) return list;
  std::vector<std::string> names;
  for (const fs::Entry& entry : TRY(fs::list(*folder))) {
    if (entry.name.starts_with('.')) continue;
    std::string_view name = entry.name;
    // `docs` and `docs.off` both give `docs`, which is then listed once.
    if (name.size() > 4 && name.ends_with(".off")) name.remove_suffix(4);
    if (std::ranges::find(names, name) == names.end()) names.emplace_back(name);
  }
  // Sorted before it is cut, so which mods remain does not depend on the order of the listing.
  std::ranges::sort(names);
  list.truncated = names.size() > mostMods;
  if (list.truncated) names.resize(mostMods);
  for (const std::string& name : names) {
    const Links links = TRY(findLinks(*folder, name));
    // A link may have gone since the folder was listed; its name is then dropped.
    if (links.on || links.off) list.entries.push_back(readEntry(*folder, name, links));
  }
  return list;
}

Result<std::optional<ModEntry>> findEntry(const std::string& modsPath, std::string_view name) {
  // An invalid name gives an entry with a problem, not an absent one, and the disk is not asked.
  if (!isValidName(name)) return ModEntry{.name = std::string(name), .problem = ModEntryProblem::invalidName};
  const auto folder = TRY(fs::ifExists(fs::openDir(fs::here, modsPath)));
  if (!folder) return std::nullopt;
  const Links links = TRY(findLinks(*folder, name));
  if (!links.on && !links.off) return std::nullopt;
  return readEntry(*folder, name, links);
}

}  // namespace tarv::mods
