/*
 * Opens skill folders and their SKILL.md within the folders that may be read, and reads the
 * frontmatter. A path is resolved to its real place before it is compared with the permitted
 * folders, then the file is opened below the folder without following a link, and its frontmatter
 * is read from that open file.
 */
#include "engine/skills/skill_files.h"

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"

namespace tarv::skills {
namespace {

bool isFolderText(std::string_view path) {
  if (!paths::isAbsolute(path)) return false;
  for (std::string_view rest = path; !rest.empty();) {
    // Refuses "/srv/../etc", whose text names a different folder than it seems to.
    if (text::next(rest, '/') == "..") return false;
  }
  return true;
}

}  // namespace

// Expects a path with its links already resolved, since it compares paths and doesn't look where a
// link leads. Entries of the variable that are relative or contain ".." are passed over.
bool withinReadAuthority(std::string_view authority, std::span<const std::string> linkFolders,
                         std::string_view realPath) {
  const auto holds = [&](std::string_view folder) { return paths::containsPath(folder, realPath); };
  if (holds(authority) || std::ranges::any_of(linkFolders, holds)) return true;
  std::string_view rest = env::get("TARV_SKILL_SYMLINK_AUTHORITIES").value_or("");
  while (!rest.empty()) {
    const std::string_view folder = text::trim(text::next(rest, ':'), " \t");
    if (isFolderText(folder) && holds(paths::resolve({folder}))) return true;
  }
  return false;
}

Result<fs::Folder> openWithinAuthority(std::string_view path, std::string_view authority,
                                       std::span<const std::string> linkFolders) {
  const std::string real = TRY(fs::realPath(path));
  if (!withinReadAuthority(authority, linkFolders, real)) return fail(Error::PathOutsideReadAuthority);
  return fs::checkPathComponents(real);
}

Result<SkillMd> openSkillMd(const fs::Folder& folder, std::string_view below) {
  auto file = fs::open(folder, paths::join({below, "SKILL.md"}), {.followLinks = false});
  // With links not followed, a SKILL.md that is itself a link shows up as this error and is
  // reported as an invalid resource.
  if (!file) return fail(file.error() == Error::SymLinkLoop ? Error::InvalidSkillResource : file.error());
  const fs::FileInfo info = TRY(fs::statFile(*file));
  if (!info.isFile()) return fail(Error::InvalidSkillResource);
  return SkillMd{std::move(*file), info};
}

Result<SkillFrontmatter> readFrontmatter(const SkillMd& skill) {
  // Most are short. With hundreds of skills, every call of the system counts.
  constexpr std::uint64_t usual = 4096;
  std::string text(std::min(usual, skill.info.size), '\0');
  text.resize(TRY(fs::readAllAt(skill.file, text, 0)));
  SkillFrontmatter front = parseFrontmatter(text);
  // Only a full first block can have cut the frontmatter off. A shorter text is the whole file,
  // and reading more would not find the delimiter.
  if (front.problem == FrontmatterCause::missingClosingDelimiter && text.size() == usual) {
    text.resize(longestFrontmatter + 1);
    text.resize(TRY(fs::readAllAt(skill.file, text, 0)));
    front = parseFrontmatter(text);
  }
  // At most the beginning of the file was read, into a buffer that ends with this call, so no body
  // is handed on.
  front.body = {};
  return front;
}

}  // namespace tarv::skills
