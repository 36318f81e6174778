/*
 * Learns branch, GitHub remote and uncommitted changes of a checkout by reading git's own files.
 * read() finds the repository, then takes HEAD, the configuration and the index in turn, looking
 * at the clock in between. What can't be read or judged is left empty or false, so a caller gets
 * fewer facts and no error.
 */
#include "engine/agent/context/git_facts.h"

#include <algorithm>

#include "engine/base/files/files.h"
#include "engine/base/git/git_config.h"
#include "engine/base/text/text.h"

namespace tarv::gitfacts {
namespace {

constexpr std::size_t smallFile = 4096;
constexpr std::size_t largerFile = 16384;  // of configuration and index
constexpr std::string_view githubHost = "github.com";

std::optional<std::string> readTrimmed(const std::string& path) {
  const auto content = fs::readFile(fs::here, path, {.limit = smallFile});
  if (!content) return std::nullopt;
  return std::string(text::trim(*content));
}

std::string joined(const std::string& folder, std::string_view path) {
  return path.starts_with('/') ? std::string(path) : folder + '/' + std::string(path);
}

// "ref: refs/heads/main" gives "main", while a ref outside refs/heads keeps its full name.
// Anything else is taken for a commit, of which 12 characters are kept.
std::optional<std::string> branchOf(std::string_view head) {
  if (head.empty()) return std::nullopt;
  if (!head.starts_with("ref:")) return "detached:" + std::string(head.substr(0, 12));
  std::string_view ref = text::trim(head.substr(4));
  constexpr std::string_view heads = "refs/heads/";
  if (ref.starts_with(heads)) ref.remove_prefix(heads.size());
  return std::string(ref);
}

std::optional<Facts::Remote> parseGithubUrl(std::string_view url) {
  for (const std::string prefix : {"https://github.com/", "git@github.com:", "ssh://git@github.com/"}) {
    if (!url.starts_with(prefix)) continue;
    url.remove_prefix(prefix.size());
    if (url.ends_with(".git")) url.remove_suffix(4);
    const std::size_t slash = url.find('/');
    const bool wellFormed = slash != 0 && slash != url.npos && slash + 1 < url.size() &&
                            url.find('/', slash + 1) == url.npos && url.find_first_of("?#") == url.npos;
    if (!wellFormed) return std::nullopt;
    return Facts::Remote{std::string(url), std::string(url.substr(slash + 1)), std::string(githubHost)};
  }
  return std::nullopt;
}

std::optional<Facts::Remote> readRemote(const std::string& commonFolder) {
  const auto text = fs::readFile(fs::here, commonFolder + "/config", {.limit = largerFile});
  const auto config = text ? gitConfig::parse(*text) : fail(Error::FileNotFound);
  if (!config) return std::nullopt;
  const auto url = std::ranges::find_if(*config, [](const GitConfigEntry& entry) {
    return entry.section == "remote" && entry.subsection == "origin" && entry.key == "url" && entry.value;
  });
  return url == config->end() ? std::nullopt : parseGithubUrl(*url->value);
}

// Big-endian, as git writes its index. The caller makes sure that four bytes are there.
std::uint32_t number(std::string_view bytes, std::size_t at) {
  std::uint32_t value = 0;
  for (std::size_t i = 0; i < 4; ++i) value = value << 8 | static_cast<unsigned char>(bytes[at + i]);
  return value;
}

// Whether a file differs from what the index of a small checkout says. Both a clean tree and one that can't
// be judged give false.
bool indexShowsChanges(const std::string& workspace, std::string_view index, const auto& inTime) {
  constexpr std::size_t header = 12, fixedPart = 62;
  if (index.size() < header || !index.starts_with("DIRC")) return false;
  const std::uint32_t version = number(index, 4), count = number(index, 8);
  // The limit of 32 entries keeps the number of files to look up small.
  if (version < 2 || version > 3 || count == 0 || count > 32) return false;
  std::size_t at = header;
  for (std::uint32_t entry = 0; entry < count && inTime(); ++entry) {
    if (index.size() < at + fixedPart) return false;
    // The flags are the last two of the 62 fixed bytes. Reading four bytes from 58 and keeping the
    // lower 16 bits gets them without a second helper.
    const auto flags = static_cast<std::uint16_t>(number(index, at + 58));
    // In version 3 an entry with this flag has two more bytes before its name.
    const std::size_t nameAt = at + fixedPart + (version == 3 && (flags & 0x4000) ? 2 : 0);
    const std::size_t nameEnd = index.find('\0', nameAt);
    if (nameEnd == index.npos) return false;
    if ((flags & 0x3000) != 0) return true;  // a merge has not been settled
    // Names that would lead out of the workspace end the check. The slashes put around the name
    // let ".." match as a whole part only, so "a..b" passes. Links and submodules have another
    // type than 8 in the mode and end it too.
    const std::string name(index.substr(nameAt, nameEnd - nameAt));
    const bool regular = number(index, at + 24) >> 12 == 8;
    if (name.empty() || name.starts_with('/') || ("/" + name + "/").contains("/../") || !regular)
      return false;

    const auto info = fs::statPath(fs::here, joined(workspace, name));
    // A missing file is a change; any other error leaves the question open.
    if (!info) return info.error() == Error::FileNotFound;
    // The time tells nothing: in a copied checkout all are new.
    const std::uint32_t size = number(index, at + 36);
    // The index holds only the lower 32 bits of a size, so the real one is cut down likewise.
    if (!info->isFile() || static_cast<std::uint32_t>(info->size) != size) return true;
    // With "README" the name ends 68 bytes in: 68 / 8 * 8 + 8 = 72, the start of the next entry.
    at += (nameEnd - at) / 8 * 8 + 8;  // entries are padded with 1 to 8 NUL bytes
  }
  return false;
}

bool isDirty(const std::string& workspace, const std::string& folder, const auto& inTime) {
  // Each of these stands for a merge, pick, revert or rebase under way, which counts as dirty
  // without a look at the index.
  for (const char* mark : {"MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD", "rebase-merge", "rebase-apply"}) {
    if (fs::exists(fs::here, joined(folder, mark))) return true;
  }
  // While the lock exists, another git process may be about to replace the index.
  if (fs::exists(fs::here, folder + "/index.lock") || !inTime()) return false;
  const auto index = fs::readFile(fs::here, folder + "/index", {.limit = largerFile});
  return index && indexShowsChanges(workspace, *index, inTime);
}

}  // namespace

Facts read(const std::string& workspace, std::chrono::milliseconds budget) {
  const auto end = std::chrono::steady_clock::now() + budget;
  const auto inTime = [end] { return std::chrono::steady_clock::now() < end; };
  const auto found = git::checkRepositoryAt(workspace);
  if (!found || !*found || !inTime()) return {};
  const git::RepositoryLocation& repository = **found;
  const auto head = readTrimmed(repository.gitFolder + "/HEAD");
  if (!head || !inTime()) return {};

  Facts facts{.branch = branchOf(*head)};
  // In a linked worktree the configuration lies in the common folder, while HEAD and index are its
  // own.
  if (inTime()) facts.github = readRemote(repository.commonFolder);
  facts.dirty = inTime() && isDirty(workspace, repository.gitFolder, inTime);
  return facts;
}

}  // namespace tarv::gitfacts
