/*
 * Reads the settings text through an opened home folder and finds the key under which a
 * workspace's entry was written. A missing home or file gives an empty HomeFile, while other
 * failures are errors. findWorkspaceEntry looks up whatever workspaceKey returns, so both settle
 * on the same entry.
 */
#include "engine/config/settings/settings_file.h"

#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"

namespace tarv::settings {

std::string withoutMark(std::string text) {
  constexpr std::string_view mark = "\xef\xbb\xbf";
  if (text.starts_with(mark)) text.erase(0, mark.size());
  return text;
}

Result<HomeFile> readHomeFile(const HomeDir& home) {
  if (!home) return HomeFile{};
  auto& io = runtime::io();
  const auto file = io.open(home.folder, fileName, {.followLinks = false});
  if (!file) {
    switch (file.error()) {
      case Error::FileNotFound:
        return HomeFile{};
      case Error::SymLinkLoop:
      case Error::NotDir:
      case Error::IsDir:
        return fail(Error::DurablePathUnsafe);
      default:
        return fail(file.error());
    }
  }

  const fs::FileInfo info = TRY(io.stat(*file));
  if (!info.isFile()) return fail(Error::DurablePathUnsafe);
  HomeFile result;
  // Works on the open file, so the permissions and the text belong to the same one even if the
  // name is replaced meanwhile.
  result.repaired = TRY(HomeDir::keepPrivate(*file, home.access));
  result.text = withoutMark(TRY(fs::readWhole(*file, mostFileBytes)));
  return result;
}

std::string workspaceKey(const json::Value& workspaces, std::string_view workspace,
                         std::optional<std::string_view> userHome) {
  // An exact key wins without touching the disk. Otherwise the first key whose real path equals
  // workspace is taken, so workspace must itself be resolved.
  if (workspaces.find(workspace) || !workspaces.object()) return std::string(workspace);
  for (const json::Member& entry : *workspaces.object()) {
    std::string folder = entry.key;
    if (folder.starts_with("~/") && userHome) folder = paths::join({*userHome, folder.substr(2)});
    // A relative key would depend on the current folder.
    if (!folder.starts_with('/')) continue;
    const auto real = fs::realPath(folder);
    if (real && *real == workspace) return entry.key;
  }
  return std::string(workspace);
}

const json::Value* findWorkspaceEntry(const json::Value& workspaces, std::string_view workspace,
                                      std::optional<std::string_view> userHome) {
  return workspaces.find(workspaceKey(workspaces, workspace, userHome));
}

std::string fileLabel() {
  return std::string(home::homeWord()).append("/").append(fileName);
}

}  // namespace tarv::settings
