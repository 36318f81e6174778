// The settings' pages, and what each is in the middle of.
#pragma once

#include "src/config/providers.h"
#include "src/tasks/usage.h"
#include "src/ui/text_input.h"

namespace tarv::app {

enum class SettingsPage : std::uint8_t {
  general,
  appearance,
  memory,
  extras,
  pet,
  import,
  providers,
  runtime,
  skills,
  shortcuts,
  usage,
  about
};

// The first run.
struct OnboardingState {
  std::optional<int> step;  // 0 is the cover, 4 the last screen; none once it is over
  bool language_open = false;
};

struct SettingsState {
  OnboardingState onboarding;
  SettingsPage page = SettingsPage::providers;
  ui::Entity<ui::TextInput> filter;   // of the pages' names
  std::optional<std::string> notice;  // how the latest action went
  bool notice_failed = false;

  // Providers
  config::ProviderList providers;
  std::optional<std::string> key_for;     // whose key is being typed
  std::optional<std::string> signing_in;  // whose page the user is on
  std::shared_ptr<CancelSource> sign_in;
  bool adding = false;  // the form of a provider of the user's own
  std::size_t protocol = 0;
  bool needs_key = true;
  ui::Entity<ui::TextInput> provider_search, key, name, address, model;

  ui::Entity<ui::TextInput> proxy, no_proxy;
  std::optional<std::string> open_color;  // whose picker shows: "accent", "bg" or "text"
  ui::Entity<ui::TextInput> hex;
  std::shared_ptr<const threads::UsageStats> usage;  // null until it is read
};

}  // namespace tarv::app
