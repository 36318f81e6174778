// The settings as one settings object (settings.json, a workspace's entry in it, .tarv.json) sets them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/base/provider_ref.h"
#include "engine/config/connections/provider_config.h"
#include "engine/config/values/context_limits.h"
#include "engine/config/values/permission_types.h"
#include "engine/config/values/shortcuts.h"
#include "engine/config/values/tool_placement.h"

namespace tarv {

enum class UpdateChannel : std::uint8_t { stable, dev };
enum class FirstCallToolChoice : std::uint8_t { automatic, none };

// The saved model of a provider or connection, by its name.
struct ModelPreference {
  std::string provider;
  std::string model;
};

// On or off, by default where no settings object chooses.
struct Switch {
  bool byDefault = false;
  std::optional<bool> chosen;

  operator bool() const { return chosen.value_or(byDefault); }
};

// The settings that no flag changes: a run holds them as they are. A new one needs its row in
// settings_key_table.cpp.
struct PlainSettings {
  std::optional<std::string> reviewModel;
  std::optional<std::string> theme;
  std::optional<std::string> sandboxTeam;
  std::optional<std::string> sandboxProject;

  Switch slashMenuCategories{true};
  Switch collapseToolCalls;
  Switch sessionTitles{true};
  Switch cacheWarming{true};
  Switch messageBackground;
  Switch autoUpgrade{true};
  Switch jornResumeRule{true};
  Switch jornSessionRename{true};
  Switch promptHistory{true};
  Switch statusLineContext;
  Switch statusLineSession;
  Switch statusLineWorkspace;
  Switch soundTurnEnd;
  Switch soundAttentionRequired;
  Switch soundMax;
  Switch experimentalHooks;
  Switch experimentalMonitor;
  Switch experimentalSandboxExecution;
  Switch experimentalWorkspaceCapture;
};

// Where the object says nothing, a member is empty and a switch has nothing chosen.
struct Settings : PlainSettings {
  std::optional<ConfiguredProviderSet> providers;
  std::optional<ProviderRef> provider;
  std::vector<ModelPreference> models;  // one for each provider
  std::optional<ReasoningEffort> effort;
  std::optional<CredentialKind> credentialSource;
  std::optional<std::vector<std::string>> providerOrder;
  std::optional<FirstCallToolChoice> firstCallToolChoice;

  std::optional<PermissionMode> permissionMode;
  std::optional<std::vector<PermissionRule>> permission;
  ToolPlacements toolPlacement;
  ContextLimitOverrides contextLimits;
  std::optional<std::uint8_t> autoCompactPercent;
  std::optional<std::uint64_t> maxAgentSteps;  // 0: no limit
  std::optional<std::uint64_t> maxToolResultBytes;
  std::optional<std::vector<std::string>> skillSymlinkAuthorities;

  std::optional<std::vector<ShortcutBinding>> shortcuts;
  std::optional<UpdateChannel> updateChannel;

  Switch context{true};        // project instructions
  bool projectContext = true;  // a project's own file may switch off its own, never the user's
  Switch providerStrict;
  Switch fastMode;
  Switch fastModeModelBound;
  Switch ultrafastMode;
  Switch yoloAcknowledged;

  // Lays a later object over this one: what it sets replaces what stands here; models, context limits and
  // tool placements one by one.
  void overlay(Settings later);

  // Null pointer when no model is saved for the provider.
  const std::string* modelFor(std::string_view provider) const;
};

enum class SettingsSource : std::uint8_t { user, workspace, project };

namespace settings {

struct ParsedObject {
  Settings settings;
  std::string shortcutsProblem;  // why `shortcuts` was left out, when it was
};

// Reads one settings object. The first refused key ends the reading with the error named after it. A
// project's file sets only `context`, `max_agent_steps`, `max_tool_result_bytes`, `provider_order` and
// `provider_strict`.
Result<ParsedObject> parseObject(const json::Value& value, SettingsSource source,
                                 const shortcuts::CommandFilter& mayRun = {});

// "stable" or "dev".
std::optional<UpdateChannel> parseChannel(std::string_view text);

}  // namespace settings
}  // namespace tarv
