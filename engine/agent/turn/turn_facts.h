// What a run knows of its models, its credentials and its surroundings.
#pragma once

#include "engine/base/credential.h"
#include "engine/base/error.h"
#include "engine/config/connections/model_entry.h"
#include "engine/providers/backend.h"

namespace tarv {

// Of the credential for the next call.
enum class CredentialRefresh : std::uint8_t { ifNeeded, force, reload, stored };

class TurnFacts {
 public:
  virtual ~TurnFacts() = default;

  // What is known of a model by now; with `wait` the provider's list of models is waited for a moment. After
  // an error what the provider's code says of the model must do.
  virtual Result<ModelCapabilities> modelInfo(std::string_view /*model*/, bool /*wait*/) {
    return fail(Error::NotFound);
  }
  virtual std::optional<CatalogFailureReason> catalogueFailure() { return std::nullopt; }
  // The renewed credential of the same account; nothing when the one in use still holds.
  virtual Result<std::optional<Credential>> refreshCredential(CredentialKind, CredentialRefresh) {
    return std::nullopt;
  }
  // Texts for the model on where it works (turnContext::runtimeContext), asked for again at each step.
  virtual Result<std::vector<std::string>> runtimeContext() { return std::vector<std::string>(); }
};

}  // namespace tarv
