#include "engine/sessions/tool_files.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/system/trace.h"

namespace tarv::sessions {
namespace {

constexpr int deepest = 8;

Result<> copyFile(const fs::Folder& from, const std::string& name, const fs::Folder& to) {
  const fs::File source = TRY(fs::openRegularFile(from, name, {.severalLinks = true}));
  const fs::File copy = TRY(
      fs::open(to, name, {.access = native::Access::write, .create = native::Create::newOnly, .mode = 0600}));
  std::string chunk;
  for (std::uint64_t at = 0;; at += chunk.size()) {
    chunk.resize(std::size_t{1} << 16);
    chunk.resize(TRY(fs::readAllAt(source, chunk, at)));
    if (chunk.empty()) return {};
    TRY(fs::writeAllAt(copy, chunk, at));
  }
}

bool copyFolder(const fs::Folder& from, const fs::Folder& to, int depth);

Result<> copyEntry(const fs::Folder& from, const fs::Entry& entry, const fs::Folder& to, int depth) {
  if (entry.kind == fs::FileKind::regular) return copyFile(from, entry.name, to);
  if (entry.kind != fs::FileKind::folder) return fail(Error::DurablePathUnsafe);
  if (depth == deepest) return fail(Error::TooMany);
  const fs::Folder source = TRY(fs::open(from, entry.name, {.folder = true, .followLinks = false}));
  const fs::Folder copy = TRY(durable::openPrivateDir(to, entry.name));
  return copyFolder(source, copy, depth + 1) ? Result<>() : fail(Error::ReadFailed);
}

bool copyFolder(const fs::Folder& from, const fs::Folder& to, int depth) {
  const auto entries = fs::list(from);
  bool complete = entries.has_value();
  for (const fs::Entry& entry : entries.value_or(std::vector<fs::Entry>())) {
    const Result<> copied = copyEntry(from, entry, to, depth);
    if (copied) continue;
    log::trace("session", "event=tool_file_left_out name={} error={}", entry.name, errorName(copied.error()));
    complete = false;
  }
  return complete;
}

}  // namespace

std::string toolFolder(const SessionStore& store, std::string_view id) {
  return resolveHomeFolder(store.userHome(), {"terminal", id});
}

bool copyToolFiles(const SessionStore& store, const std::string& from, const std::string& to) {
  const auto source = fs::ifExists(fs::openDir(fs::here, toolFolder(store, from)));
  if (!source || !*source) return source.has_value();
  const std::string target = toolFolder(store, to);
  const auto copy = fs::makePathRecursive(target) ? fs::openDir(fs::here, target) : fail(Error::WriteFailed);
  return copy && fs::makePrivate(*copy) && copyFolder(**source, *copy, 1);
}

Result<> removeToolFiles(const SessionStore& store, const std::string& id) {
  return fs::deleteTree(fs::here, toolFolder(store, id));
}

}  // namespace tarv::sessions
