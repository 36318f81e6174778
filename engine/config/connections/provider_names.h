// How people read the built-in providers' names.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/provider_ref.h"

namespace tarv::connections {

// "Quorvel AI Gateway", "Codex", "Grok", "Google", or the custom connection's own name.
std::string displayName(const ProviderRef& provider);

// What an account there is called: "Quorvel AI Gateway", "Codex subscription" ... "Configured provider".
std::string_view accountLabel(ProviderKind kind);

// "Gateway", "Codex", "Grok", "Google", "Configured": the first word of sentences about it.
std::string_view shortName(ProviderKind kind);

}  // namespace tarv::connections
