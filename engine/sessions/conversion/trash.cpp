/*
 * Removes a folder by renaming it into a trash folder beside it and deleting it there, so that a
 * half-deleted folder never stands under its session's name. What a crash leaves in the trash is
 * deleted by a later call of emptyTrash.
 */
#include "engine/sessions/conversion/trash.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/io.h"
#include "engine/base/system/trace.h"

namespace tarv::sessions {
namespace {

constexpr std::string_view trashName = "trash+v1";  // no session can have this name

void traceLeft(const std::string& id, std::string_view reason, Error error) {
  log::trace("convert", "event=trash_failed session={} reason={} error={}", id, reason, errorName(error));
}

}  // namespace

bool moveToTrash(const fs::Folder& previous, const std::string& id, std::string_view reason) {
  const auto trash = durable::openPrivateDir(previous, trashName);
  const auto moved = trash ? [&]() -> Result<> {
    // An earlier attempt may have left a folder of this id, which would be in the way of the
    // rename.
    TRY(fs::deleteTree(*trash, id));
    TRY(fs::renameEntry(previous, id, *trash, id));
    return fs::sync(previous);
  }()
      : fail(trash.error());
  if (!moved) {
    traceLeft(id, reason, moved.error());
    // The rename may have worked and only the sync failed, so the answer depends on whether the
    // name is still there.
    return !fs::exists(previous, id);
  }
  // The folder is out of the way by now: if deleting fails, that is traced and the answer stays
  // true.
  const auto deleted = fs::deleteTree(*trash, id);
  (void)runtime::io().removeFolder(previous, trashName);  // unless something is left in it
  if (deleted)
    log::trace("convert", "event=trashed session={} reason={}", id, reason);
  else
    traceLeft(id, reason, deleted.error());
  return true;
}

void emptyTrash(const fs::Folder& previous) {
  const auto trash = fs::open(previous, trashName, {.folder = true, .followLinks = false});
  // Without a trash folder this is an error, which makes the loop below run over nothing.
  const auto entries = trash ? fs::list(*trash) : fail(trash.error());
  for (const fs::Entry& entry : entries.value_or(std::vector<fs::Entry>()))
    if (const auto deleted = fs::deleteTree(*trash, entry.name); !deleted)
      traceLeft(entry.name, "leftover", deleted.error());
}

}  // namespace tarv::sessions
