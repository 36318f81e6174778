/*
 * Sends a query through the gateway with the run's own model and credential; both attempts share
 * one deadline of 120 seconds, counted from the call, and the caller's token can end them sooner.
 */
#include "engine/run/run_search.h"

namespace tarv {

std::expected<WebSearchAnswer, WebSearchFailure> RunSearch::search(const WebSearchQuery& query,
                                                                   const CancelToken& cancel) {
  constexpr auto longest = std::chrono::seconds(120);
  const LoadedSettings& settings = base_.settings;
  ModelCallRequest request{
      .model = settings.model, .credential = settings.credential.credential, .attempts = 2};
  // Without the strict setting the order of providers isn't passed on.
  if (settings.providerStrict) request.options.upstreamProviders = settings.providerOrder;
  request.observer = observer_;
  request.control = {std::chrono::steady_clock::now() + longest, cancel};
  return gateway::search(*base_.provider, query, std::move(request));
}

}  // namespace tarv
