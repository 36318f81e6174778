// The settings' pages.
#pragma once

#include "native/std.h"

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

struct SettingsState {
  SettingsPage page = SettingsPage::providers;
};

}  // namespace tarv::app
