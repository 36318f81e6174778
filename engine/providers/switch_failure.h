// Why a provider can't become the chosen one: its models could not be listed.
#pragma once

#include <string>

#include "engine/providers/backend.h"

namespace tarv::providers {

enum class SwitchSurface : std::uint8_t { terminal, commandLine, otherClient };

// One whole sentence. `credential` is the kind that the list was asked for with.
std::string describeSwitchFailure(const ProviderRef& provider, const ModelListFailure& failure,
                                  std::optional<CredentialKind> credential, SwitchSurface surface);

}  // namespace tarv::providers
