// Checks the variables that point the engine's connections somewhere, so that a mistake is told at once.
#pragma once

#include <vector>

#include "engine/config/settings/settings_notice.h"

namespace tarv::settings {

// The proxy variables and TARV_GATEWAY_BASE_URL.
void addConnectionNotices(std::vector<SettingsNotice>& notices);

}  // namespace tarv::settings
