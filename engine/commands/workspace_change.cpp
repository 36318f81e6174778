/*
 * Loads the state of the current workspace and applies one add, remove or clear to its saved
 * folders. apply first turns the typed path into a patch, then has the settings written, then
 * loads everything again. What it reports comes from comparing the reloaded state with the one
 * before, not from what was asked for. expectedTexts works out the list a patch should lead to; it
 * serves the limit check before the write and the description of an uncertain write afterwards.
 */
#include "engine/commands/workspace_change.h"

#include <algorithm>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/config/settings/settings.h"

namespace tarv::workspace {
namespace {

using Entry = WorkspaceDirectories::Entry;

// The texts in their saved order. Callers compare whole lists, so a different order counts as a
// change.
std::vector<std::string> savedTexts(const WorkspaceDirectories& directories) {
  std::vector<std::string> texts;
  for (const auto& saved : directories.saved) texts.push_back(saved.text);
  return texts;
}

std::vector<std::string> activePaths(const WorkspaceDirectories& directories) {
  std::vector<std::string> paths;
  for (const Entry& entry : directories.entries) {
    if (entry.active) paths.push_back(entry.path);
  }
  return paths;
}

// The saved folder that the user means, which may be gone from the disk.
Result<std::string> findSaved(const State& state, std::string_view path) {
  // A folder that is gone can't be resolved, and that must not prevent its removal. So only the
  // primary folder and an invalid path end the search here; after other errors the comparison goes
  // on with the written path alone.
  auto real = workspaceDirs::resolveExisting(state.primary, path);
  if (!real && (real.error() == Error::PrimaryDirectory || real.error() == Error::InvalidPath))
    return fail(real.error());
  const std::string written = paths::resolve({state.primary, path});
  for (const auto& saved : state.directories.saved) {
    // Returns the path of the saved entry and not the user's spelling, because expectedTexts finds
    // the entry to drop by that path.
    if (saved.text == written || saved.path == written || (real && saved.path == *real)) return saved.path;
  }
  return fail(Error::UnknownAdditionalDirectory);
}

// The saved texts as they are to be afterwards.
std::vector<std::string> expectedTexts(const State& before, const WorkspaceDirectoryPatch& patch) {
  // With a and b saved, adding c gives a, b, c; adding a again gives a, b; removing a gives b;
  // clear gives an empty list.
  std::vector<std::string> texts;
  if (patch.operation == Operation::clear) return texts;
  bool there = false;
  for (const auto& saved : before.directories.saved) {
    const bool meant = saved.path == patch.directory;
    there |= meant;
    // An add keeps the entry it matches, with the text it was saved under.
    if (!meant || patch.operation == Operation::add) texts.push_back(saved.text);
  }
  if (patch.operation == Operation::add && !there) texts.push_back(patch.directory);
  return texts;
}

Result<WorkspaceDirectoryPatch> toPatch(const State& before, const Change& change) {
  WorkspaceDirectoryPatch patch{.workspace = before.primary, .operation = change.operation, .directory = {}};
  if (change.operation == Operation::remove) patch.directory = TRY(findSaved(before, change.path));
  if (change.operation == Operation::add)
    patch.directory = TRY(workspaceDirs::resolveExisting(before.primary, change.path));
  // The limit applies to the resulting list, so adding a folder that is already saved passes even
  // when the list is full.
  if (expectedTexts(before, patch).size() > workspaceDirs::mostDirectories)
    return fail(Error::TooManyDirectories);
  return patch;
}

std::string describeUncertain(const State& before, const State& now, const WorkspaceDirectoryPatch& patch) {
  const std::vector<std::string> texts = savedTexts(now.directories);
  std::string message = "settings durability is uncertain; reloaded settings match ";
  // The requested state is compared first, so when the patch changes nothing and both match, the
  // update counts as done.
  if (texts == expectedTexts(before, patch)) return message + "the requested update";
  if (texts == savedTexts(before.directories))
    return message + "the previous state, so the update was not applied";
  return message + "neither the requested nor previous state";
}

}  // namespace

Result<State> load() {
  State state{.primary = TRY(fs::realPath(".")), .directories = {}, .notices = {}};
  SettingsLoadResult settings = TRY(settings::parseSettings(
      {.userHome = env::homeDir(), .workspace = state.primary, .ignoreProviderSelection = true}));
  state.directories = TRY(workspaceDirs::build(state.primary, settings.additionalDirectories, {}, false));
  state.notices = std::move(settings.notices);
  return state;
}

Result<Outcome> apply(const State& before, const Change& change) {
  // The path is resolved and the limit checked before anything is written, so a refused change
  // leaves the settings alone.
  const WorkspaceDirectoryPatch patch = TRY(toPatch(before, change));
  const auto userHome = env::homeDir();
  if (!userHome) return fail(Error::HomeNotSet);
  const HomeDir home = TRY(HomeDir::open(*userHome, HomeDir::Access::own));
  const auto saved = settings::applyPatch(home, patch);
  // An indeterminate commit is no reason to stop: the reload below finds out what the file says
  // now.
  if (!saved && saved.error() != Error::SettingsCommitIndeterminate) return fail(saved.error());

  // From here on the write has been tried, so an error no longer means that the settings are as
  // before.
  Outcome outcome{.now = TRY(load())};
  const auto refused = SettingsNoticeKind::invalidAdditionalDirectories;
  const auto& notices = outcome.now.notices;
  if (std::ranges::find(notices, refused, &SettingsNotice::kind) != notices.end())
    return fail(Error::InvalidSettingsFormat);
  // Both are measured against the state the caller loaded, so a change that someone else made in
  // between counts as well.
  outcome.savedChanged = savedTexts(outcome.now.directories) != savedTexts(before.directories);
  outcome.runtimeChanged = activePaths(outcome.now.directories) != activePaths(before.directories);
  if (!saved) outcome.uncertain = describeUncertain(before, outcome.now, patch);
  return outcome;
}

}  // namespace tarv::workspace
