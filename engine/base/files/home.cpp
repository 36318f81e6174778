/*
 * Finds the home folder's path and opens it with the privacy that the caller's access asks for.
 * The override is one string for the process: useEnvironment checks TARV_HOME and stores it, and
 * path building and messages read it from there. HomeDir::open builds the path, opens or creates
 * the folder, has keepPrivate check its mode and only then hands out the handle. The string has no
 * lock, so it must be set before other threads read it.
 */
#include "engine/base/files/home.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/io.h"
#include "engine/base/system/env.h"

namespace tarv {

namespace home {
namespace {

// Built on first use, so it doesn't depend on the order in which globals start. override() gives
// out a view into it, which the next setOverride makes stale.
std::string& overridden() {
  static std::string path;
  return path;
}

// Tarv keeps its folder private, which would lock others out of what they use.
bool isShared(const std::string& home, const fs::FileInfo& info) {
  // The mask keeps the bits of group and others: 0700 gives 0, so nobody else loses anything,
  // while 0755 leaves 055 and the checks go on.
  if ((info.mode & 077) == 0) return false;
  // Either name marks a folder that the engine uses already, so it isn't taken for somebody
  // else's.
  if (fs::exists(fs::here, home + "/settings.json") || fs::exists(fs::here, home + "/sessions")) return false;
  const auto folder = fs::openDir(fs::here, home);
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  // A folder that can't be listed counts as shared; an empty one doesn't.
  return !entries || !entries->empty();
}

}  // namespace

void setOverride(std::string path) {
  overridden() = std::move(path);
}

std::optional<std::string_view> override() {
  if (overridden().empty()) return std::nullopt;
  return overridden();
}

std::string_view useEnvironment() {
  // "/srv/agent//" becomes "/srv/agent". For "/" nothing is found, and npos + 1 wraps to 0, which
  // gives the empty text that is refused as the root folder below.
  const auto withoutEndingSlashes = [](std::string_view path) {
    return path.substr(0, path.find_last_not_of('/') + 1);
  };
  const std::string_view value = env::get("TARV_HOME").value_or("");
  if (value.empty()) return {};
  if (!value.starts_with('/')) return "TARV_HOME must be an absolute path";
  const std::string home(withoutEndingSlashes(value));
  if (home.empty()) return "TARV_HOME can't be the root folder";
  if (home == withoutEndingSlashes(env::get("HOME").value_or("")))
    return "TARV_HOME can't be your home folder; tarv keeps its folder private";
  // The added slash makes the system insist on a folder, so a plain file answers NotDir. A missing
  // folder is no objection, since it is made further down.
  const auto info = fs::statTarget(fs::here, home + "/");
  if (!info && info.error() == Error::NotDir)
    return "TARV_HOME must name a folder, but it or a folder above it is a file";
  if (info && isShared(home, *info))
    return "TARV_HOME names a folder with files that other users can reach; name a new one, or take their "
           "access "
           "away (chmod 700)";
  // A folder above it that can't be made shows when the home folder is first used.
  (void)fs::makePathRecursive(*paths::parent(home));
  setOverride(home);
  return {};
}

std::string_view homeWord() {
  return override() ? "$TARV_HOME" : "~/.tarv";
}

}  // namespace home

namespace fs {

std::string abbreviateHome(std::string_view text) {
  constexpr std::string_view usual = "~/.tarv";
  std::string shown(text);
  if (!home::override()) return shown;
  // The search goes on behind the inserted word, so replaced text isn't searched again.
  for (std::size_t at = 0; (at = shown.find(usual, at)) != shown.npos; at += home::homeWord().size()) {
    shown.replace(at, usual.size(), home::homeWord());
  }
  return shown;
}

}  // namespace fs

std::string resolveHomeFolder(std::string_view userHome, std::initializer_list<std::string_view> parts) {
  auto engineHome = home::override();
  // The override stands for the whole folder, so ".tarv" is added only to the user's home.
  std::string path = engineHome ? std::string(*engineHome) : paths::join({userHome, ".tarv"});
  for (auto part : parts) path = paths::join({path, part});
  return path;
}

Result<HomeDir> HomeDir::open(std::string_view userHome, Access access) {
  auto& io = runtime::io();
  std::string path = resolveHomeFolder(userHome);
  HomeDir home{.path = path, .access = access};
  auto opened = io.open(fs::here, path, {.folder = true, .followLinks = false});
  if (!opened && opened.error() == Error::FileNotFound) {
    // Only `own` creates. The others get the path with no open folder, which makes the HomeDir
    // false.
    if (access != Access::own) return home;
    fs::Folder above = TRY(io.open(fs::here, paths::parent(path).value_or("/"), {.folder = true}));
    opened = durable::openPrivateDir(above, paths::name(path));
  }
  if (!opened) {
    // Both errors mean that something other than a real folder has the name or stands above it.
    bool unsafe = opened.error() == Error::SymLinkLoop || opened.error() == Error::NotDir;
    return fail(unsafe ? Error::DurablePathUnsafe : opened.error());
  }

  home.repaired = TRY(keepPrivate(*opened, access));
  // Asked of the open handle, so the path is that of the folder just checked. It must come before
  // the move, which empties `opened`.
  home.path = TRY(io.realPath(*opened, ""));
  home.folder = std::move(*opened);
  return home;
}

Result<bool> HomeDir::keepPrivate(const fs::File& file, Access access) {
  const fs::FileInfo info = TRY(runtime::io().stat(file));
  if (info.isPrivate()) return false;
  // A reader can live with a mode that can't be changed as long as others can't write; `own` never
  // takes this way out.
  if (access != Access::own && (info.readOnly() || (!info.othersCanWrite() && fs::isFrozen(file))))
    return false;
  if (access == Access::read) return fail(Error::PrivateStatePermissionsUnsupported);
  TRY(fs::makePrivate(file));
  // `info` dates from before the change: 0777 answers true, 0755 false, though both are private
  // now.
  return info.othersCanWrite();
}

}  // namespace tarv
