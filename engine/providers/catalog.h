// The list of a provider's models, kept for as long as it may be used.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/backend.h"

namespace tarv {

// Belongs to one session or command, and is used by one thread at a time. A list is loaded beside it: whoever
// needs it waits a moment, and goes on with what there is.
class ModelCatalog {
 public:
  ModelCatalog();
  ~ModelCatalog();  // ends a load at once
  ModelCatalog(ModelCatalog&&) noexcept;
  ModelCatalog& operator=(ModelCatalog&&) noexcept;

  // Starts a load when the list is missing, too old, or of another provider or account. Does not wait.
  void refresh(std::shared_ptr<ProviderBackend> backend, const ModelListRequest& request);
  // The same, and waits for it. A load that takes longer goes on: a later call finds its result.
  // Error: Cancelled.
  Result<> ensureFresh(std::shared_ptr<ProviderBackend> backend, const ModelListRequest& request,
                       std::chrono::milliseconds longest = std::chrono::seconds(2));

  // An earlier list stays through a failed refresh.
  const std::vector<ModelEntry>& models() const { return models_; }
  bool loaded() const { return loaded_; }
  bool loading() const { return job_ != nullptr; }
  // A load has ended; the next refresh takes its result.
  bool hasNews() const;
  // Why the last load failed; nothing after a success, and while the first one runs.
  const std::optional<ModelListFailure>& failure() const { return failure_; }

 private:
  struct Job;
  // Whose list it is. Secrets change while the account stays the same.
  struct Key {
    ProviderRef provider;
    std::optional<CredentialKind> credential;
    std::string account;
    bool operator==(const Key&) const = default;
  };
  static Key keyOf(const ProviderBackend& backend, const ModelListRequest& request);
  void takeResult();

  std::vector<ModelEntry> models_;
  std::optional<ModelListFailure> failure_;
  bool loaded_ = false;
  std::optional<Key> key_;
  std::chrono::steady_clock::time_point loadedAt_{};
  std::unique_ptr<Job> job_;
  std::vector<std::unique_ptr<Job>> retired_;  // ended, their threads perhaps not yet
};

namespace catalog {

// The gateway's models that the user's plan covers, as its last list had them; from any thread.
std::vector<std::string> ombrelPassModels();

}  // namespace catalog

namespace providers {

// "could not list models: ..." for the user.
std::string listingErrorText(CatalogFailureReason reason, bool gateway);
Error listingErrorCode(CatalogFailureReason reason);

}  // namespace providers
}  // namespace tarv
