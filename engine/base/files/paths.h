// Paths as users and models write them, turned into real ones that are known to lie where they may.
#pragma once

#include "engine/base/error.h"
#include "native/file.h"
#include "native/paths.h"

namespace tarv::fs {

// Absolute and without links. A missing file is FileNotFound.
Result<std::string> realPath(std::string_view path);
// The same below an open folder; an empty name gives the folder's own path. Any failure is FileNotFound.
Result<std::string> realPathAt(const native::Handle& folder, std::string_view name);
// Also checks that it is a folder: NotDir.
Result<std::string> realPathOfFolder(std::string_view path);

enum class PathForm : std::uint8_t { absolute, homeRelative, relative };
struct UserPath {
  PathForm form;
  std::string_view rest;  // home-relative: what follows "~"; else the whole text
};
// "~name" is InvalidPath.
Result<UserPath> classifyUserPath(std::string_view path);

// The absolute real path of what a model or user named, from `root` when it is relative. Links may lead
// anywhere: what may be done there is judged by the real path. With `mayBeMissing`, names that don't exist
// yet follow the real path of the nearest folder that does. Errors: WorkspaceUnavailable for an empty root,
// HomeNotSet, InvalidPath, FileNotFound ...
Result<std::string> resolveToolPath(std::string_view root, std::string_view path,
                                    std::optional<std::string_view> home, bool mayBeMissing);
// The same for an absolute path that may be missing.
Result<std::string> resolveMissingTail(std::string_view path);
// Where a link points, made absolute; nothing when the path is no link or is missing.
Result<std::optional<std::string>> readLinkTarget(std::string_view path);

// Opens the folder at an absolute path, refusing a link anywhere on the way (NotDir, SymLinkLoop).
Result<native::Handle> checkPathComponents(std::string_view path);
// Why that was refused: "it is a link, which tarv does not follow", naming the link when it stands further
// up.
std::string linkRefusalText(std::string_view path, Error error);

}  // namespace tarv::fs
