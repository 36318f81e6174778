/*
 * Finds the repository around a folder by reading what lies on the disk. discoverRepository climbs
 * from the start to "/" and asks checkRepositoryAt at each step, which takes a ".git" folder as it
 * is or follows a ".git" file; commonFolderOf then decides whether the target is a git folder. A
 * ".git" folder that fails is passed over, but a ".git" file that fails ends the search with an
 * error.
 */
#include "engine/base/git/git.h"

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "native/paths.h"

namespace tarv::git {
namespace {

constexpr fs::ReadOptions smallFile{.limit = 4096, .followLinks = false};

bool isHead(std::string_view head) {
  if (head.starts_with("ref:")) return text::trim(head.substr(4), text::wideBlanks).starts_with("refs/");
  // A detached HEAD holds an id. Looking at 40 digits alone lets a line break or a longer id
  // follow.
  return head.size() >= 40 && std::ranges::all_of(head.substr(0, 40), text::isHexDigit);
}

// The common folder of a git folder; nothing when it is none.
std::optional<std::string> commonFolderOf(const std::string& gitFolder) {
  const auto folder = fs::openDir(fs::here, gitFolder);
  if (!folder) return std::nullopt;
  const auto head = fs::readFile(*folder, "HEAD", smallFile);
  if (!head || !isHead(*head)) return std::nullopt;
  std::string common = gitFolder;
  const auto pointer = fs::readFile(*folder, "commondir", smallFile);
  if (pointer) {
    const std::string_view path = text::trim(*pointer);
    if (path.empty()) return std::nullopt;
    // A relative pointer counts from the git folder: "../.." in /r/.git/worktrees/w gives /r/.git.
    common = paths::resolve({gitFolder, path});
  } else if (pointer.error() != Error::FileNotFound) {
    // Only a missing file means that the folder is its own common one; after any other error that
    // stays unknown.
    return std::nullopt;
  }
  for (const char* part : {"objects", "refs"}) {
    const auto info = fs::statTarget(fs::here, paths::join({common, part}));
    if (!info || !info->isFolder()) return std::nullopt;
  }
  return common;
}

}  // namespace

Result<std::optional<RepositoryLocation>> checkRepositoryAt(std::string_view folder) {
  constexpr std::string_view mark = "gitdir: ";
  std::string marker = paths::join({folder, ".git"});
  const auto info = fs::statTarget(fs::here, marker);
  if (!info || (!info->isFolder() && !info->isFile())) return std::nullopt;
  if (info->isFolder()) {
    auto common = commonFolderOf(marker);
    if (!common) return std::nullopt;
    return RepositoryLocation{std::string(folder), std::move(marker), std::move(*common)};
  }
  const auto content = fs::readFile(fs::here, marker, smallFile);
  if (!content || !content->starts_with(mark)) return fail(Error::InvalidGitFile);
  const std::string_view target = text::trim(std::string_view(*content).substr(mark.size()));
  if (target.empty()) return fail(Error::InvalidGitFile);
  // A relative target counts from the folder that holds the ".git" file.
  std::string gitFolder = paths::resolve({folder, target});
  auto common = commonFolderOf(gitFolder);
  if (!common) return fail(Error::InvalidGitFile);
  return RepositoryLocation{std::string(folder), std::move(gitFolder), std::move(*common)};
}

Result<std::optional<RepositoryLocation>> discoverRepository(std::string_view start) {
  const std::string path = paths::resolve({start});
  // `folder` is a view into `path`, which must therefore outlive the loop. From /a/b it goes to
  // /a, then "/", whose parent is nothing.
  for (std::optional<std::string_view> folder = path; folder; folder = paths::parent(*folder)) {
    auto found = TRY(checkRepositoryAt(*folder));
    if (found) return found;
  }
  return std::nullopt;
}

}  // namespace tarv::git
