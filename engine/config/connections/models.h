// Choosing a model by the settings, and an effort by what the model takes.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "engine/base/provider_ref.h"
#include "engine/config/settings/settings_object.h"

namespace tarv {

namespace connections {

// The model saved for the provider, else its own default. Errors, where there is none: CodexModelNotSelected,
// GrokModelNotSelected, ConfiguredModelNotSelected.
Result<std::string> resolveStartModel(const Settings& settings, const ProviderRef& provider);

}  // namespace connections

namespace connections {

// The effort that comes nearest to the one asked for: the same name, else the strongest that is not stronger,
// else the weakest. Automatic when none of them compares.
ReasoningEffort pickSupportedEffort(std::span<const ReasoningEffort> supported,
                                    const ReasoningEffort& requested);

}  // namespace connections
}  // namespace tarv
