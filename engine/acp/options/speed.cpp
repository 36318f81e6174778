/*
 * Decides whether a model has a speed lane, words the refusal when it hasn't, and switches off
 * lanes that a session can't use. offersSpeed holds the rule, and the other functions go through
 * it, so they can't disagree. leaveUnsupportedSpeed tries the change on a copy of the binding,
 * stores it only if something was dropped, and then borrows checkSpeed's sentence for the user.
 */
#include "engine/acp/options/speed.h"

#include <fmt/format.h>

#include "engine/acp/options/session_settings.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"

namespace tarv::acp {

bool offersSpeed(Speed speed, const ModelRef& model, const ModelCapabilities& capabilities) {
  if (speed == Speed::fast) return capabilities.supports.fast;
  // The capability alone is not enough for ultrafast: the same model from a provider of another
  // kind is refused.
  return model.provider.kind == ProviderKind::gateway && model.model.starts_with("openai/") &&
         capabilities.supports.ultrafast;
}

std::expected<void, RpcError> checkSpeed(Speed speed, const ModelRef& model,
                                         const ModelCapabilities& capabilities) {
  if (offersSpeed(speed, model, capabilities)) return {};
  const bool fast = speed == Speed::fast;
  return std::unexpected(RpcError(
      rpc::invalidParams,
      fmt::format("{} mode is not available for model \"{}\"", fast ? "Fast" : "Ultrafast",
                  text::sanitized(model.model)),
      RpcErrorData{.code = fast ? "LIBTARV_MODEL_UNSUPPORTED_FAST" : "LIBTARV_MODEL_UNSUPPORTED_ULTRAFAST",
                   .model = model.model,
                   .capability = fast ? "fast" : "ultrafast"}));
}

void dropUnsupportedSpeeds(SessionBinding& binding, const ModelCapabilities& capabilities) {
  const auto drop = [&](bool& on, Speed speed, std::string_view name) {
    if (!on || offersSpeed(speed, binding.model, capabilities)) return;
    log::trace("acp", "{} mode is off: {} has none", name, binding.model.model);
    on = false;
  };
  drop(binding.ultrafast, Speed::ultrafast, "ultrafast");
  drop(binding.fast, Speed::fast, "fast");
}

std::optional<std::string> leaveUnsupportedSpeed(AcpServer& server) {
  AcpSession& session = *server.session;
  const ModelCapabilities& model = server.pickers.model;
  if (!model.known && !session.catalog.loaded()) return {};  // the list may still tell of it
  const SessionBinding before = session.binding();
  SessionBinding fitting = before;
  dropUnsupportedSpeeds(fitting, model);
  // When the change can't be made, nothing is told either, as the session still has its old
  // binding.
  if (fitting == before || !changeBinding(session, fitting)) return {};
  // The bindings differ, so if fast is the same in both, ultrafast was the one dropped. Calling
  // error() relies on checkSpeed refusing that lane, as offersSpeed just did for the same model.
  const Speed lost = before.fast != fitting.fast ? Speed::fast : Speed::ultrafast;
  return checkSpeed(lost, before.model, model).error().message + ". This session works without it.";
}

}  // namespace tarv::acp
