// What a run knows of its models, its credential and its surroundings.
#pragma once

#include "engine/agent/turn/turn_facts.h"
#include "engine/agent/turn/turn_tools.h"
#include "engine/run/run_base.h"

namespace tarv {

class RunFacts : public TurnFacts {
 public:
  // Both lent. `interactive`: somebody can answer questions.
  RunFacts(RunBase& base, TurnTools& tools, bool interactive, CancelToken cancel)
      : base_(base), tools_(tools), interactive_(interactive), cancel_(std::move(cancel)) {}

  Result<ModelCapabilities> modelInfo(std::string_view model, bool wait) override {
    return base_.modelInfo(model, wait);
  }
  std::optional<CatalogFailureReason> catalogueFailure() override;
  Result<std::optional<Credential>> refreshCredential(CredentialKind kind, CredentialRefresh how) override {
    return run::renewCredential(base_.settings, kind, how, cancel_);
  }
  Result<std::vector<std::string>> runtimeContext() override;

 private:
  RunBase& base_;
  TurnTools& tools_;
  const bool interactive_;
  const CancelToken cancel_;
};

}  // namespace tarv
