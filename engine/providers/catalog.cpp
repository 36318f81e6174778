#include "engine/providers/catalog.h"

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/providers/gateway_backend.h"
#include "native/threads.h"

namespace tarv {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t maxPassModels = 64;

// "gateway_unavailable"
std::string_view failureReasonName(CatalogFailureReason reason) {
  constexpr std::string_view names[] = {"authentication", "rate_limited",       "gateway_unavailable",
                                        "cancellation",   "transport",          "malformed_response",
                                        "http_status",    "resource_exhausted", "runtime"};
  return names[static_cast<std::size_t>(reason)];
}

std::mutex passMutex;
std::vector<std::string>& passModels() {
  static std::vector<std::string> models;
  return models;
}

void publishPassModels(const std::vector<ModelEntry>& models) {
  std::vector<std::string> ids;
  for (const ModelEntry& model : models) {
    const auto same = [&model](const std::string& id) { return text::equalsIgnoreCase(id, model.id); };
    if (model.ombrelPass && ids.size() < maxPassModels && std::ranges::none_of(ids, same))
      ids.push_back(model.id);
  }
  const std::lock_guard lock(passMutex);
  passModels() = std::move(ids);
}

}  // namespace

// One load on its own thread.
struct ModelCatalog::Job {
  Job(std::shared_ptr<ProviderBackend> backend, ModelListRequest request, Key key) : key(std::move(key)) {
    request.control.cancel = cancel.token();
    thread = native::threadOrHere([this, backend = std::move(backend), request = std::move(request)]() mutable {
      if (auto renewed = request.renewCredential ? request.renewCredential() : std::nullopt)
        request.credential = std::move(renewed);
      auto loaded = backend->listModels(request);
      const std::lock_guard lock(mutex);
      result = std::move(loaded);
      done.notify_all();
    });
  }
  ~Job() { cancel.cancel(); }

  bool waitUntil(Clock::time_point end) {
    std::unique_lock lock(mutex);
    return done.wait_until(lock, end, [this] { return result.has_value(); });
  }

  const Key key;
  CancelSource cancel;  // its own: a cancelled turn leaves the list to the next one
  const Clock::time_point startedAt = Clock::now();
  std::mutex mutex;
  std::condition_variable done;
  std::optional<std::expected<std::vector<ModelEntry>, ModelListFailure>> result;
  std::jthread thread;  // last: it uses the rest
};

ModelCatalog::ModelCatalog() = default;
ModelCatalog::~ModelCatalog() = default;
ModelCatalog::ModelCatalog(ModelCatalog&&) noexcept = default;
ModelCatalog& ModelCatalog::operator=(ModelCatalog&&) noexcept = default;

bool ModelCatalog::hasNews() const {
  return job_ && job_->waitUntil(Clock::now());
}

ModelCatalog::Key ModelCatalog::keyOf(const ProviderBackend& backend, const ModelListRequest& request) {
  Key key{.provider = backend.provider()};
  if (request.hostManaged) key.credential = CredentialKind::hostManaged;
  if (!request.credential) return key;
  key.credential = request.credential->kind;
  key.account = request.credential->accountId.value_or("") + '\0' + request.credential->teamId.value_or("");
  return key;
}

void ModelCatalog::refresh(std::shared_ptr<ProviderBackend> backend, const ModelListRequest& request) {
  std::erase_if(retired_, [](const auto& job) { return job->waitUntil(Clock::now()); });
  const Key key = keyOf(*backend, request);
  if (job_ && job_->key != key) {
    job_->cancel.cancel();
    retired_.push_back(std::move(job_));
  }
  if (job_ && job_->waitUntil(Clock::now())) takeResult();
  const auto age = backend->listAge();
  const bool current = key_ == key && (!age || Clock::now() - loadedAt_ < *age);
  if (!job_ && !current) job_ = std::make_unique<Job>(std::move(backend), request, key);
}

Result<> ModelCatalog::ensureFresh(std::shared_ptr<ProviderBackend> backend, const ModelListRequest& request,
                                   std::chrono::milliseconds longest) {
  refresh(std::move(backend), request);
  if (!job_) return {};
  const auto end = job_->startedAt + longest;
  while (true) {
    if (request.control.cancel.cancelled()) return fail(Error::Cancelled);
    if (job_->waitUntil(std::min(end, Clock::now() + std::chrono::milliseconds(10)))) break;
    if (Clock::now() >= end) {
      log::trace("catalog", "event=model_list_late provider={}", base::providerName(job_->key.provider));
      return {};
    }
  }
  takeResult();
  return {};
}

void ModelCatalog::takeResult() {
  const std::unique_ptr<Job> job = std::move(job_);
  const bool changed = key_ != job->key;
  const bool gateway = job->key.provider.kind == ProviderKind::gateway;
  if (!*job->result && job->result->error().reason == CatalogFailureReason::cancellation) return;
  key_ = job->key;
  loadedAt_ = job->startedAt;
  if (*job->result) {
    models_ = std::move(**job->result);
    loaded_ = true;
    failure_.reset();
  } else {
    failure_ = job->result->error();
    if (changed) {
      models_.clear();
      loaded_ = false;
    }
    log::trace("catalog", "event=model_list_failed reason={} kept={}", failureReasonName(failure_->reason),
               loaded_);
  }
  if (gateway && (*job->result || changed)) publishPassModels(models_);
}

std::vector<std::string> catalog::ombrelPassModels() {
  const std::lock_guard lock(passMutex);
  return passModels();
}

std::string providers::listingErrorText(CatalogFailureReason reason, bool gateway) {
  const auto why = [&]() -> std::string {
    switch (reason) {
      case CatalogFailureReason::transport: {
        const std::string silent =
            gateway ? gateway::notAnswering(connections::gatewayBaseUrl()) : std::string();
        if (!silent.empty()) return silent;
        return std::string("couldn't connect to ") + (gateway ? "AI Gateway" : "the model provider") +
               "; check your network connection or firewall";
      }
      case CatalogFailureReason::cancellation:
        return "the request was cancelled";
      case CatalogFailureReason::authentication:
        return "AuthenticationRejected";
      case CatalogFailureReason::malformedResponse:
        return "MalformedResponse";
      case CatalogFailureReason::resourceExhausted:
        return "OutOfMemory";
      default:
        return "Unavailable";
    }
  };
  return "could not list models: " + why();
}

Error providers::listingErrorCode(CatalogFailureReason reason) {
  switch (reason) {
    case CatalogFailureReason::authentication:
      return Error::AuthenticationRejected;
    case CatalogFailureReason::rateLimited:
      return Error::RateLimited;
    case CatalogFailureReason::gatewayUnavailable:
      return Error::GatewayUnavailable;
    case CatalogFailureReason::cancellation:
      return Error::Cancelled;
    case CatalogFailureReason::transport:
      return Error::TransportFailure;
    case CatalogFailureReason::malformedResponse:
      return Error::MalformedResponse;
    case CatalogFailureReason::resourceExhausted:
      return Error::OutOfMemory;
    default:
      return Error::Unavailable;
  }
}

}  // namespace tarv
