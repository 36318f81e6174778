/*
 * Checks a requested change, saves it to the user's settings and reports the outcome. A value is
 * parsed, or a removal is checked, and a theme gets a further check, all before save touches the
 * settings. Only after a successful save do the result, the note on an older word and the theme
 * warning go out, in that order.
 */
#include "engine/commands/config/change_setting.h"

#include <fmt/format.h>

#include "engine/base/system/env.h"
#include "engine/config/settings/set_report.h"
#include "engine/config/settings/set_request.h"
#include "engine/config/settings/settings_keys.h"
#include "engine/config/settings/settings_update.h"
#include "engine/terminal/themes/theme_check.h"

namespace tarv::commands {
namespace {

// A change without a value becomes a removal, so the patch holds exactly one entry, in either
// `set` or `unset`.
Result<SettingsUpdateResult> save(const SettingChange& change) {
  UserPatch patch;
  if (change.value) {
    patch.set.push_back({std::string(change.key), *change.value});
  } else {
    patch.unset.emplace_back(change.key);
  }
  const auto userHome = env::homeDir();
  if (!userHome) return fail(Error::HomeNotSet);
  const HomeDir home = TRY(HomeDir::open(*userHome, HomeDir::Access::own));
  return settings::applyPatch(home, patch);
}

// That an older word for a tool's place still works, but has a newer one.
Result<> tellOlderWord(const CommandCall& call, const SettingRequest& request) {
  const auto tool = settings::parseToolPlacementKey(request.key);
  if (!tool || !request.value) return {};
  // parseWord is dereferenced unchecked, so this must run only after parseSetValue has accepted
  // the value.
  const ToolPlacementArgument placed{*tool, *toolPlacement::parseWord(*request.value)};
  const std::string note = toolPlacement::olderWordsText({&placed, 1});
  return note.empty() ? Result<>() : tellFailure(call, note);
}

}  // namespace

Result<int> changeSetting(const CommandCall& call, const SettingRequest& request) {
  SettingChange change{.key = request.key};
  std::optional<SetRefusal> refusal;
  if (request.value) {
    auto value = settings::parseSetValue(request.key, *request.value);
    if (value) {
      change.value = std::move(*value);
    } else {
      refusal = std::move(value.error());
    }
  } else {
    refusal = settings::refuseUnset(request.key);
  }
  if (refusal) {
    // Names the command that was typed, since more than one command changes settings through here.
    const std::string source = fmt::format("tarv {}", call.command.name);
    TRY(reportFailure(call, refusal->badValue ? Error::InvalidConfigValue : Error::RefusedConfigSetting,
                      settings::describeRefusal(*refusal, request.key, request.value.value_or(""), source)));
    return failed;
  }
  // False for a removal, which is what lets the theme checks below dereference the value.
  const bool isTheme = request.key == "theme" && request.value;
  if (const auto refused = isTheme ? terminal::refuseTheme(*request.value) : std::nullopt) {
    TRY(reportFailure(call, Error::InvalidConfigValue, *refused));
    return failed;
  }
  const auto saved = save(change);
  if (!saved) {
    TRY(reportFailure(call, saved.error(), settings::describeSaveFailure(saved.error())));
    return failed;
  }
  // Tells the report whether the save committed anything.
  change.changed = saved->committed;
  TRY(output::writeLine(call.out,
                        wantsJson(call) ? settings::changeAsJson(change) : settings::describeChange(change)));
  TRY(tellOlderWord(call, request));
  // A warning doesn't undo the save or alter the exit status, unlike a refusal.
  if (const auto warning = isTheme ? terminal::warnOfTheme(*request.value) : std::nullopt)
    TRY(tellFailure(call, *warning));
  return succeeded;
}

}  // namespace tarv::commands
