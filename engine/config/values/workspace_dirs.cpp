/*
 * Builds the list of extra folders from saved texts and command-line texts. Each text is resolved
 * to a path, merged with an entry of the same path or appended, and only then is it decided which
 * entries are active. Saved folders may be missing and stay listed as unavailable, while a
 * command-line folder that cannot be resolved ends the build with its error. The workspace's own
 * folder is skipped in both lists.
 */
#include "engine/config/values/workspace_dirs.h"

#include <algorithm>

#include "engine/base/files/paths.h"
#include "engine/base/text/utf8.h"

namespace tarv::workspaceDirs {
namespace {

bool isPathText(std::string_view text) {
  constexpr std::size_t mostBytes = 98302;
  return !text.empty() && text.size() <= mostBytes && text::isValidUtf8(text);
}

Result<> addEntry(std::vector<WorkspaceDirectories::Entry>& entries, WorkspaceDirectories::Entry added) {
  const auto same = std::ranges::find(entries, added.path, &WorkspaceDirectories::Entry::path);
  if (same != entries.end()) {
    // A folder that is both saved and named stays one entry with both marks; a mark is never taken
    // back.
    same->saved |= added.saved;
    same->commandLine |= added.commandLine;
    same->available |= added.available;
    return {};
  }
  // Checked after the search, so a repeated folder still merges when the list is full.
  if (entries.size() == mostDirectories) return fail(Error::TooManyDirectories);
  entries.push_back(std::move(added));
  return {};
}

}  // namespace

bool isDirectoryText(std::string_view text) {
  return isPathText(text) && text[0] == '/';
}

Result<std::string> resolveExisting(std::string_view primary, std::string_view text) {
  if (!isPathText(text)) return fail(Error::InvalidPath);
  // A relative text is taken from `primary`; an absolute one stands by itself.
  auto path = fs::realPathOfFolder(paths::resolve({primary, text}));
  if (!path) {
    switch (path.error()) {
      case Error::NotDir:
        return fail(Error::NotDirectory);
      // These all count as a path that was not found, which lets resolveForRemoval go on with a
      // folder that cannot be reached at the moment.
      case Error::InputOutput:
      case Error::AccessDenied:
      case Error::PermissionDenied:
      case Error::SymLinkLoop:
      case Error::FileNotFound:
      case Error::NameTooLong:
        return fail(Error::PathNotFound);
      default:
        return fail(Error::InvalidPath);
    }
  }
  // Compared as text with a real path, so `primary` must be a real path itself.
  if (*path == primary) return fail(Error::PrimaryDirectory);
  return path;
}

Result<Resolved> resolveForRemoval(std::string_view primary, std::string_view text) {
  if (!isDirectoryText(text)) return fail(Error::InvalidPath);
  auto existing = resolveExisting(primary, text);
  if (existing) return Resolved{std::move(*existing), true};
  if (existing.error() != Error::PathNotFound && existing.error() != Error::NotDirectory) {
    return fail(existing.error());
  }
  // There is no real path to ask for, so the text alone is resolved, and must be compared with
  // `primary` again.
  std::string path = paths::resolve({text});
  if (path == primary) return fail(Error::PrimaryDirectory);
  return Resolved{std::move(path), false};
}

Result<WorkspaceDirectories> build(std::string_view primary, std::span<const std::string> savedTexts,
                                   std::span<const std::string> commandLineTexts, bool savedSuppressed) {
  WorkspaceDirectories directories{.savedSuppressed = savedSuppressed};
  for (const std::string& text : savedTexts) {
    const auto found = resolveForRemoval(primary, text);
    if (!found && found.error() == Error::PrimaryDirectory) continue;  // it is open already
    // Any other failure, such as a saved text that is not absolute, keeps the text itself as the
    // path and marks it unavailable.
    const Resolved folder = found.value_or(Resolved{text, false});
    TRY(addEntry(directories.entries, {.path = folder.path, .saved = true, .available = folder.available}));
    // Added even when addEntry merged the folder, so two saved texts for one folder both remain
    // here.
    directories.saved.push_back({text, folder.path, folder.available});
  }
  for (const std::string& text : commandLineTexts) {
    const auto path = resolveExisting(primary, text);
    if (!path && path.error() == Error::PrimaryDirectory) continue;
    TRY(addEntry(directories.entries, {.path = TRY(path), .commandLine = true, .available = true}));
  }
  // Needs both loops finished: a saved folder may have gained its command-line mark in the second,
  // which keeps it active when saved ones are suppressed.
  for (WorkspaceDirectories::Entry& entry : directories.entries) {
    entry.active = entry.available && (entry.commandLine || !savedSuppressed);
  }
  return directories;
}

}  // namespace tarv::workspaceDirs
