#include "engine/config/settings/settings_object.h"

#include <algorithm>
#include <tuple>

namespace tarv {
namespace {

// The members that a later object replaces whole.
constexpr std::tuple optionalMembers{&Settings::providers,
                                     &Settings::provider,
                                     &Settings::effort,
                                     &Settings::reviewModel,
                                     &Settings::credentialSource,
                                     &Settings::providerOrder,
                                     &Settings::firstCallToolChoice,
                                     &Settings::permissionMode,
                                     &Settings::permission,
                                     &Settings::autoCompactPercent,
                                     &Settings::maxAgentSteps,
                                     &Settings::maxToolResultBytes,
                                     &Settings::skillSymlinkAuthorities,
                                     &Settings::sandboxTeam,
                                     &Settings::sandboxProject,
                                     &Settings::theme,
                                     &Settings::shortcuts,
                                     &Settings::updateChannel,
                                     &Settings::context,
                                     &Settings::providerStrict,
                                     &Settings::fastMode,
                                     &Settings::fastModeModelBound,
                                     &Settings::ultrafastMode,
                                     &Settings::yoloAcknowledged,
                                     &Settings::slashMenuCategories,
                                     &Settings::collapseToolCalls,
                                     &Settings::sessionTitles,
                                     &Settings::cacheWarming,
                                     &Settings::messageBackground,
                                     &Settings::autoUpgrade,
                                     &Settings::jornResumeRule,
                                     &Settings::jornSessionRename,
                                     &Settings::promptHistory,
                                     &Settings::statusLineContext,
                                     &Settings::statusLineSession,
                                     &Settings::statusLineWorkspace,
                                     &Settings::soundTurnEnd,
                                     &Settings::soundAttentionRequired,
                                     &Settings::soundMax,
                                     &Settings::experimentalHooks,
                                     &Settings::experimentalMonitor,
                                     &Settings::experimentalSandboxExecution,
                                     &Settings::experimentalWorkspaceCapture};

template <class T>
void replaceIfSet(std::optional<T>& mine, std::optional<T>& later) {
  if (later) mine = std::move(later);
}
void replaceIfSet(Switch& mine, Switch& later) {
  replaceIfSet(mine.chosen, later.chosen);
}

}  // namespace

void Settings::overlay(Settings later) {
  std::apply([&](auto... member) { (replaceIfSet(this->*member, later.*member), ...); }, optionalMembers);
  for (std::size_t i = 0; i < toolPlacement.size(); ++i)
    replaceIfSet(toolPlacement[i], later.toolPlacement[i]);
  for (std::size_t i = 0; i < contextLimits.size(); ++i)
    replaceIfSet(contextLimits[i], later.contextLimits[i]);
  for (ModelPreference& preference : later.models) {
    const auto mine = std::ranges::find(models, preference.provider, &ModelPreference::provider);
    if (mine == models.end()) {
      models.push_back(std::move(preference));
    } else {
      mine->model = std::move(preference.model);
    }
  }
}

const std::string* Settings::modelFor(std::string_view provider) const {
  const auto preference = std::ranges::find(models, provider, &ModelPreference::provider);
  return preference == models.end() ? nullptr : &preference->model;
}

}  // namespace tarv
