// The one way to call a model.
#pragma once

#include "engine/providers/backend.h"

namespace tarv::providers {

// Runs one call: refuses a malformed prompt, tells the request's observer, and makes sure that the provider
// asked for admission before it sent anything. Move the request in: it holds the whole conversation.
ModelCallOutcome buildCallOutcome(ProviderBackend& backend, ModelCallRequest request, CallFailureNote& note);

}  // namespace tarv::providers
