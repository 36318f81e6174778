/*
 * Finds the installed mods and pins the copies they lead to, by holding a shared lock on each copy
 * while the returned objects live. scanInstalled walks the list of entries and pinByName takes one
 * name; both go through pinIn, which reads the link, and pinCopy, which locks the copy and then
 * looks whether it is still there. folderFingerprint sums up the links, so that a caller can tell
 * whether a scan is out of date. contentFolders looks into the pinned copies, so it needs a set
 * that is still alive.
 */
#include "engine/mods/installed.h"

#include <fmt/format.h>

#include "engine/base/digest/wyhash.h"
#include "engine/base/files/paths.h"
#include "engine/mods/entries.h"
#include "engine/mods/layout.h"

namespace tarv::mods {
namespace {

std::string_view problemText(ModEntryProblem problem) {
  switch (problem) {
    case ModEntryProblem::bothLinks:
      return "has both enabled and disabled links";
    case ModEntryProblem::invalidName:
      return "invalid mod name";
    case ModEntryProblem::notSymlink:
      return "mod entry is not a symbolic link";
    case ModEntryProblem::linkBroken:
      return "mod link is broken";
    case ModEntryProblem::manifestMissing:
      return "mod.json is missing";
    case ModEntryProblem::manifestUnreadable:
      return "mod.json could not be read";
    case ModEntryProblem::manifestNameMismatch:
      return "mod.json names a different mod";
    case ModEntryProblem::unreadable:
      break;
  }
  return "could not read mod";
}

// FileNotFound: the copy is gone, because the mod was changed meanwhile.
Result<PinnedMod> pinCopy(const fs::Folder& modsFolder, std::string_view name, std::string_view id,
                          std::int64_t timeoutMs) {
  const fs::Folder pins = TRY(openPins(modsFolder));
  // Shared, so that many readers can hold one copy together, while a process that deletes it takes
  // the lock for itself.
  fs::LockFile pin =
      TRY(fs::acquireLockFile(pins, copyName(name, id), timeoutMs, {.kind = native::LockKind::shared}));
  // Only now is it certain that nobody deletes the copy.
  const std::string target = linkTarget(name, id);
  const auto info = fs::statPath(modsFolder, target);
  // NotDir and SymLinkLoop mean that no copy can be reached under this name, so the next line
  // reports them as FileNotFound. Other errors, such as a refused access, keep their own code.
  if (!info && info.error() != Error::NotDir && info.error() != Error::SymLinkLoop) return fail(info.error());
  if (!info || !info->isFolder()) return fail(Error::FileNotFound);
  std::string path = TRY(fs::realPathAt(modsFolder, target));
  return PinnedMod{std::string(name), std::string(id), std::move(path), std::move(pin)};
}

// Reading the link and locking the copy are two steps, and an update can come between them. Then
// the copy is gone and the next round reads the new link.
Result<PinnedMod> pinIn(const fs::Folder& modsFolder, std::string_view name, std::int64_t timeoutMs) {
  constexpr int attempts = 8;
  for (int i = 0; i < attempts; ++i) {
    // Looked up again in each round: a mod that is removed or switched off during the retries ends
    // in FileNotFound.
    const Links links = TRY(findLinks(modsFolder, name));
    if (!links.on) return fail(Error::FileNotFound);
    if (links.off || links.on != fs::FileKind::link) return fail(Error::BadRecord);
    const auto target = TRY(fs::ifExists(fs::readLink(modsFolder, name)));
    // The link vanished after findLinks saw it; the next round finds out what stands there now.
    if (!target) continue;
    const auto id = idOfTarget(*target, name);
    if (!id) return fail(Error::BadRecord);
    // ifExists makes an empty value of FileNotFound, which leads to the next round. Other errors,
    // LockBusy among them, leave at once, so a held lock costs one timeout and not eight.
    auto mod = TRY(fs::ifExists(pinCopy(modsFolder, name, *id, timeoutMs)));
    if (mod) return std::move(*mod);
  }
  return fail(Error::LockBusy);
}

}  // namespace

Result<PinnedMod> pinByName(const std::string& modsPath, std::string_view name, std::int64_t timeoutMs) {
  // The name becomes part of paths below. A valid one has no slash and no dot, so it can't lead
  // out of the folder.
  if (!isValidName(name)) return fail(Error::BadRecord);
  return pinIn(TRY(fs::openDir(fs::here, modsPath)), name, timeoutMs);
}

Result<PinnedSet> scanInstalled(const std::string& modsPath) {
  PinnedSet set;
  const auto folder = TRY(fs::ifExists(fs::openDir(fs::here, modsPath)));
  // The fingerprint stays 0, which is also what folderFingerprint gives for a missing folder.
  if (!folder) return set;
  // Must come before the list is read. A change during the scan then leaves an old fingerprint in
  // the set, and the next comparison shows a difference; taken afterwards, it would hide the
  // change.
  set.fingerprint = folderFingerprint(modsPath);
  const EntryList list = TRY(listEntries(modsPath));
  const auto warn = [&](std::string_view mod, std::string_view problem) {
    set.warnings.push_back(fmt::format("mod {}: {}", mod, problem));
  };
  if (list.truncated) {
    set.warnings.push_back(
        fmt::format("more than {} mods are installed; extra mods were skipped.", mostMods));
  }
  for (const ModEntry& entry : list.entries) {
    if (entry.problem) {
      // A broken mod that is switched off is passed over silently.
      if (entry.enabled) warn(entry.name, problemText(*entry.problem));
      continue;
    }
    if (!entry.enabled) continue;
    // The list may be out of date by now, so pinIn looks at the link again and its verdict counts.
    auto mod = pinIn(*folder, entry.name, 2000);
    if (mod) {
      set.mods.push_back(std::move(*mod));
    } else if (mod.error() == Error::FileNotFound) {
      warn(entry.name, "was removed or disabled while loading.");
    } else if (mod.error() == Error::BadRecord) {
      warn(entry.name, "mod link is invalid.");
    } else if (mod.error() == Error::LockBusy) {
      warn(entry.name, "mod is busy and could not be pinned.");
    } else {
      return fail(mod.error());
    }
  }
  return set;
}

std::uint64_t folderFingerprint(const std::string& modsPath) {
  const auto folder = fs::openDir(fs::here, modsPath);
  // The name of the error is hashed, so a folder that can't be opened differs from a missing or
  // empty one.
  if (!folder) return folder.error() == Error::FileNotFound ? 0 : digest::wyhash(errorName(folder.error()));
  const auto entries = fs::list(*folder);
  if (!entries) return digest::wyhash(errorName(entries.error()));
  std::string links;
  for (const fs::Entry& entry : *entries) {
    // Leaves out .store and .locks: a new copy or lock changes nothing until a link leads to it.
    if (entry.name.starts_with('.')) continue;
    const auto target = fs::readLink(*folder, entry.name);
    // Neither a file name nor a link target can contain a zero byte, so it keeps "ab" to "c" apart
    // from "a" to "bc". For an entry that isn't a link, the error's name stands in the target's
    // place.
    links += entry.name + '\0' + (target ? *target : std::string(errorName(target.error()))) + '\0';
  }
  return links.empty() ? 0 : digest::wyhash(links);
}

std::vector<ContentFolder> contentFolders(const PinnedSet& set, std::string_view kind) {
  std::vector<ContentFolder> folders;
  for (const PinnedMod& mod : set.mods) {
    const std::string path = paths::join({mod.path, kind});
    // The last part of the path isn't followed, so a link named like the kind is no folder here
    // and is left out.
    const auto info = fs::statPath(fs::here, path);
    if (info && info->isFolder()) folders.push_back({mod.name, path});
  }
  return folders;
}

}  // namespace tarv::mods
