// Google, with a Gemini API key or with the plan of a signed-in account.
#pragma once

#include <memory>

#include "engine/providers/backend.h"

namespace tarv::gemini {

std::unique_ptr<ProviderBackend> makeBackend();

// The models that an API key may use. The backend's own list falls back on the known models; this one fails,
// with `authentication` for a key that Google refuses.
std::expected<std::vector<ModelEntry>, ModelListFailure> requestModels(const Credential& key,
                                                                       const CallControl& control);

}  // namespace tarv::gemini
