/*
 * Turns paths as users and tools write them into real ones, also where the end of the path doesn't
 * exist yet. The central step climbs from the full path to the nearest part that exists, lets the
 * system resolve that part and joins the missing rest to it. Dangling links met on the way are
 * read and followed by hand, because the system can't resolve them. Two further functions deal
 * with paths that may hold no links: one walks them folder by folder, the other words the refusal.
 */
#include "engine/base/files/paths.h"

#include "engine/base/files/io.h"

namespace tarv::fs {

using runtime::io;

namespace {

constexpr int maxLinks = 16;  // dangling links followed one after another

// Goes from a path up to the first thing that exists. `onMissing` sees each name that doesn't.
struct Existing {
  std::string real;
  std::string_view missing;  // the rest of the path
};
template <class OnMissing>
Result<Existing> nearestExisting(std::string_view path, OnMissing onMissing) {
  // `current` is always a beginning of `path`, so its length marks where the rest starts. With
  // only /a there, /a/b/c tries /a/b/c, /a/b and /a, and ends with "/b/c" missing.
  for (std::string_view current = path;;) {
    auto real = realPath(current);
    if (real) return Existing{std::move(*real), path.substr(current.size())};
    // Only a missing name leads further up; denied access or a link loop ends the search.
    if (real.error() != Error::FileNotFound) return fail(real.error());
    TRY(onMissing(current));
    auto above = paths::parent(current);
    if (!above) return fail(Error::FileNotFound);
    current = *above;
  }
}

Result<std::string> joined(const Existing& existing) {
  // Something is to lie below the existing part, so that part has to open as a folder.
  if (!existing.missing.empty()) TRY(realPathOfFolder(existing.real));
  return paths::join({existing.real, existing.missing});
}

Result<std::string> resolveMissingTail(std::string_view path, int depth) {
  // The first call has depth 0, so 16 links may be followed and the 17th fails.
  if (depth > maxLinks) return fail(Error::SymLinkLoop);
  std::optional<std::string> elsewhere;
  auto existing = TRY(nearestExisting(path, [&](std::string_view missing) -> Result<> {
    // Names come deepest first and the first dangling link wins. With /w/link leading to a missing
    // /new, the path /w/link/x becomes /new/x.
    if (elsewhere) return {};
    if (auto target = TRY(readLinkTarget(missing)))
      elsewhere = paths::join({*target, path.substr(missing.size())});
    return {};
  }));
  // Starts again from the top, since the new path may hold dangling links of its own.
  return elsewhere ? resolveMissingTail(paths::resolve({*elsewhere}), depth + 1) : joined(existing);
}

}  // namespace

Result<std::string> realPath(std::string_view path) {
  // Caught here because realPathAt uses an empty name for the folder itself.
  if (path.empty()) return fail(Error::FileNotFound);
  return io().realPath(native::currentFolder, path);
}

Result<std::string> realPathAt(const native::Handle& folder, std::string_view name) {
  auto real = io().realPath(folder, name);
  // Denied access keeps its name; every other failure is reported as a missing file.
  const bool closed = !real && (real.error() == Error::AccessDenied || real.error() == Error::PermissionDenied);
  return real || closed ? real : fail(Error::FileNotFound);
}

Result<std::string> realPathOfFolder(std::string_view path) {
  auto folder = TRY(io().open(native::currentFolder, path, {.access = native::Access::pass, .folder = true}));
  return realPathAt(folder, "");
}

Result<UserPath> classifyUserPath(std::string_view path) {
  if (paths::isAbsolute(path)) return UserPath{PathForm::absolute, path};
  if (!path.starts_with('~')) return UserPath{PathForm::relative, path};
  path.remove_prefix(1);
  // "~" and "~/x" pass, with "" and "/x" as the rest. "~bob/x" is refused, as other users' homes
  // aren't looked up.
  if (!path.empty() && path.front() != '/') return fail(Error::InvalidPath);
  return UserPath{PathForm::homeRelative, path};
}

Result<std::string> resolveToolPath(std::string_view root, std::string_view path,
                                    std::optional<std::string_view> home, bool mayBeMissing) {
  if (path.empty()) return fail(Error::InvalidPath);
  const UserPath user = TRY(classifyUserPath(path));
  std::string candidate = paths::resolve({root, path});
  if (user.form == PathForm::homeRelative) {
    if (!home) return fail(Error::HomeNotSet);
    if (!paths::isAbsolute(*home)) return fail(Error::InvalidPath);
    candidate = paths::resolve({paths::join({*home, user.rest})});
  }
  // Only a relative path needs the root; absolute ones and those under the home folder work
  // without it.
  if (user.form == PathForm::relative && root.empty()) return fail(Error::WorkspaceUnavailable);
  return mayBeMissing ? resolveMissingTail(candidate) : realPath(candidate);
}

Result<std::string> resolveMissingTail(std::string_view path) {
  return resolveMissingTail(path, 0);
}

Result<std::optional<std::string>> readLinkTarget(std::string_view path) {
  auto info = io().statAt(native::currentFolder, path, false);
  // A missing name gives no value, just like something that isn't a link, so callers can ask about
  // names that may not exist.
  if (!info && info.error() != Error::FileNotFound) return fail(info.error());
  if (!info || !info->isLink()) return std::nullopt;
  std::string target = TRY(io().readLink(native::currentFolder, path));
  auto folder = paths::parent(path);
  if (!folder) return fail(Error::PathOutsideWorkspace);
  // A relative target counts from the link's own folder: "new" in /w/link means /w/new.
  if (!paths::isAbsolute(target)) target = paths::join({*folder, target});
  // ".." goes up from where a link before it leads, so that the system must follow what exists.
  auto existing = nearestExisting(target, [](std::string_view) { return Result<>(); });
  // If even the existing part can't be found, ".." is worked out on the text alone.
  return existing ? paths::resolve({paths::join({existing->real, existing->missing})})
                  : paths::resolve({target});
}

Result<native::Handle> checkPathComponents(std::string_view path) {
  if (!paths::isAbsolute(path)) return fail(Error::InvalidPath);
  // Each folder is opened inside the one before it and without following links, so a link at any
  // level stops the walk. Only the last is opened for reading.
  native::Handle folder = TRY(io().open(native::currentFolder, "/", {.access = native::Access::pass}));
  std::string_view rest = path;
  for (;;) {
    // Skips repeated slashes. At the end of the path the search gives npos, which min cuts to what
    // is left.
    rest.remove_prefix(std::min(rest.find_first_not_of('/'), rest.size()));
    std::string_view entry = rest.substr(0, rest.find('/'));
    rest.remove_prefix(entry.size());
    bool last = rest.find_first_not_of('/') == rest.npos;
    // Empty only when the path is nothing but slashes, since otherwise the walk has returned at
    // its last name.
    if (entry.empty())
      entry = "/";
    else if (!paths::isEntryName(entry))
      return fail(Error::InvalidPath);
    folder = TRY(io().open(folder, entry,
                           {.access = last ? native::Access::read : native::Access::pass,
                            .folder = true,
                            .followLinks = false}));
    if (last) return folder;
  }
}

std::string linkRefusalText(std::string_view path, Error error) {
  // Opening a link as a folder without following it can fail with either error, so the path is
  // searched for the link to blame.
  if (error == Error::SymLinkLoop || error == Error::NotDir) {
    for (std::size_t end = path.find_first_not_of('/'); end < path.size();) {
      // Looks at growing beginnings of the path, "/a" and then "/a/b", and names the first that is
      // a link. The whole path is called "it", as the caller's message is expected to name it.
      end = std::min(path.find('/', end), path.size());
      std::string_view prefix = path.substr(0, end);
      auto info = io().statAt(native::currentFolder, prefix, false);
      if (info && info->isLink()) {
        std::string subject = end == path.size() ? "it" : std::string(prefix);
        return subject + " is a link, which tarv does not follow";
      }
      end = std::min(path.find_first_not_of('/', end), path.size());
    }
  }
  return std::string(errorName(error));
}

}  // namespace tarv::fs
