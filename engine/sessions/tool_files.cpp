/*
 * Finds, copies and deletes the folder of tool files that belongs to a session's id.
 */
#include "engine/sessions/tool_files.h"

#include "engine/base/files/copy_folder.h"
#include "engine/base/files/home.h"
#include "engine/base/system/trace.h"

namespace tarv::sessions {
std::string toolFolder(const SessionStore& store, std::string_view id) {
  return resolveHomeFolder(store.userHome(), {"terminal", id});
}

bool copyToolFiles(const SessionStore& store, const std::string& from, const std::string& to) {
  const auto source = fs::ifExists(fs::openDir(fs::here, toolFolder(store, from)));
  // Without a source folder there is nothing to copy, which counts as success; a folder that can't
  // be opened gives false.
  if (!source || !*source) return source.has_value();
  const std::string target = toolFolder(store, to);
  const auto copy = fs::makePathRecursive(target) ? fs::openDir(fs::here, target) : fail(Error::WriteFailed);
  // The target is made private before the first file arrives in it.
  if (!copy || !fs::makePrivate(*copy)) return false;
  bool complete = true;
  const auto skip = [&](const std::string& path, Error error) {
    log::trace("session", "event=tool_file_left_out path={} error={}", path, errorName(error));
    complete = false;
    return true;
  };
  // The copy must stand left of `complete`, which the callback may still set to false while it
  // runs.
  return fs::copyFolder(**source, *copy, {.isPrivate = true, .flush = false, .skips = skip}) && complete;
}

Result<> removeToolFiles(const SessionStore& store, const std::string& id) {
  return fs::deleteTree(fs::here, toolFolder(store, id));
}

}  // namespace tarv::sessions
