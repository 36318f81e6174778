// The maker's AI gateway as a provider.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "engine/providers/backend.h"

namespace tarv::gateway {

std::unique_ptr<ProviderBackend> makeBackend();

// Where its model calls go. Error: InvalidE2EGatewayUrl.
Result<std::string> chatUrl();

// "Gateway endpoint at 127.0.0.1:8080 is not answering" for a URL at a gateway of the user's own, else empty.
std::string notAnswering(std::string_view url);

}  // namespace tarv::gateway
