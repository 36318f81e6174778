// Reads a settings object key by key.
#include <fmt/format.h>

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/config/connections/provider_order.h"
#include "engine/config/settings/settings_object.h"
#include "engine/config/values/value_words.h"

namespace tarv {
namespace {

// The value of `context_limits`. Errors: InvalidContextLimitsType, UnknownContextLimit,
// InvalidContextLimitValue.
Result<ContextLimitOverrides> parseContextLimits(const json::Value& value) {
  if (!value.object()) return fail(Error::InvalidContextLimitsType);
  ContextLimitOverrides limits;
  for (const json::Member& member : *value.object()) {
    const auto kind = contextLimits::parseName(member.key);
    if (!kind) return fail(Error::UnknownContextLimit);
    auto& limit = limits[static_cast<std::size_t>(*kind)];
    if (const auto number = member.value.unsignedInteger()) {
      limit = ContextLimitSetting{.value = *number};
    } else if (const std::string* text = member.value.string()) {
      limit = TRY(contextLimits::parseValue(*text));
    } else {
      return fail(Error::InvalidContextLimitValue);
    }
  }
  return limits;
}

struct SwitchKey {
  std::string_view name;
  Switch Settings::*member;
  Error wrongType;
};

constexpr SwitchKey switchKeys[] = {
    {"fast_mode", &Settings::fastMode, Error::InvalidFastModeType},
    {"ultrafast_mode", &Settings::ultrafastMode, Error::InvalidUltrafastModeType},
    {"fast_mode_model_bound", &Settings::fastModeModelBound, Error::InvalidFastModeBindingType},
    {"slash_menu_categories", &Settings::slashMenuCategories, Error::InvalidSlashMenuCategoriesType},
    {"collapse_tool_calls", &Settings::collapseToolCalls, Error::InvalidCollapseToolCallsType},
    {"session_titles", &Settings::sessionTitles, Error::InvalidSessionTitlesType},
    {"cache_warming", &Settings::cacheWarming, Error::InvalidCacheWarmingType},
    {"jorn_session_rename", &Settings::jornSessionRename, Error::InvalidDodSessionRenameType},
    {"message_background", &Settings::messageBackground, Error::InvalidMessageBackgroundType},
    {"auto_upgrade", &Settings::autoUpgrade, Error::InvalidAutoUpgradeType},
    {"jorn_resume_rule", &Settings::jornResumeRule, Error::InvalidDodResumeRuleType},
};
constexpr SwitchKey statusLineKeys[] = {
    {"context", &Settings::statusLineContext, Error::InvalidStatusLineContextType},
    {"session", &Settings::statusLineSession, Error::InvalidStatusLineSessionType},
    {"workspace", &Settings::statusLineWorkspace, Error::InvalidStatusLineWorkspaceType},
};
constexpr SwitchKey soundKeys[] = {
    {"turn_end", &Settings::soundTurnEnd, Error::InvalidNotificationTurnEndType},
    {"attention_required", &Settings::soundAttentionRequired,
     Error::InvalidNotificationAttentionRequiredType},
    {"max", &Settings::soundMax, Error::InvalidNotificationMaxType},
};
constexpr SwitchKey experimentalKeys[] = {
    {"workspace_capture", &Settings::experimentalWorkspaceCapture,
     Error::InvalidExperimentalWorkspaceCaptureType},
    {"sandbox_execution", &Settings::experimentalSandboxExecution,
     Error::InvalidExperimentalSandboxExecutionType},
    {"monitor", &Settings::experimentalMonitor, Error::InvalidExperimentalMonitorType},
};

// The first 48 bytes, printable ASCII only: what stands in a notice is not a place for surprises.
std::string shown(std::string_view text) {
  std::string out(text.substr(0, 48));
  for (char& c : out) {
    if (c < 0x20 || c > 0x7e) c = '?';
  }
  return out;
}

std::string describe(const ShortcutProblem& problem) {
  if (problem.key.empty()) return "shortcuts";
  std::string text = fmt::format("shortcuts.{}{}{}", shown(problem.key), problem.field.empty() ? "" : ".",
                                 shown(problem.field));
  if (problem.reserved) return text + ": that key is reserved for tarv";
  if (problem.error == Error::RefusedCommand) {
    return fmt::format("{}: {} is not available from shortcuts", text, shown(problem.command));
  }
  return text;
}

class ObjectReader {
 public:
  ObjectReader(const json::Value& object, SettingsSource source) : object_(object), source_(source) {}

  Result<settings::ParsedObject> read(const shortcuts::CommandFilter& mayRun) {
    if (!object_.object()) return fail(Error::InvalidSettingsShape);
    if (source_ == SettingsSource::user) TRY(readGlobalKeys(mayRun));
    if (source_ != SettingsSource::project) TRY(readUserKeys());
    TRY(readProjectKeys());
    return std::move(out_);
  }

 private:
  Result<> readGlobalKeys(const shortcuts::CommandFilter& mayRun) {
    if (const json::Value* value = object_.find("providers")) {
      ConfigPath path;
      set().providers = TRY(connections::parseObject(*value, nullptr, path));
    }
    if (const json::Value* value = object_.find("shortcuts")) {
      auto bindings = shortcuts::parse(*value, mayRun);
      if (bindings) {
        set().shortcuts = std::move(*bindings);
      } else {
        out_.shortcutsProblem = describe(bindings.error());
      }
    }
    return {};
  }

  Result<> readUserKeys() {
    if (object_.find("skill_match_fuzzy")) return fail(Error::RetiredSkillMatchFuzzy);
    if (const json::Value* value = object_.find("auto_compact_percent")) {
      const auto percent = value->integer();
      if (!percent) return fail(Error::InvalidAutoCompactPercentType);
      if (*percent < 10 || *percent > 80) return fail(Error::InvalidAutoCompactPercentValue);
      set().autoCompactPercent = static_cast<std::uint8_t>(*percent);
    }
    TRY(readModel("model", "gateway", Error::InvalidModelType, Error::InvalidModelValue));
    if (const std::string* name = TRY(text("provider", Error::InvalidProviderType))) {
      const auto provider = base::parseProviderName(*name);
      if (!provider) return fail(Error::InvalidProviderValue);
      set().provider = *provider;
    }
    TRY(readModel("codex_model", "codex", Error::InvalidCodexModelType, Error::InvalidCodexModelValue));
    TRY(readModel("grok_model", "grok", Error::InvalidGrokModelType, Error::InvalidGrokModelValue));
    TRY(readModels());

    if (const std::string* mode = TRY(text("permission_mode", Error::InvalidPermissionModeType))) {
      set().permissionMode = values::parseMode(*mode);
      if (!set().permissionMode) return fail(Error::InvalidPermissionMode);
    }
    TRY(readCredentialSource());
    TRY(readSwitch(object_,
                   {"yolo_acknowledged", &Settings::yoloAcknowledged, Error::InvalidYoloAcknowledgedType}));
    if (const json::Value* limits = object_.find("context_limits")) {
      set().contextLimits = TRY(parseContextLimits(*limits));
    }
    TRY(readToolPlacement());
    if (const std::string* choice =
            TRY(text("first_call_tool_choice", Error::InvalidFirstCallToolChoiceType))) {
      if (text::equalsIgnoreCase(text::trim(*choice), "auto"))
        set().firstCallToolChoice = FirstCallToolChoice::automatic;
      if (text::equalsIgnoreCase(text::trim(*choice), "none"))
        set().firstCallToolChoice = FirstCallToolChoice::none;
    }
    if (const std::string* model = TRY(text("review_model", Error::InvalidReviewModelType))) {
      const std::string_view id = text::trim(*model);
      if (!id.empty() && !connections::validateModelId(id)) return fail(Error::InvalidReviewModelValue);
      if (!id.empty()) set().reviewModel = id;
    }
    TRY(readSandboxName("sandbox_team", &Settings::sandboxTeam, Error::InvalidSandboxTeamType,
                        Error::InvalidSandboxTeamValue));
    TRY(readSandboxName("sandbox_project", &Settings::sandboxProject, Error::InvalidSandboxProjectType,
                        Error::InvalidSandboxProjectValue));
    for (const SwitchKey& key : switchKeys) TRY(readSwitch(object_, key));
    if (const std::string* channel = TRY(text("update_channel", Error::InvalidUpdateChannelType))) {
      set().updateChannel = settings::parseChannel(*channel);
      if (!set().updateChannel) return fail(Error::InvalidUpdateChannelValue);
    }
    if (const std::string* theme = TRY(text("theme", Error::InvalidThemeType)); theme && !theme->empty()) {
      set().theme = *theme;
    }
    TRY(readSkillFolders());
    if (const json::Value* history = object_.find("prompt_history")) {
      if (!history->object()) return fail(Error::InvalidPromptHistoryType);
      TRY(readSwitch(*history,
                     {"enabled", &Settings::promptHistory, Error::InvalidPromptHistoryEnabledType}));
    }
    if (const json::Value* experimental = object_.find("experimental")) {
      if (!experimental->object()) return fail(Error::InvalidExperimentalType);
      TRY(readSwitch(*experimental,
                     {"hooks", &Settings::experimentalHooks, Error::InvalidExperimentalHooksType}));
      for (const SwitchKey& key : experimentalKeys) TRY(readSwitch(*experimental, key));
    }
    if (const json::Value* effort = object_.find("effort")) {
      if (!effort->isNull() && !effort->string()) return fail(Error::InvalidEffortType);
      set().effort = effort->isNull() ? ReasoningEffort() : base::parseAutoOrName(*effort->string());
      if (!set().effort) return fail(Error::InvalidEffortValue);
    }
    // A workspace's entry has no say in what the footer shows of the workspace.
    const std::size_t footerKeys = source_ == SettingsSource::workspace ? 2 : 3;
    TRY(readSwitches("statusLine", "status_line", std::span(statusLineKeys).first(footerKeys)));
    TRY(readSwitches("notifications", "sound", soundKeys));
    return readPermission();
  }

  Result<> readProjectKeys() {
    if (const json::Value* value = object_.find("provider_order")) {
      if (!value->array()) return fail(Error::InvalidProviderOrderValue);
      std::vector<std::string> order;
      for (const json::Value& item : *value->array()) {
        if (!item.string() || !connections::addToOrder(order, *item.string())) {
          return fail(Error::InvalidProviderOrderValue);
        }
      }
      set().providerOrder = std::move(order);
    }
    TRY(readSwitch(object_,
                   {"provider_strict", &Settings::providerStrict, Error::InvalidProviderStrictType}));
    set().maxAgentSteps = TRY(
        wholeNumber("max_agent_steps", 0, Error::InvalidMaxAgentStepsType, Error::InvalidMaxAgentStepsValue));
    set().maxToolResultBytes =
        TRY(wholeNumber("max_tool_result_bytes", 1024, Error::InvalidMaxToolResultBytesType,
                        Error::InvalidMaxToolResultBytesValue));
    return readSwitch(object_, {"context", &Settings::context, Error::InvalidContextType});
  }

  // The text under a key; a null pointer when the key is absent.
  Result<const std::string*> text(std::string_view key, Error wrongType) {
    const json::Value* value = object_.find(key);
    if (value && !value->string()) return fail(wrongType);
    return value ? value->string() : nullptr;
  }

  Result<std::optional<std::uint64_t>> wholeNumber(std::string_view key, std::uint64_t least, Error wrongType,
                                                   Error wrongValue) {
    const json::Value* value = object_.find(key);
    if (!value) return std::nullopt;
    if (!value->integer() && !value->unsignedInteger()) return fail(wrongType);
    if (value->unsignedInteger().value_or(0) < least || !value->unsignedInteger()) return fail(wrongValue);
    return value->unsignedInteger();
  }

  Result<> readSwitch(const json::Value& object, const SwitchKey& key) {
    const json::Value* value = object.find(key.name);
    if (!value) return {};
    if (!value->boolean()) return fail(key.wrongType);
    (set().*key.member).chosen = value->boolean();
    return {};
  }

  // Switches under a key and its older name. The older one gives way, and nothing wrong in it counts.
  Result<> readSwitches(std::string_view olderName, std::string_view name, std::span<const SwitchKey> keys) {
    const json::Value* older = object_.find(olderName);
    const json::Value* current = object_.find(name);
    if (current && !current->object()) log::trace("config", "{} is not an object: ignored", name);
    for (const SwitchKey& key : keys) {
      if (current && current->find(key.name)) {
        TRY(readSwitch(*current, key));
      } else if (const json::Value* value = older ? older->find(key.name) : nullptr;
                 value && value->boolean()) {
        (set().*key.member).chosen = value->boolean();
      }
    }
    return {};
  }

  Result<> addModel(std::string provider, const json::Value& value, Error wrongType, Error wrongValue) {
    constexpr std::size_t mostPreferences = 35;
    if (!value.string()) return fail(wrongType);
    if (!connections::validateModelId(*value.string())) return fail(wrongValue);
    Settings one;
    one.models.push_back({std::move(provider), *value.string()});
    set().overlay(std::move(one));
    if (set().models.size() > mostPreferences) return fail(Error::TooManyModelPreferences);
    return {};
  }

  Result<> readModel(std::string_view key, std::string_view provider, Error wrongType, Error wrongValue) {
    const json::Value* value = object_.find(key);
    if (!value) return {};
    return addModel(std::string(provider), *value, wrongType, wrongValue);
  }

  Result<> readModels() {
    const json::Value* value = object_.find("models");
    if (!value) return {};
    if (!value->object()) return fail(Error::InvalidModelType);
    for (const json::Member& member : *value->object()) {
      const auto provider = base::parseProviderName(member.key);
      if (!provider) return fail(Error::InvalidProviderValue);
      TRY(addModel(std::string(base::providerName(*provider)), member.value, Error::InvalidModelType,
                   Error::InvalidModelValue));
    }
    return {};
  }

  Result<> readCredentialSource() {
    const std::string* name = TRY(text("credential_source", Error::InvalidCredentialSourceType));
    if (!name) return {};
    set().credentialSource = parseCredentialKind(*name);
    if (!set().credentialSource || *set().credentialSource >= CredentialKind::hostManaged) {
      return fail(Error::InvalidCredentialSource);
    }
    return {};
  }

  Result<> readToolPlacement() {
    const json::Value* value = object_.find("tool_placement");
    if (!value) return {};
    if (!value->object()) return fail(Error::InvalidToolPlacementType);
    for (const json::Member& member : *value->object()) {
      const auto tool = toolPlacement::findTool(member.key);
      if (!tool) return fail(Error::UnknownToolPlacementTool);
      const auto word =
          member.value.string() ? toolPlacement::parseWord(*member.value.string()) : std::nullopt;
      if (!word) return fail(Error::InvalidToolPlacementValue);
      set().toolPlacement[*tool] = word->placement;
    }
    return {};
  }

  Result<> readSandboxName(std::string_view key, std::optional<std::string> Settings::*member,
                           Error wrongType, Error wrongValue) {
    const std::string* name = TRY(text(key, wrongType));
    if (!name) return {};
    if (!values::isShortName(*name, 100)) return fail(wrongValue);
    set().*member = *name;
    return {};
  }

  Result<> readSkillFolders() {
    const json::Value* value = object_.find("skill_symlink_authorities");
    if (!value) return {};
    const json::Array* items = value->array();
    if (!items || items->size() > 32) return fail(Error::InvalidSkillSymlinkAuthorities);
    std::vector<std::string> folders;
    for (const json::Value& item : *items) {
      const std::string* folder = item.string();
      if (!folder || !folder->starts_with('/') || (*folder + "/").find("/../") != std::string::npos) {
        return fail(Error::InvalidSkillSymlinkAuthorities);
      }
      folders.push_back(*folder);
    }
    set().skillSymlinkAuthorities = std::move(folders);
    return {};
  }

  Result<> readPermission() {
    const json::Value* value = object_.find("permission");
    if (!value) return {};
    std::vector<PermissionRule> rules;
    const auto add = [&](std::string_view tool, std::string_view pattern,
                         const json::Value& action) -> Result<> {
      if (!action.string()) return fail(Error::InvalidPermissionRulesType);
      const auto word = values::parseAction(*action.string());
      if (!word) return fail(Error::InvalidPermissionAction);
      rules.push_back({std::string(tool), std::string(pattern), *word});
      return {};
    };
    if (!value->object()) {
      TRY(add("*", "*", *value));
    } else {
      for (const json::Member& tool : *value->object()) {
        const std::string_view name = text::trim(tool.key);
        if (name.empty()) return fail(Error::InvalidPermissionRuleTool);
        if (!tool.value.object()) {
          TRY(add(name, "*", tool.value));
          continue;
        }
        for (const json::Member& rule : *tool.value.object())
          TRY(add(name, text::trim(rule.key), rule.value));
      }
    }
    set().permission = std::move(rules);
    return {};
  }

  Settings& set() { return out_.settings; }

  const json::Value& object_;
  SettingsSource source_;
  settings::ParsedObject out_;
};

}  // namespace

Result<settings::ParsedObject> settings::parseObject(const json::Value& value, SettingsSource source,
                                                     const shortcuts::CommandFilter& mayRun) {
  return ObjectReader(value, source).read(mayRun);
}

std::optional<UpdateChannel> settings::parseChannel(std::string_view text) {
  if (text == "stable") return UpdateChannel::stable;
  if (text == "dev") return UpdateChannel::dev;
  return {};
}

}  // namespace tarv
