/*
 * Tells how a file path stands to rules, folder grants and places with special protection. It
 * turns a path into a subject for rules, gives the reason when file tools may not write there, and
 * recognises files that need more than a folder's grant. folderGrantCovers looks only at the
 * folder, so isSensitiveTarget has to be asked separately.
 */
#include "engine/permissions/file_scope.h"

#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/tools/tool_paths.h"

namespace tarv::permissions {
namespace {

constexpr std::string_view below = "/**";

// Names that follow one another anywhere in a path.
constexpr std::string_view sensitiveRuns[] = {
    "/.git/",  // hooks, settings, and the names of other folders that hold some
    "/.ssh/authorized_keys/",
    "/.ssh/config/",
    "/.ssh/rc/",
    "/Library/LaunchAgents/",
    "/Library/LaunchDaemons/",
    "/.config/autostart/",
    "/.config/fish/config.fish/",
    "/.config/git/config/",
    "/.gitconfig/",
    "/.zshenv/",
    "/.zprofile/",
    "/.zshrc/",
    "/.zlogin/",
    "/.bashrc/",
    "/.bash_profile/",
    "/.bash_login/",
    "/.profile/",
};

// Falls back to the unresolved path when resolving fails. Without a user home there is no result,
// and callers leave out the checks that need it.
std::optional<std::string> engineHome() {
  const auto home = env::homeDir();
  if (!home) return std::nullopt;
  std::string path = resolveHomeFolder(*home);
  return fs::resolveMissingTail(path).value_or(path);
}

}  // namespace

RuleSubject fileSubject(std::string_view kind, std::string_view toolName, std::string_view workspace,
                        std::string_view path) {
  RuleSubject subject{.names = {std::string(kind), std::string(toolName)},
                      .text = toolPaths::displayPath(workspace, path),
                      .workspace = std::string(workspace)};
  // Runs from the nearest folder upwards and leaves out the root: "/a/b/c.txt" gives "/a/b", then
  // "/a".
  for (auto folder = paths::parent(subject.text); folder && *folder != "/"; folder = paths::parent(*folder))
    subject.parts.emplace_back(*folder);
  return subject;
}

std::optional<std::string_view> protectedPlace(std::string_view path, std::string_view controlDir) {
  const auto home = engineHome();
  if (home && path == paths::join({*home, "hooks-trust.json"}))
    return "the hooks trust file changes only through tarv hook trust";
  if (!controlDir.empty() && paths::containsPath(controlDir, path))
    return "the control dir takes only commands its controller signs; no file tool writes it";
  return std::nullopt;
}

bool liesInAny(std::span<const std::string> folders, std::string_view path) {
  return std::ranges::any_of(folders,
                             [&](const std::string& folder) { return paths::containsPath(folder, path); });
}

bool isSensitiveTarget(std::string_view path, std::span<const std::string> workspaces) {
  const auto home = engineHome();
  // Exempts a workspace strictly inside tarv's home, not that home itself as a workspace. An
  // exempted path still goes through the checks below.
  const bool ownWorkspace =
      home && std::ranges::any_of(workspaces, [&](const std::string& folder) {
        return folder != *home && paths::containsPath(*home, folder) && paths::containsPath(folder, path);
      });
  if (home && paths::containsPath(*home, path) && !ownWorkspace) return true;
  // In a home folder that is the workspace, most of what begins with a dot belongs to programs that start.
  const auto user = env::homeDir();
  if (user && paths::containsPath(*user, path) && liesInAny(workspaces, *user) &&
      paths::relative(*user, path).starts_with('.'))
    return true;
  // The added slash lets a run match at the end of a path as well: "/u/.zshrc" matches "/.zshrc/",
  // but "/u/.zshrc.bak" doesn't.
  const std::string closed = std::string(path) + "/";
  return std::ranges::any_of(sensitiveRuns, [&](std::string_view run) { return closed.contains(run); });
}

std::string folderPattern(std::string_view folder) {
  return std::string(folder) + (folder.ends_with('/') ? "**" : "/**");
}

bool folderGrantCovers(std::string_view pattern, std::string_view path) {
  if (!pattern.ends_with(below)) return false;
  pattern.remove_suffix(below.size());
  return pattern.empty() || paths::containsPath(pattern, path);
}

}  // namespace tarv::permissions
