/*
 * Finds out which file a path really means and records what stands there. resolve makes the path
 * absolute with candidatePath, has links followed, picks the root to start from, and lets observe
 * note each folder on the way down and the target itself. failureText turns the errors of this
 * into names.
 */
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/tools/mutation.h"
#include "engine/tools/mutation_steps.h"

namespace tarv::workspaceTarget {
namespace {

constexpr std::size_t mostFolders = 255;

// Absolute and home paths work without a workspace; only a relative one needs it. NUL is refused
// because system calls would take it for the end of the path.
Result<std::string> candidatePath(std::string_view workspace, std::string_view path) {
  path = text::trim(path);
  if (path.empty() || path.contains('\0')) return fail(Error::InvalidPath);
  const fs::UserPath user = TRY(fs::classifyUserPath(path));
  if (user.form == fs::PathForm::absolute) return paths::resolve({path});
  if (user.form == fs::PathForm::homeRelative) {
    const auto home = env::homeDir();
    if (!home) return fail(Error::HomeNotSet);
    return paths::resolve({paths::join({*home, user.rest})});
  }
  if (workspace.empty()) return fail(Error::WorkspaceUnavailable);
  return paths::resolve({workspace, path});
}

// Notes what stands on the way from the root to the target.
Result<> observe(ApprovedTarget& target, std::string_view folders, bool mayBeMissing) {
  // Each folder is opened from the one before it, not by its full path, so the objects noted form
  // one chain that was really walked.
  fs::Folder folder = TRY(fileMutation::openFolder(fs::here, target.root));
  target.rootSeen = TRY(fileMutation::seen(folder));
  bool missing = false;
  while (!folders.empty()) {
    const std::string name(text::next(folders, '/'));
    // A leading or doubled slash gives an empty name, which is no folder.
    if (name.empty()) continue;
    if (target.folders.size() == mostFolders) return fail(Error::TooManyPathComponents);
    std::optional<SeenObject> object;
    if (!missing) {
      auto next = fileMutation::openFolder(folder, name);
      if (next) {
        folder = std::move(*next);
        object = TRY(fileMutation::seen(folder));
      } else if (next.error() == Error::FileNotFound && mayBeMissing) {
        // From here on names are noted without an object: if only "a" exists in "a/b/c", then b
        // and c have none.
        missing = true;
      } else {
        return fail(next.error());
      }
    }
    target.folders.push_back({name, object});
  }
  // The open folder is now the last one that exists, not the target's parent, so looking up the
  // name in it could find an unrelated object.
  if (missing) return {};
  auto info = fs::statPath(folder, target.name);
  if (info)
    target.seen = SeenObject{info->id, info->kind};
  else if (info.error() != Error::FileNotFound || !mayBeMissing)
    return fail(info.error());
  return {};
}

}  // namespace

Result<ApprovedTarget> resolve(std::string_view workspace, std::string_view path, bool mayBeMissing) {
  const std::string named = TRY(candidatePath(workspace, path));
  // What counts is the file that changes, wherever links lead to it.
  const std::string real = TRY(mayBeMissing ? fs::resolveMissingTail(named) : fs::realPath(named));
  // Neither the filesystem root, which has no parent, nor the workspace itself can be a target.
  const auto above = paths::parent(real);
  if (!above || real == workspace) return fail(Error::IsDir);
  const bool inside = !workspace.empty() && paths::containsPath(workspace, real);

  ApprovedTarget target;
  target.name = paths::name(real);
  target.path = real;
  target.named = named;
  target.root = inside ? workspace : "/";
  target.outsideWorkspace = !inside;
  // Passes on only the folders between root and target: with workspace "/w" and the file
  // "/w/src/a.c", above is "/w/src" and "/src" remains. Outside the workspace the root is "/", so
  // the walk covers the whole path. The min keeps substr within its range.
  TRY(observe(target, above->substr(std::min(above->size(), target.root.size())), mayBeMissing));
  return target;
}

std::optional<std::string> failureText(Error error) {
  std::string_view name;
  switch (error) {
    case Error::FileNotFound:
      name = "file_not_found";
      break;
    case Error::HomeNotSet:
      name = "home_not_set";
      break;
    case Error::InvalidPath:
      name = "invalid_path";
      break;
    case Error::WorkspaceUnavailable:
      name = "workspace_unavailable";
      break;
    case Error::TooManyPathComponents:
      name = "too_many_path_components";
      break;
    case Error::AccessDenied:
    case Error::PermissionDenied:
      name = "access_denied";
      break;
    case Error::NotDir:
      name = "not_directory";
      break;
    case Error::SymLinkLoop:
      name = "symlink_loop";
      break;
    case Error::NameTooLong:
      name = "name_too_long";
      break;
    case Error::BadPathName:
      name = "bad_path_name";
      break;
    case Error::PathAlreadyExists:
    case Error::IsDir:
      name = "path_state_changed";
      break;
    case Error::SystemResources:
    case Error::Unexpected:
    case Error::Canceled:
    case Error::ProcessFdQuotaExceeded:
    case Error::SystemFdQuotaExceeded:
      // These tell of the system's state or of a cancelled call, not of the path, so they get no
      // text.
      return std::nullopt;
    default:
      name = "filesystem_unavailable";
  }
  return "file mutation target resolution failed: " + std::string(name);
}

}  // namespace tarv::workspaceTarget
