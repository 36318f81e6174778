#include "engine/config/settings/settings_readers.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/config/connections/provider_order.h"
#include "engine/config/values/value_words.h"

namespace tarv::settings {
namespace {

Result<const std::string*> text(const SettingsKey& key, const json::Value& value) {
  if (!value.string()) return fail(key.wrongType);
  return value.string();
}

Result<> addModel(Settings& settings, std::string provider, const SettingsKey& key,
                  const json::Value& value) {
  constexpr std::size_t mostPreferences = mostConfiguredProviders + 4;
  const std::string* model = TRY(text(key, value));
  if (!connections::validateModelId(*model)) return fail(key.wrongValue);
  Settings one;
  one.models.push_back({std::move(provider), *model});
  overlayModels(settings, one);
  if (settings.models.size() > mostPreferences) return fail(Error::TooManyModelPreferences);
  return {};
}

template <class Table>
void overlayEach(Table& table, Table& later) {
  for (std::size_t i = 0; i < table.size(); ++i) {
    if (later[i]) table[i] = std::move(later[i]);
  }
}

}  // namespace

Result<> readSwitch(Switch& member, Error wrongType, const json::Value& value) {
  if (!value.boolean()) return fail(wrongType);
  member.chosen = value.boolean();
  return {};
}

Result<std::uint64_t> readNumber(const SettingsKey& key, const json::Value& value) {
  if (!value.integer() && !value.unsignedInteger()) return fail(key.wrongType);
  const auto number = value.unsignedInteger();
  const auto within = [&](std::uint64_t least, std::uint64_t most) {
    return *number >= least && *number <= most;
  };
  if (!number || !within(static_cast<std::uint64_t>(key.least.value_or(0)),
                         key.most ? static_cast<std::uint64_t>(*key.most) : UINT64_MAX)) {
    return fail(key.wrongValue);
  }
  return *number;
}

Result<> readText(std::optional<std::string>& member, const SettingsKey& key, const json::Value& value) {
  const std::string* name = TRY(text(key, value));
  if (key.shortName && !values::isShortName(*name, 100)) return fail(key.wrongValue);
  if (!key.words.empty() && std::ranges::find(key.words, *name) == key.words.end())
    return fail(key.wrongValue);
  member = *name;
  return {};
}

Result<> refuseRetired(Settings&, const SettingsKey& key, const json::Value&) {
  return fail(key.wrongType);
}

Result<> readProviders(Settings& settings, const SettingsKey&, const json::Value& value) {
  ConfigPath path;
  settings.providers = TRY(connections::parseObject(value, nullptr, path));
  return {};
}

Result<> readProvider(Settings& settings, const SettingsKey& key, const json::Value& value) {
  const auto provider = base::parseProviderName(*TRY(text(key, value)));
  if (!provider) return fail(key.wrongValue);
  settings.provider = *provider;
  return {};
}

Result<> readOlderModel(Settings& settings, const SettingsKey& key, const json::Value& value) {
  return addModel(settings, std::string(splitKeyPath(key.olderFormOf).rest), key, value);
}

Result<> readModels(Settings& settings, const SettingsKey& key, const json::Value& value) {
  if (!value.object()) return fail(key.wrongType);
  for (const json::Member& member : *value.object()) {
    const auto provider = base::parseProviderName(member.key);
    if (!provider) return fail(Error::InvalidProviderValue);
    TRY(addModel(settings, std::string(base::providerName(*provider)), key, member.value));
  }
  return {};
}

Result<> readPermissionMode(Settings& settings, const SettingsKey& key, const json::Value& value) {
  settings.permissionMode = values::parseMode(*TRY(text(key, value)));
  return settings.permissionMode ? Result<>() : fail(key.wrongValue);
}

Result<> readCredentialSource(Settings& settings, const SettingsKey& key, const json::Value& value) {
  settings.credentialSource = parseCredentialKind(*TRY(text(key, value)));
  const bool known = settings.credentialSource && *settings.credentialSource < CredentialKind::hostManaged;
  return known ? Result<>() : fail(key.wrongValue);
}

Result<> readContextLimits(Settings& settings, const SettingsKey&, const json::Value& value) {
  if (!value.object()) return fail(Error::InvalidContextLimitsType);
  for (const json::Member& member : *value.object()) {
    const auto kind = contextLimits::parseName(member.key);
    if (!kind) return fail(Error::UnknownContextLimit);
    auto& limit = settings.contextLimits[static_cast<std::size_t>(*kind)];
    if (const auto number = member.value.unsignedInteger()) {
      limit = ContextLimitSetting{.value = *number};
    } else if (const std::string* text = member.value.string()) {
      limit = TRY(contextLimits::parseValue(*text));
    } else {
      return fail(Error::InvalidContextLimitValue);
    }
  }
  return {};
}

Result<> readToolPlacement(Settings& settings, const SettingsKey&, const json::Value& value) {
  if (!value.object()) return fail(Error::InvalidToolPlacementType);
  for (const json::Member& member : *value.object()) {
    const auto tool = toolPlacement::findTool(member.key);
    if (!tool) return fail(Error::UnknownToolPlacementTool);
    const auto word = member.value.string() ? toolPlacement::parseWord(*member.value.string()) : std::nullopt;
    if (!word) return fail(Error::InvalidToolPlacementValue);
    settings.toolPlacement[*tool] = word->placement;
  }
  return {};
}

Result<> readFirstCallToolChoice(Settings& settings, const SettingsKey& key, const json::Value& value) {
  const std::string_view choice = text::trim(*TRY(text(key, value)));
  if (text::equalsIgnoreCase(choice, "auto")) settings.firstCallToolChoice = FirstCallToolChoice::automatic;
  if (text::equalsIgnoreCase(choice, "none")) settings.firstCallToolChoice = FirstCallToolChoice::none;
  return {};
}

Result<> readReviewModel(Settings& settings, const SettingsKey& key, const json::Value& value) {
  const std::string_view id = text::trim(*TRY(text(key, value)));
  if (id.empty()) return {};
  if (!connections::validateModelId(id)) return fail(key.wrongValue);
  settings.reviewModel = id;
  return {};
}

Result<> readUpdateChannel(Settings& settings, const SettingsKey& key, const json::Value& value) {
  settings.updateChannel = parseChannel(*TRY(text(key, value)));
  return settings.updateChannel ? Result<>() : fail(key.wrongValue);
}

Result<> readTheme(Settings& settings, const SettingsKey& key, const json::Value& value) {
  const std::string* theme = TRY(text(key, value));
  if (!theme->empty()) settings.theme = *theme;
  return {};
}

Result<> readEffort(Settings& settings, const SettingsKey& key, const json::Value& value) {
  settings.effort = value.isNull() ? ReasoningEffort() : base::parseAutoOrName(*TRY(text(key, value)));
  return settings.effort ? Result<>() : fail(key.wrongValue);
}

Result<> readProviderOrder(Settings& settings, const SettingsKey& key, const json::Value& value) {
  if (!value.array()) return fail(key.wrongType);
  std::vector<std::string> order;
  for (const json::Value& item : *value.array()) {
    if (!item.string() || !connections::addToOrder(order, *item.string())) return fail(key.wrongValue);
  }
  settings.providerOrder = std::move(order);
  return {};
}

Result<> readSkillFolders(Settings& settings, const SettingsKey& key, const json::Value& value) {
  const json::Array* items = value.array();
  if (!items || items->size() > 32) return fail(key.wrongValue);
  std::vector<std::string> folders;
  for (const json::Value& item : *items) {
    const std::string* folder = item.string();
    if (!folder || !folder->starts_with('/') || (*folder + "/").find("/../") != std::string::npos) {
      return fail(key.wrongValue);
    }
    folders.push_back(*folder);
  }
  settings.skillSymlinkAuthorities = std::move(folders);
  return {};
}

Result<> readPermission(Settings& settings, const SettingsKey& key, const json::Value& value) {
  std::vector<PermissionRule> rules;
  const auto add = [&](std::string_view tool, std::string_view pattern,
                       const json::Value& action) -> Result<> {
    const auto word = values::parseAction(*TRY(text(key, action)));
    if (!word) return fail(Error::InvalidPermissionAction);
    rules.push_back({std::string(tool), std::string(pattern), *word});
    return {};
  };
  if (!value.object()) TRY(add("*", "*", value));
  for (const json::Member& tool : value.object() ? *value.object() : json::Object()) {
    const std::string_view name = text::trim(tool.key);
    if (name.empty()) return fail(Error::InvalidPermissionRuleTool);
    if (!tool.value.object()) {
      TRY(add(name, "*", tool.value));
      continue;
    }
    for (const json::Member& rule : *tool.value.object()) TRY(add(name, text::trim(rule.key), rule.value));
  }
  settings.permission = std::move(rules);
  return {};
}

void overlayModels(Settings& settings, Settings& later) {
  for (ModelPreference& preference : later.models) {
    const auto mine = std::ranges::find(settings.models, preference.provider, &ModelPreference::provider);
    if (mine == settings.models.end()) {
      settings.models.push_back(std::move(preference));
    } else {
      mine->model = std::move(preference.model);
    }
  }
}

void overlayContextLimits(Settings& settings, Settings& later) {
  overlayEach(settings.contextLimits, later.contextLimits);
}

void overlayToolPlacement(Settings& settings, Settings& later) {
  overlayEach(settings.toolPlacement, later.toolPlacement);
}

}  // namespace tarv::settings
