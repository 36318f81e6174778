/*
 * Finds the user's folders, shell and program. Environment variables come first and count only
 * when absolute; an unset or relative one gives way to the next source, such as the account list.
 * installedProgram() weighs the variables of an image against the path from ownExecutable().
 */
#include "native/folders.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

#include "native/file.h"
#include "native/paths.h"

namespace tarv::native {

namespace {

std::optional<std::string> absoluteVariable(const char* name) {
  const char* value = std::getenv(name);
  if (!value || !paths::isAbsolute(value)) return std::nullopt;
  return value;
}

// A path from the user's line in the system's list of accounts.
std::optional<std::string> accountPath(char* passwd::*field) {
  // Holds the strings that `entry` points to, so the answer is copied out before it goes. A line
  // that doesn't fit counts as no answer.
  std::vector<char> buffer(16384);
  passwd entry{};
  passwd* found = nullptr;
  // A user without a line gives 0 and a null `found`, so both are tested.
  if (::getpwuid_r(::geteuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || !found)
    return std::nullopt;
  const char* path = found->*field;
  if (!path || !paths::isAbsolute(path)) return std::nullopt;
  return path;
}

}  // namespace

std::optional<std::string> homeFolder() {
  if (auto home = absoluteVariable("HOME")) return home;
  return accountPath(&passwd::pw_dir);
}

std::string tempFolder() {
  for (const char* name : {"TMPDIR", "TMP", "TEMP"}) {
    if (auto folder = absoluteVariable(name)) return *folder;
  }
  return "/tmp";
}

std::string loginShell() {
  if (auto shell = absoluteVariable("SHELL")) return *shell;
  return accountPath(&passwd::pw_shell).value_or("");
}

std::string ownExecutable() {
  auto path = readLink(currentFolder, "/proc/self/exe");
  if (!path) return {};
  constexpr std::string_view deleted = " (deleted)";
  // The kernel adds the mark once the running file is unlinked; without it the path leads to
  // whatever stands there now.
  if (path->ends_with(deleted)) path->resize(path->size() - deleted.size());
  return std::move(*path);
}

std::string installedProgram() {
  std::string own = ownExecutable();
  const auto image = absoluteVariable("APPIMAGE"), unpacked = absoluteVariable("APPDIR");
  if (!image || !unpacked) return own;
  // Every program that an image starts inherits both.
  const auto folder = realPath(currentFolder, *unpacked);
  // The image counts only when this program lies inside its unpacked folder.
  return folder && paths::containsPath(*folder, own) ? *image : own;
}

}  // namespace tarv::native
