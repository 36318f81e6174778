/*
 * Every turn gathers the unpruned pictures of the conversation and of the new prompt, and picks
 * the model that can look at them. beginTurn has to run first: images, available and ask work with
 * what it left. Requests go out through the run's own provider with the run's own credential.
 */
#include "engine/run/run_vision.h"

#include "engine/agent/model/title.h"
#include "engine/providers/build_call.h"

namespace tarv {
namespace {

// Subscriptions have no use for one: their models see.
std::string modelFor(const RunBase& base) {
  const LoadedSettings& settings = base.settings;
  if (settings.model.provider.kind == ProviderKind::gateway)
    return titles::pickModel(settings.model.model, "google/gemini-2.5-flash", base.catalog.models());
  return settings.connection ? settings.connection->visionModel.value_or("") : "";
}

}  // namespace

// Rebuilds the list from nothing, so a picture that was pruned since the last turn drops out.
// Pictures of the history come first, those of the prompt last.
void RunVision::beginTurn(std::span<const ConversationFrame> history, const UserInput& prompt) {
  model_ = modelFor(base_);
  images_.clear();
  const auto add = [&](const UserInput& input) {
    std::ranges::copy_if(input.images, std::back_inserter(images_), std::not_fn(&ImageEntry::pruned));
  };
  for (const ConversationFrame& frame : history) {
    if (const UserInput* input = inputOf(frame)) add(*input);
  }
  add(prompt);
}

std::uint64_t RunVision::answerLimit() const {
  constexpr auto kind = static_cast<std::size_t>(ContextLimitKind::imageAdapterOutput);
  return base_.settings.contextLimits[kind].effectiveBytes();
}

ModelCallOutcome RunVision::ask(ModelCallRequest request) {
  const LoadedSettings& settings = base_.settings;
  // Whatever the caller put into model, observer or credential is overwritten here.
  request.model = {base_.provider->provider(), model_};
  request.observer = observer_;
  request.credential = settings.credential.credential;
  if (settings.model.provider.kind == ProviderKind::gateway) {
    request.options.upstreamProviders = settings.providerOrder;
    request.options.upstreamOnly = settings.providerStrict;
  }
  CallFailureNote note;
  return providers::buildCallOutcome(*base_.provider, std::move(request), note);
}

}  // namespace tarv
