/*
 * Puts an action before a reviewer model, together with what the user asked for and recent tool
 * results, and returns its verdict. beginTurn has to come first: it sets the model and the
 * requests, which review copies out under the lock, so a review keeps its pair even if a new turn
 * begins meanwhile. On the gateway, a reviewer that reviewService knows by name is asked through
 * askService, which replaces the call of the transport. Where nobody can be asked, the verdict is
 * a failure, not an Error.
 */
#include "engine/run/safety_reviewer.h"

#include "engine/agent/model/effort.h"
#include "engine/base/text/text.h"
#include "engine/providers/build_call.h"
#include "engine/providers/review_service.h"

namespace tarv {
namespace {

// A reviewer from the settings wins, and an empty one counts as unset. The quick model is taken
// only if the catalogue lists it, in whatever case; with an empty catalogue the usual one is
// returned.
std::string gatewayReviewer(const RunBase& base) {
  constexpr std::string_view usual = "openai/gpt-5.6-luna", quick = "deepseek/deepseek-v4.1-flash";
  const auto& chosen = base.settings.reviewModel;
  if (chosen && !chosen->empty()) return *chosen;
  const bool lists = std::ranges::any_of(base.catalog.models(), [&](const ModelEntry& entry) {
    return text::equalsIgnoreCase(entry.id, quick);
  });
  return std::string(lists ? quick : usual);
}

// Nothing where the provider has none.
std::optional<std::string> reviewerFor(const RunBase& base) {
  const auto& credential = base.settings.credential.credential;
  switch (base.settings.model.provider.kind) {
    case ProviderKind::gateway:
      return gatewayReviewer(base);
    case ProviderKind::codex:
      return "gpt-5.6-luna";
    case ProviderKind::grok:
      return "grok-4.5";
    case ProviderKind::google:
      return credential && credential->kind == CredentialKind::googleSubscription ? "gemini-4-hydrogen"
                                                                                  : "gemini-3.8-flash";
    case ProviderKind::custom: {
      const auto& connection = base.settings.connection;
      // Without a reviewer of its own, the connection has the run's main model do the reviews.
      return connection && connection->reviewerModel ? *connection->reviewerModel : base.settings.model.model;
    }
  }
  return std::nullopt;
}

ReviewVerdict unavailable(ReviewFailure why) {
  return {.kind = ReviewVerdict::Kind::failure, .failure = why};
}

}  // namespace

void SafetyReviewer::beginTurn(std::string userRequests) {
  // Built before the lock is taken, so that running reviews wait for no more than a move.
  Turn turn{reviewerFor(base_), std::move(userRequests)};
  const std::lock_guard lock(mutex_);
  turn_ = std::move(turn);
}

std::string SafetyReviewer::requestsOf(std::span<const ConversationFrame> history, const UserInput& prompt) {
  std::vector<std::string> requests;
  std::uint64_t forgotten = 0;
  const auto add = [&](const UserInput& input) {
    // Prompts from other senders are left out, so they never count as something the user asked
    // for.
    if (input.sender == Sender::user && !text::trim(input.text).empty()) requests.push_back(input.text);
  };
  for (const ConversationFrame& frame : history) {
    // A summary counts for at least one forgotten turn, even if it names none. Of several
    // summaries the largest number holds, not the sum: 3 and 5 removed turns give 5.
    if (const auto* summary = std::get_if<CompactedSummary>(&frame))
      forgotten = std::max<std::uint64_t>({forgotten, summary->removedTurns, 1});
    else if (const UserInput* input = inputOf(frame))
      add(*input);
  }
  add(prompt);
  return permissions::trustedRequests(requests, forgotten);
}

Result<ReviewVerdict> SafetyReviewer::review(const ToolCall& call, const permissions::ReviewEvidence& action,
                                             const CancelToken& cancel,
                                             const std::function<void(std::string_view)>& waiting,
                                             ModelCallObserver* observer) const {
  // One copy under one lock: model and requests belong to the same turn.
  const auto [reviewer, requests] = turn();
  if (!reviewer || !base_.provider) return unavailable(ReviewFailure::transportUnconfigured);
  const LoadedSettings& settings = base_.settings;
  const bool gateway = settings.model.provider.kind == ProviderKind::gateway;
  const ModelRef model{base_.provider->provider(), *reviewer};
  const auto ask = [&](ModelCallRequest request) {
    request.model = model;
    request.observer = observer;
    request.credential = settings.credential.credential;
    // The efforts are those of the reviewer, not of the run's main model.
    request.options.supportedEfforts = base_.provider->capabilities(model.model).efforts;
    request.options.effort = model::leastEffort(request.options.supportedEfforts);
    if (gateway) {
      request.options.upstreamProviders = settings.providerOrder;
      request.options.upstreamOnly = settings.providerStrict;
    }
    CallFailureNote note;
    return providers::buildCallOutcome(*base_.provider, std::move(request), note);
  };
  permissions::ReviewRequest request{.callId = call.id,
                                     .subagent = subagent_,
                                     .userRequests = requests,
                                     .priorResults = results_.text(),
                                     .action = action};
  const permissions::ReviewTransport transport{.call = ask, .waiting = waiting, .model = model};
  // This comes before the stored answers are added, so the service's request goes without them.
  if (gateway && reviewService::isNamed(*reviewer)) return askService(call, request, transport, cancel);
  if (gateway) request.answers = results_.storedAnswers();  // the others' reviewers have only one tool
  return permissions::review(request, transport, cancel);
}

Result<ReviewVerdict> SafetyReviewer::askService(const ToolCall& call,
                                                 const permissions::ReviewRequest& request,
                                                 permissions::ReviewTransport transport,
                                                 const CancelToken& cancel) const {
  const LoadedSettings& settings = base_.settings;
  auto service = reviewService::direct();
  if (!service) {
    service = reviewService::throughGateway(settings.credential.credential);
    if (!service) return unavailable(ReviewFailure::transportUnconfigured);
    // A strict provider order rules out the way through the gateway, but not the direct service
    // above, which is tried first. Strict with an empty order restricts nothing.
    if (settings.providerStrict && !settings.providerOrder.empty())
      return unavailable(ReviewFailure::routingRestricted);
  }
  // Refers to locals of this function, so the transport must not outlive the call below.
  transport.call = [&](const ModelCallRequest& review) { return reviewService::ask(*service, review, call); };
  transport.model.model = service->model;
  transport.confirms = false;
  return permissions::review(request, transport, cancel);
}

}  // namespace tarv
