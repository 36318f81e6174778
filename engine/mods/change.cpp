/*
 * Installs, updates, switches and removes mods by moving links, not files: each copy sits in
 * `.store` under the mod's name and a fresh id, and a link in the mods folder leads to it. stage()
 * copies a source into a private folder; addMod() and updateMod() then take the mod's lock in
 * begin(), rename that folder into the store and turn the link to it. finish() deletes copies that
 * no link leads to and nobody reads. The lock has to be held from the look at the links until the
 * mod's own copies are pruned.
 */
#include "engine/mods/change.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/copy_folder.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/io.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/mods/layout.h"
#include "engine/mods/source.h"
#include "native/paths.h"

namespace tarv::mods {
namespace {

constexpr std::string_view stagesFolder = ".fetch";

// Of one mod: nobody else changes it meanwhile.
struct Change {
  fs::Folder folder;
  fs::LockFile lock;
  // As begin() found them under the lock; the later steps go by this and do not look again.
  Links links;
  std::string name;

  // Relies on begin(): one of the two links is there, except while adding, when link() uses the
  // bare name instead.
  std::string link() const { return links.on ? name : disabledLinkName(name); }
};

// Tells a lock that is still taken after `limitMs` from a failure of the system: the first becomes
// a refusal, the second keeps its error.
Changed<fs::LockFile> lockMod(const fs::Folder& folder, std::string_view name, std::int64_t limitMs) {
  const fs::Folder locks = TRY(openLocks(folder));
  auto lock = fs::acquireLockFile(locks, name, limitMs);
  if (lock) return std::move(*lock);
  return std::unexpected(lock.error() == Error::LockBusy ? ModFailure(ModRefusal::busy) : lock.error());
}

// The name is checked before it becomes part of a path, and the links are read only once the lock
// is held, or another change could slip in between. Adding creates the mods folder; for the other
// changes a missing folder just means that the mod is not installed.
Changed<Change> begin(const std::string& modsPath, std::string_view name, bool adds) {
  if (!isValidName(name)) return std::unexpected(ModRefusal::invalidName);
  if (adds) TRY(fs::makePathRecursive(modsPath));
  auto folder = TRY(fs::ifExists(fs::openDir(fs::here, modsPath)));
  if (!folder) return std::unexpected(ModRefusal::notInstalled);
  fs::LockFile lock = TRY(lockMod(*folder, name, 2000));
  const Links links = TRY(findLinks(*folder, name));
  if (links.on && links.off) return std::unexpected(ModRefusal::bothLinks);
  const bool installed = links.on || links.off;
  if (adds && installed) return std::unexpected(ModRefusal::alreadyInstalled);
  if (!adds && !installed) return std::unexpected(ModRefusal::notInstalled);
  return Change{std::move(*folder), std::move(lock), links, std::string(name)};
}

// Deletes a copy that nobody reads.
void dropCopy(const fs::Folder& store, const fs::Folder& pins, const std::string& copy) {
  // A reader holds the pin, so with a limit of 0 a copy in use is passed over at once and left to
  // a later prune. The pin file goes last, and only if the copy is gone.
  const auto pin = fs::acquireLockFile(pins, copy, 0);
  if (!pin) return;
  const auto dropped = fs::deleteTree(store, copy);
  if (dropped) (void)fs::deleteFile(pins, copy);
  log::trace("mods", "event=copy_dropped copy={} error={}", copy, dropped ? "" : errorName(dropped.error()));
}

// Deletes what no link of the mod leads to any more. Its lock is held.
Result<> prune(const fs::Folder& folder, const std::string& name) {
  // Both links are asked, so the copy stays whether the mod is on or off.
  std::vector<std::string> kept;
  for (const std::string& link : {name, disabledLinkName(name)}) {
    const auto target = fs::readLink(folder, link);
    const auto id = target ? idOfTarget(*target, name) : std::nullopt;
    if (id) kept.push_back(copyName(name, *id));
  }
  const auto store = TRY(fs::ifExists(fs::openDir(folder, ".store")));
  const fs::Folder pins = TRY(openPins(folder));
  // idOfCopy() ties an entry to this mod: copies of other mods, whose locks are not held here, are
  // left alone.
  const auto isLeft = [&](const fs::Entry& entry) {
    return idOfCopy(entry.name, name) && std::ranges::find(kept, entry.name) == kept.end();
  };
  if (store) {
    for (const fs::Entry& entry : TRY(fs::list(*store))) {
      if (isLeft(entry)) dropCopy(*store, pins, entry.name);
    }
  }
  // Pins whose copy is already gone, as when a run ended between the two deletions in dropCopy().
  for (const fs::Entry& entry : TRY(fs::list(pins))) {
    if (isLeft(entry) && !(store && fs::exists(*store, entry.name)) &&
        fs::acquireLockFile(pins, entry.name, 0))
      (void)fs::deleteFile(pins, entry.name);
  }
  // Links that link() made but never renamed into place. The rest of the name has to be an id, so
  // that nothing else that begins alike is deleted.
  const std::string begun = fmt::format(".{}.link-", name);
  for (const fs::Entry& entry : TRY(fs::list(folder))) {
    if (entry.name.starts_with(begun) && isId(std::string_view(entry.name).substr(begun.size())))
      (void)fs::deleteFile(folder, entry.name);
  }
  return {};
}

// Copies that were still read when their mod was removed.
Result<> pruneRemoved(const fs::Folder& folder) {
  const auto store = TRY(fs::ifExists(fs::openDir(folder, ".store")));
  if (!store) return {};
  for (const fs::Entry& entry : TRY(fs::list(*store))) {
    // The last dash parts name from id: `my-mod-` followed by an id gives `my-mod`.
    const std::size_t dash = entry.name.rfind('-');
    if (dash == std::string::npos || !isId(std::string_view(entry.name).substr(dash + 1))) continue;
    const std::string name = entry.name.substr(0, dash);
    if (!isValidName(name)) continue;
    // Waits for nobody: a mod that is being changed is pruned by that change. The links are read
    // under the lock, since a copy that has just entered the store has no link yet and would look
    // removed.
    const auto lock = lockMod(folder, name, 0);
    const auto links = findLinks(folder, name);
    if (lock && links && !links->on && !links->off) (void)prune(folder, name);
  }
  return {};
}

// By now the links are as they will be, so a failed pruning is traced and not reported. The lock
// is released before pruneRemoved(), which takes the locks of mods one by one and may come to this
// one too.
Changed<void> finish(Change change) {
  const Result<> pruned = prune(change.folder, change.name);
  change.lock.release();
  const Result<> others = pruned ? pruneRemoved(change.folder) : pruned;
  if (!others) log::trace("mods", "event=prune_failed error={}", errorName(others.error()));
  return {};
}

// The copy takes its place in the store; the id that it got.
Changed<std::string> store(const Change& change, StagedMod& mod, std::string_view record) {
  constexpr int attempts = 8;
  const fs::Folder staged = TRY(fs::openDir(fs::here, mod.path()));
  // Written while the copy is still staged, so that a copy in the store has its record from the
  // start.
  TRY(durable::writeFileAtomic(staged, sourceRecordName, record));
  const fs::Folder store = TRY(durable::openPrivateDir(change.folder, ".store"));
  for (int i = 0; i < attempts; ++i) {
    std::string id = newId();
    // `false` keeps the rename from replacing anything: a taken name is an error, and another id
    // is tried, eight in all. Afterwards the staged path is gone, so ~StagedMod() finds nothing to
    // delete.
    const auto moved = runtime::io().rename(fs::here, mod.path(), store, copyName(change.name, id), false);
    if (!moved && moved.error() == Error::PathAlreadyExists) continue;
    TRY(moved);
    (void)fs::sync(store);
    return id;
  }
  return std::unexpected(Error::VersionTokenCollision);
}

// Leaves the old copy in place, whatever goes wrong.
Changed<void> link(const Change& change, const std::string& id) {
  auto& io = runtime::io();
  const std::string target = linkTarget(change.name, id);
  const std::string begun = fmt::format(".{}.link-{}", change.name, id);
  // The new link is made under a name of its own and then renamed, so an update swaps old for new
  // in one step.
  TRY(io.makeLink(target, change.folder, begun));
  const bool updates = change.links.on || change.links.off;
  // An update replaces the link that is there, so a disabled mod stays disabled. Adding replaces
  // nothing, and a name taken meanwhile becomes a refusal.
  const auto done =
      io.rename(change.folder, begun, change.folder, updates ? change.link() : change.name, updates);
  if (!done) {
    (void)fs::deleteFile(change.folder, begun);
    if (done.error() == Error::PathAlreadyExists) return std::unexpected(ModRefusal::alreadyInstalled);
    return std::unexpected(done.error());
  }
  (void)fs::sync(change.folder);
  return {};
}

Changed<void> install(Change change, StagedMod mod, std::string_view record) {
  // If this fails, `mod` still owns the stage and deletes it on return.
  const std::string id = TRY(store(change, mod, record));
  const Changed<void> linked = link(change, id);
  (void)finish(std::move(change));  // also takes away a copy that got no link
  return linked;
}

// Nothing but files and folders comes in, and none of git's own.
Changed<void> copyMod(const fs::Folder& source, const fs::Folder& target) {
  // store() writes its record under this very name.
  if (fs::exists(source, sourceRecordName)) return std::unexpected(ModRefusal::reservedSourceFile);
  const auto copied = fs::copyFolder(
      source, target,
      {.mostFiles = 4096, .mostBytes = 64u << 20, .takes = [](const auto& path) { return path != ".git"; }});
  if (copied) return {};
  // Errors that come from what the source holds become refusals; the rest stay errors of the
  // system.
  switch (copied.error()) {
    case Error::SymLinkLoop:
    case Error::NotDir:
      return std::unexpected(ModRefusal::symlink);
    case Error::DurablePathUnsafe:
      return std::unexpected(ModRefusal::specialFile);
    case Error::TooDeep:
    case Error::TooMany:
    case Error::StreamTooLong:
      return std::unexpected(ModRefusal::limitsExceeded);
    default:
      return std::unexpected(copied.error());
  }
}

// Stages that a tarv which was killed has left.
void clearLeft(const fs::Folder& stages) {
  // In nanoseconds: 3,600 seconds times 1,000,000,000. A younger stage may still be in use, so one
  // modified 59 minutes ago stays and one of 61 minutes goes.
  constexpr std::int64_t hour = 3'600'000'000'000;
  const auto entries = fs::list(stages);
  if (!entries) return;
  for (const fs::Entry& entry : *entries) {
    const auto info = fs::statPath(stages, entry.name);
    if (info && runtime::io().now() - info->modifiedNs > hour) (void)fs::deleteTree(stages, entry.name);
  }
}

}  // namespace

// The path held so far passes to `other`, whose destructor then deletes that stage.
StagedMod& StagedMod::operator=(StagedMod&& other) noexcept {
  std::swap(path_, other.path_);
  return *this;
}

StagedMod::~StagedMod() {
  // A moved-from object has an empty path, so a stage is deleted by its last owner alone.
  if (!path_.empty()) (void)fs::deleteTree(fs::here, path_);
}

Result<StagedMod> makeStage(const std::string& modsPath) {
  TRY(fs::makePathRecursive(modsPath));
  const fs::Folder folder = TRY(fs::openDir(fs::here, modsPath));
  const fs::Folder stages = TRY(durable::openPrivateDir(folder, stagesFolder));
  clearLeft(stages);
  const std::string id = newId();
  TRY(fs::makeDir(stages, id, 0700));
  return StagedMod(paths::join({modsPath, stagesFolder, id}));
}

Changed<StagedMod> stage(const std::string& modsPath, const fs::Folder& source) {
  // Owned from here on: if the copying fails halfway, the destructor takes away what was written.
  StagedMod mod = TRY(makeStage(modsPath));
  const fs::Folder target = TRY(fs::openDir(fs::here, mod.path()));
  TRY(copyMod(source, target));
  return mod;
}

Changed<void> addMod(const std::string& modsPath, std::string_view name, StagedMod mod,
                     std::string_view record) {
  Change change = TRY(begin(modsPath, name, true));
  return install(std::move(change), std::move(mod), record);
}

Changed<void> updateMod(const std::string& modsPath, std::string_view name, StagedMod mod,
                        std::string_view record) {
  Change change = TRY(begin(modsPath, name, false));
  return install(std::move(change), std::move(mod), record);
}

Changed<void> enableMod(const std::string& modsPath, std::string_view name, bool enable) {
  Change change = TRY(begin(modsPath, name, false));
  // Asking for the state that the mod is already in succeeds without a rename, though it still
  // prunes.
  if (change.links.on.has_value() != enable) {
    const std::string off = disabledLinkName(name);
    TRY(runtime::io().rename(change.folder, enable ? off : change.name, change.folder,
                             enable ? change.name : off, false));
  }
  return finish(std::move(change));
}

Changed<void> removeMod(const std::string& modsPath, std::string_view name) {
  Change change = TRY(begin(modsPath, name, false));
  // The link goes first: if the process ends here, the copy merely has no link, and a later
  // pruneRemoved() can find it.
  TRY(fs::deleteFile(change.folder, change.link()));
  return finish(std::move(change));
}

}  // namespace tarv::mods
