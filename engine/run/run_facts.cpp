/*
 * Answers a turn's questions about the model catalogue's failure and the run's surroundings; the
 * context is put together anew at each call, so a permission mode changed in between shows up in
 * the next one.
 */
#include "engine/run/run_facts.h"

#include "engine/agent/context/turn_context.h"

namespace tarv {

std::optional<CatalogFailureReason> RunFacts::catalogueFailure() {
  const auto& failure = base_.catalog.failure();
  return failure ? std::optional(failure->reason) : std::nullopt;
}

Result<std::vector<std::string>> RunFacts::runtimeContext() {
  return turnContext::runtimeContext({.workspace = base_.settings.workspace,
                                      .model = base_.binding(),
                                      .addedFolders = base_.addedFolders,
                                      .permissionMode = tools_.permissionMode(),
                                      .interactive = interactive_});
}

}  // namespace tarv
