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

Result<std::size_t> adopt(const fs::Folder& files, Session& session) {
  std::vector<LeftOutFile> leftOut;
  const std::size_t count = TRY(carrySideFiles(session, files, std::span(&terminal, 1), leftOut));
  TRY(moveTerminal(files, session.toolFolder()));
  return leftOut.empty() ? Result<std::size_t>(count) : fail(Error::ReadFailed);
}

}  // namespace

void adoptHomeFiles(const SessionStore& store, Session& session) {
  const std::string path = resolveHomeFolder(store.userHome(), {"session-files", session.id()});
  if (!fs::exists(fs::here, path)) return;
  const auto files = fs::open(fs::here, path, {.folder = true, .followLinks = false});
  const auto adopted = files ? adopt(*files, session) : fail(files.error());
  const Result<> deleted = adopted ? fs::deleteTree(fs::here, path) : fail(adopted.error());
  log::trace("session", "event=home_files session={} files={} error={}", session.id(), adopted.value_or(0),
             errorName(deleted ? Error::None : deleted.error()));
}

}  // namespace tarv::sessions
