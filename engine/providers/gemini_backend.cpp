/*
 * Sends model calls to Google's Interactions API and lists the models on offer, with an API key,
 * with a subscription plan or for a host-managed request. A call checks its credential and encodes
 * its body before it asks for admission, then streams the answer through decodeStream. Plan calls
 * also share planPause(): a refusal for a used-up allowance begins the pause, later plan calls ask
 * it before anything is sent, and an accepted one ends it. Listing asks Google only with a usable
 * API key and otherwise gives the built-in models.
 */
#include "engine/providers/gemini_backend.h"

#include <algorithm>

#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/providers/exchange.h"
#include "engine/providers/gemini.h"
#include "engine/providers/gemini_failure.h"
#include "engine/providers/gemini_plan.h"
#include "engine/providers/model_request.h"

#ifndef TARV_GEMINI_API
#define TARV_GEMINI_API "https://generativelanguage.googleapis.com"
#endif

namespace tarv::gemini {
namespace {

using namespace providers;

// One hour, used only when the caller has set no deadline.
constexpr net::Milliseconds stallLimit{3600000};  // a long thought says nothing meanwhile
// At most 1 MiB for each page of the model list.
constexpr std::size_t maxPage = 1 << 20;
constexpr int maxPages = 4;

Result<std::string> baseUrl() {
  std::string url =
      TRY(testableUrl("TARV_TEST_GEMINI_BASE_URL", TARV_GEMINI_API, Error::InvalidE2EGeminiBaseUrl));
  // Paths are appended to this address, so a query or fragment would swallow them. Slashes at the
  // end go too, or the path would begin with two.
  if (url.find_first_of("?#") != url.npos) return fail(Error::InvalidE2EGeminiBaseUrl);
  while (url.ends_with('/')) url.pop_back();
  return url;
}

Result<> checkCredential(const Credential* credential) {
  const bool key = credential && credential->kind == CredentialKind::geminiApiKey;
  const bool plan = credential && credential->kind == CredentialKind::googleSubscription;
  // `key` and `plan` are true only for a non-null pointer, so the secret is never read through
  // null.
  if ((!key && !plan) || credential->secret.empty()) return fail(Error::GeminiCredentialRequired);
  // An API key is sent as a header value, which a line break or other control character would
  // spoil.
  if (std::ranges::any_of(credential->secret.view(), text::isControl))
    return fail(key ? Error::InvalidGeminiApiKey : Error::GeminiCredentialRequired);
  return {};
}

class Backend final : public ProviderBackend {
 public:
  const ProviderRef& provider() const override { return ref_; }
  Result<std::string> encode(const ModelCallRequest& request) const override {
    return encodeRequest(request);
  }
  ModelCallOutcome call(const ModelCallRequest& request, CallFailureNote& note) override;
  Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay, const std::vector<ToolCall>&,
                                                  bool, bool keepReasoning) const override {
    // Qualified, because the plain name would find this member itself. The calls and the text flag
    // play no part.
    return gemini::filterReplay(replay, keepReasoning);
  }
  std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(
      const ModelListRequest& request) override;
  // A server may be started, or mended, while a session is open.
  std::optional<std::chrono::milliseconds> listAge() const override { return std::chrono::minutes(1); }
  // An alias is looked up under the id of its built-in model; an unknown name is passed on as it
  // is.
  ModelCapabilities capabilities(std::string_view model) const override {
    return connections::capabilitiesFor(builtinModels(),
                                        findBuiltinModel(model) ? findBuiltinModel(model)->id : model, {});
  }
  std::string_view titleModel() const override { return "gemini-3.5-flash-lite"; }

 private:
  const ProviderRef ref_{ProviderKind::google, {}, {}};
};

ModelCallOutcome Backend::call(const ModelCallRequest& request, CallFailureNote& note) {
  const Credential* credential = request.credential ? &*request.credential : nullptr;
  const bool byHost = request.hostManaged || (credential && credential->kind == CredentialKind::hostManaged);
  // A host-managed call may have no credential at all. Below, the pointer is followed only for a
  // plan or a key, after this check.
  if (!byHost) TRY(checkCredential(credential));
  const bool plan = !byHost && credential->kind == CredentialKind::googleSubscription;
  std::string encoded;
  if (!request.readyBody) encoded = TRY(encode(request));

  StreamTarget target{.name = "google", .url = TRY(baseUrl())};
  target.url += plan ? "/v1beta/interactions:createPerUserQuota" : "/v1beta/interactions";
  // A plan's secret goes along as the target's credential, an API key as a header, and a
  // host-managed call gets neither.
  if (plan) target.credential = &credential->secret;
  if (!plan && !byHost) target.headers.emplace_back("x-goog-api-key", credential->secret.view());
  if (!request.control.deadline) target.stallLimit = stallLimit;

  // Comes after the local checks, so a bad credential or a request that can't be encoded fails
  // without asking for admission.
  TRY(askAdmission(request));
  if (plan) {
    const auto answer = planPause().ask(request.userRetry, std::chrono::steady_clock::now());
    if (!answer.send) {
      log::event(request.trace, "gateway", "google_plan_request_skipped", "reason=monthly_allowance_paused");
      return planUsedUp(answer.resetAfterSeconds);
    }
  }
  auto outcome = streamingExchange(target, request.readyBody ? *request.readyBody : encoded, decodeStream,
                                   request, note);
  // An error of the exchange itself says nothing about the allowance, so the pause stays as it
  // was.
  if (!outcome) return outcome;
  auto* refusal = std::get_if<ProviderFailure>(&*outcome);
  // Only a failure with an HTTP status other than 200 is a refusal. One reported inside an
  // accepted stream isn't, and for a plan it ends the pause just as a good answer does.
  const bool refused = refusal && refusal->status && refusal->status != 200;
  if (refused) describeRefusal(*refusal, plan);
  if (plan && !refused) planPause().end();
  if (plan && refused && refusal->allowanceExhausted) {
    planPause().begin(refusal->retryAfterSeconds, std::chrono::steady_clock::now());
    log::event(request.trace, "gateway", "google_plan_paused", "reason=monthly_allowance reset_after_s={}",
               refusal->retryAfterSeconds.value_or(0));
  }
  return outcome;
}

std::expected<std::vector<ModelEntry>, ModelListFailure> Backend::listModels(
    const ModelListRequest& request) {
  // A malformed key isn't reported here; it leads to the built-in models.
  const bool withKey = !request.hostManaged && request.credential &&
                       request.credential->kind == CredentialKind::geminiApiKey &&
                       checkCredential(&*request.credential);
  if (withKey) {
    auto listed = requestModels(*request.credential, request.control);
    // A cancellation is passed on, while other failures are logged and covered by the built-in
    // list.
    if (listed || listed.error().reason == CatalogFailureReason::cancellation) return listed;
    log::trace("catalog", "event=google_list_failed status={}", listed.error().status.value_or(0));
  }
  return builtinModels();
}

}  // namespace

std::expected<std::vector<ModelEntry>, ModelListFailure> requestModels(const Credential& key,
                                                                       const CallControl& control) {
  const auto base = baseUrl();
  if (!base) return std::unexpected(listFailure(base.error()));
  CallControl limited = control;
  // The five seconds are for all pages together. A caller's deadline in two seconds stays, one in
  // thirty is cut to five.
  const net::Instant limit = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  limited.deadline = std::min(limit, control.deadline.value_or(limit));
  std::vector<ModelEntry> models;
  std::string token;
  // A token left after the fourth page is dropped, and the models read so far are returned.
  for (int page = 0; page < maxPages; ++page) {
    net::Request http{.url = *base + "/v1beta/models?pageSize=1000"};
    // The token is percent-encoded because characters such as & or + would change the query.
    if (!token.empty()) url::percentEncode(http.url += "&pageToken=", token);
    http.headers.emplace_back("accept", std::string_view("application/json"));
    http.headers.emplace_back("x-goog-api-key", key.secret.view());
    const auto body = providers::requestModels(std::move(http), maxPage, limited);
    // A failure on a later page discards the earlier ones too, so no partial list passes for a
    // whole one.
    if (!body) return std::unexpected(body.error());
    auto next = addListedModels(*body, models);
    if (!next) return std::unexpected(unreadableList());
    token = std::move(*next);
    if (token.empty()) break;
  }
  // An empty list counts as a failure, which makes listModels fall back on the built-in models.
  if (models.empty()) return std::unexpected(unreadableList());
  // Sorted only now, since the preferred model may be on any page.
  sortModels(models);
  return models;
}

std::unique_ptr<ProviderBackend> makeBackend() {
  return std::make_unique<Backend>();
}

}  // namespace tarv::gemini
