/*
 * Opens the user's session store step by step from folder handles: home, then sessions, then v2.
 * Writers go through root, which makes what is missing; readers go through existingRoot, which
 * makes no store and answers null when there is none. Both keep the opened folder in root_ under
 * mutex_, so they share one handle. The helpers pass on raw file errors, and the methods translate
 * them on the way out.
 */
#include "engine/sessions/store.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {
namespace {

// Tells a place that is no plain folder from ordinary file trouble, which gets its name from
// fileFailure.
Error storeFolderFailure(Error error) {
  bool unsafe = error == Error::DurablePathUnsafe || error == Error::SymLinkLoop || error == Error::NotDir;
  return unsafe ? Error::SessionPathUnsafe : fileFailure(error);
}

constexpr fs::OpenOptions asFolder{.folder = true, .followLinks = false};

// Who keeps the sessions on another disk links the folder. What the link leads to is not ours to make
// private: it serves where nobody else can write.
Result<fs::Folder> followLink(const fs::Folder& home) {
  // The check of owner and write access reads the opened folder, not the path, so the folder
  // returned is the one that was checked.
  fs::Folder linked = TRY(fs::open(home, "sessions", {.folder = true}));
  const fs::FileInfo info = TRY(fs::statFile(linked));
  if (!info.ours || info.othersCanWrite()) return fail(Error::DurablePathUnsafe);
  return linked;
}

// A failed lookup counts as no link, so in makeRoot a missing folder goes on to ensureFolder and
// gets made.
bool isLinked(const fs::Folder& home) {
  const auto info = fs::statPath(home, "sessions");
  return info && info->isLink();
}

// Below it a link is refused.
Result<fs::Folder> ensureFolder(const fs::Folder& parent, std::string_view name) {
  auto folder = fs::open(parent, name, asFolder);
  if (!folder && folder.error() == Error::FileNotFound) return durable::openPrivateDir(parent, name);
  if (folder) TRY(fs::makePrivate(*folder));
  return folder;
}

Result<fs::Folder> makeRoot(const std::string& userHome) {
  HomeDir home = TRY(HomeDir::open(userHome, HomeDir::Access::own));
  fs::Folder sessions =
      TRY(isLinked(home.folder) ? followLink(home.folder) : ensureFolder(home.folder, "sessions"));
  return ensureFolder(sessions, "v2");
}

Result<fs::Folder> openSessions(const std::string& userHome) {
  HomeDir home = TRY(HomeDir::open(userHome, HomeDir::Access::repair));
  if (!home) return fail(Error::FileNotFound);
  return isLinked(home.folder) ? followLink(home.folder) : fs::open(home.folder, "sessions", asFolder);
}

Result<fs::Folder> openRoot(const std::string& userHome) {
  return fs::open(TRY(openSessions(userHome)), "v2", asFolder);
}

}  // namespace

Result<const fs::Folder*> SessionStore::root() {
  std::scoped_lock lock(mutex_);
  // A failure leaves root_ empty, so the next call tries again.
  if (!root_) {
    auto made = makeRoot(userHome_);
    if (!made) return fail(storeFolderFailure(made.error()));
    root_ = std::move(*made);
  }
  return &root_;
}

Result<const fs::Folder*> SessionStore::existingRoot() {
  std::scoped_lock lock(mutex_);
  if (root_) return &root_;
  auto found = openRoot(userHome_);
  // Null is not remembered: a store made later is found by the next call.
  if (!found && found.error() == Error::FileNotFound) return nullptr;
  if (!found) return fail(storeFolderFailure(found.error()));
  root_ = std::move(*found);
  return &root_;
}

Result<std::optional<fs::Folder>> SessionStore::previousStore() const {
  auto folder = fs::ifExists(openSessions(userHome_));
  if (!folder) return fail(storeFolderFailure(folder.error()));
  return folder;
}

Result<std::optional<fs::Folder>> SessionStore::sessionFolder(std::string_view id) {
  // The id is used as a folder name below, so it is checked before anything is opened.
  if (!isSessionId(id)) return fail(Error::InvalidArgument);
  const fs::Folder* root = TRY(existingRoot());
  if (!root) return std::nullopt;
  auto folder = fs::ifExists(fs::open(*root, id, {.folder = true, .followLinks = false}));
  if (!folder) return fail(storeFolderFailure(folder.error()));
  return folder;
}

bool SessionStore::updateIndex(const IndexedSession& entry) {
  // Makes the store when it is missing; failing to open it and failing to append are traced alike.
  auto folder = root();
  Result<> written = folder ? index_.append(**folder, entry) : fail(folder.error());
  if (!written)
    log::trace("session", "event=index_stale session={} error={}", entry.id, errorName(written.error()));
  return written.has_value();
}

std::string SessionStore::path() const {
  return resolveHomeFolder(userHome_, {"sessions", "v2"});
}

}  // namespace tarv::sessions
