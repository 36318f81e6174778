#include "engine/sessions/conversion/home_files.h"

#include "engine/base/files/home.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/conversion/side_files.h"

namespace tarv::sessions {
namespace {

constexpr std::string_view terminal = "terminal";

// What commands have written has its place beside the store; a folder that is there already is the newer one.
Result<> moveTerminal(const fs::Folder& from, const std::string& to) {
  if (!fs::exists(from, terminal)) return {};
  TRY(fs::makePathRecursive(to));
  const fs::Folder target = TRY(fs::openDir(fs::here, to));
  TRY(fs::makePrivate(target));
  if (fs::exists(target, terminal)) return {};
  TRY(fs::renameEntry(from, terminal, target, terminal));
  return fs::sync(target);
}

// Whether the folder may go. What stays in it is not stored again the next time.
Result<bool> adopt(const fs::Folder& files, Session& session) {
  std::vector<LeftOutFile> leftOut;
  const std::vector<std::string> stored =
      TRY(carrySideFiles(session, files, std::span(&terminal, 1), leftOut));
  TRY(moveTerminal(files, session.toolFolder()));
  if (leftOut.empty()) return true;
  for (const std::string& file : stored) TRY(fs::deleteFile(files, file));
  return false;
}

}  // namespace

void adoptHomeFiles(const SessionStore& store, Session& session) {
  const std::string path = resolveHomeFolder(store.userHome(), {"session-files", session.id()});
  if (!fs::exists(fs::here, path)) return;
  const auto files = fs::open(fs::here, path, {.folder = true, .followLinks = false});
  const auto adopted = files ? adopt(*files, session) : fail(files.error());
  const Result<> deleted = !adopted   ? fail(adopted.error())
                           : *adopted ? fs::deleteTree(fs::here, path)
                                      : fail(Error::ReadFailed);
  log::trace("session", "event=home_files session={} error={}", session.id(),
             errorName(deleted ? Error::None : deleted.error()));
}

}  // namespace tarv::sessions
