// The maker's AI gateway as a provider.
#pragma once

#include <memory>

#include "engine/providers/backend.h"

namespace tarv::gateway {

std::unique_ptr<ProviderBackend> makeBackend();

// More exact than the status alone: the body may say that an upstream provider found the request too large.
ProviderErrorKind errorKindForStatus(int status, std::string_view body);

}  // namespace tarv::gateway
