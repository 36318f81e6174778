/*
 * Carries one patch into settings.json: applyPatch hands it to update and traces the outcome,
 * update checks it and takes the lock, and attempt reads, edits, backs up and replaces the file.
 * The lock holds off only writers that take it, so attempt compares the file with what it first
 * read and gives up when they differ; update then starts again from the new content. Copies are
 * written before the replacement, so a failure up to that point leaves settings.json as it was.
 */
#include "engine/config/settings/settings_update.h"

#include <fmt/format.h>

#include "engine/base/files/durable.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/config/settings/settings_backup.h"
#include "engine/config/settings/settings_check.h"
#include "engine/config/settings/settings_edit.h"
#include "engine/config/settings/settings_file.h"

namespace tarv::settings {
namespace {

Result<std::optional<std::string>> readPrimary(const HomeDir& home) {
  auto file = readHomeFile(home);
  // The reader's general error gets a name of its own, so that a file too large to read is told
  // apart from an edit that grew too large (SettingsTooLarge).
  if (!file)
    return fail(file.error() == Error::StreamTooLong ? Error::SettingsPrimaryTooLarge : file.error());
  return std::move(file->text);
}

// A copy that fails is traced and nothing more, unlike a snapshot, whose failure ends the update.
void keepCopy(const HomeDir& home, settings_backup::Kind kind, const std::string& text) {
  const auto written = settings_backup::writeCopy(home.folder, kind, text);
  if (!written) log::trace("settings", "no copy of settings.json made err={}", errorName(written.error()));
}

// Preferences are about to disappear from workspaces' entries: the whole file is kept, once for each of them.
Result<std::vector<std::string>> writeSnapshots(const HomeDir& home, const EditReport& report,
                                                const std::string& before) {
  std::vector<std::string> paths;
  if (report.movedPreferences.empty()) return paths;
  const auto folder = durable::openPrivateDir(home.folder, "backups");
  if (!folder) return fail(Error::SettingsMigrationSnapshotFailed);
  for (const std::string_view preference : report.movedPreferences) {
    // The name holds the preference but no time or number, so a later move of the same preference
    // replaces the earlier snapshot.
    const std::string name = fmt::format("settings.json.preference-migration.{}.json", preference);
    if (!durable::writeFileAtomic(*folder, name, before)) return fail(Error::SettingsMigrationSnapshotFailed);
    paths.push_back(paths::join({home.path, "backups", name}));
  }
  return paths;
}

Result<> commit(const HomeDir& home, const std::string& text) {
  const auto written = durable::writeFileAtomic(home.folder, fileName, text);
  if (written) return {};
  // Before the rename the old file still stands; after it the new one does, so the second error
  // must not be taken to mean that nothing changed.
  switch (written.error()) {
    case Error::DurableReplacePreRenameFailed:
      return fail(Error::SettingsCommitFailed);
    case Error::DurableReplacePostRenameFailed:
      return fail(Error::SettingsCommitIndeterminate);
    default:
      return fail(written.error());
  }
}

// The workspace whose entry the patch changes.
std::optional<std::string> workspaceOf(const SettingsPatch& patch) {
  return std::visit(
      [](const auto& kind) -> std::optional<std::string> {
        // UserPatch and ConnectionPatch have no such member and give nothing; a PermissionPatch
        // for the user's own rules gives nothing either.
        if constexpr (requires { kind.workspace; }) return kind.workspace;
        return {};
      },
      patch);
}

// One try on the file as it is now; nothing when somebody without the lock wrote it meanwhile.
Result<std::optional<SettingsUpdateResult>> attempt(const HomeDir& home, const SettingsPatch& patch) {
  const std::optional<std::string> before = TRY(readPrimary(home));
  auto document = before ? json::parse(*before) : json::Value(json::Object());
  if (!document || !document->object()) {
    // A missing file became an empty object above, so only text that was read can fail here and
    // `before` holds a value.
    keepCopy(home, settings_backup::Kind::corrupt, *before);
    return fail(Error::InvalidSettingsFormat);
  }
  // The comparison is with the parsed document written out again, not with the raw text, so
  // spacing alone never counts as a change.
  const std::string unchanged = json::toText(*document);
  const EditReport report = TRY(applyToDocument(*document, patch));
  std::string text = json::toText(*document);
  if (text == unchanged) return SettingsUpdateResult{};
  // A file that somebody wrote by hand stays readable.
  if (before && (before->find("\n  ") != before->npos || before->find("\n\t") != before->npos))
    text = json::toIndentedText(*document);
  if (!text.ends_with('\n')) text += '\n';
  if (text.size() > mostFileBytes) return fail(Error::SettingsTooLarge);
  const json::Value* workspaces = document->find("workspaces");
  const std::optional<std::string> changed = workspaceOf(patch);
  // Looked up after the edit, which may have removed the entry; then there are no directories to
  // check.
  const json::Value* entry =
      workspaces && changed ? findWorkspaceEntry(*workspaces, *changed, env::homeDir()) : nullptr;
  if (entry) TRY(checkDirectories(*entry));

  SettingsUpdateResult result{.committed = true,
                              .movedPreferences = report.movedCount,
                              .touchedWorkspaces = report.touchedWorkspaces,
                              .removedRules = report.removedRules,
                              .droppedApprovals = report.droppedApprovals};
  result.snapshots = TRY(writeSnapshots(home, report, before.value_or("")));
  if (TRY(readPrimary(home)) != before) return std::nullopt;
  if (before) keepCopy(home, settings_backup::Kind::backup, *before);
  // Finds a change made while the backup was being written; keep this directly before the commit.
  if (TRY(readPrimary(home)) != before) return std::nullopt;
  TRY(commit(home, text));
  return result;
}

Result<SettingsUpdateResult> update(const HomeDir& home, const SettingsPatch& patch) {
  constexpr std::int64_t lockWaitMs = 2000;
  constexpr int mostAttempts = 3;
  if (!home || home.access != HomeDir::Access::own) return fail(Error::SettingsStoreUnavailable);
  TRY(checkPatch(patch));
  const UserPatch* user = std::get_if<UserPatch>(&patch);
  if (user && user->set.empty() && user->unset.empty()) return SettingsUpdateResult{};

  const auto lock = fs::acquireLockFile(home.folder, "settings.lock", lockWaitMs);
  if (!lock) {
    return fail(lock.error() == Error::LockBusy          ? Error::SettingsLockBusy
                : lock.error() == Error::LockUnsupported ? Error::SettingsLockUnsupported
                                                         : lock.error());
  }
  // The lock is held across the tries. An unchanged file also comes back as a value, so only a
  // change made meanwhile leads to another try; errors return at once.
  for (int i = 0; i < mostAttempts; ++i) {
    if (auto result = TRY(attempt(home, patch))) return std::move(*result);
  }
  return fail(Error::SettingsConcurrentModification);
}

}  // namespace

Result<SettingsUpdateResult> applyPatch(const HomeDir& home, const SettingsPatch& patch) {
  // Indexed by the variant's position, so the order and number must follow SettingsPatch.
  constexpr std::string_view kinds[] = {"user_patch", "workspace_directory_patch", "permission_patch",
                                        "project_mcp_patch", "connection_patch"};
  auto result = update(home, patch);
  log::trace("settings", "{} {}", kinds[patch.index()],
             !result             ? errorName(result.error())
             : result->committed ? std::string_view("committed")
                                 : std::string_view("unchanged"));
  return result;
}

}  // namespace tarv::settings
