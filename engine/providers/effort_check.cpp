/*
 * Decides whether a model offers a reasoning effort, words the refusal, and sums up for a trace
 * which efforts a conversation changes to. The refusal ends without a period because the fallback
 * notice puts ". " after the message it is given. No state is kept between calls.
 */
#include "engine/providers/effort_check.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"

namespace tarv {

std::optional<std::string> providers::checkReasoningEffort(const ModelCapabilities& model,
                                                           const ReasoningEffort& requested,
                                                           std::string_view modelId) {
  // Automatic names no effort, so it passes even for a model that offers none.
  if (requested.automatic() || std::ranges::find(model.efforts, requested) != model.efforts.end())
    return std::nullopt;
  if (model.efforts.empty()) return "Reasoning effort is unavailable for the active model";
  std::string offered;
  for (const ReasoningEffort& effort : model.efforts)
    offered.append(offered.empty() ? "" : ", ").append(effort.text());
  return fmt::format("Reasoning effort \"{}\" is not available for model \"{}\" (available: {})",
                     requested.name, text::sanitized(modelId), offered);
}

std::string providers::fallbackNotice(std::string_view message, const ReasoningEffort& fallback) {
  return fallback.automatic() ? fmt::format("{}. tarv uses the model's default effort instead.", message)
                              : fmt::format("{}. tarv uses {} instead.", message, fallback.name);
}

providers::UsedEfforts providers::listUsedEfforts(const CallOptions& options, const Conversation& messages) {
  constexpr std::size_t room = 256;
  constexpr std::string_view more = "…";
  UsedEfforts used;
  for (const ModelMessage& message : messages) {
    if (!options.effort || !message.effortChange) continue;
    if (std::ranges::find(options.supportedEfforts, *message.effortChange) == options.supportedEfforts.end())
      continue;
    ++used.count;
    // From here on only the count grows; the mark has closed the list.
    if (used.names.ends_with(more)) continue;
    const std::string_view name = message.effortChange->text();
    // Keeps 4 bytes free so that the mark, 3 bytes in UTF-8, still fits later. With 240 bytes so
    // far, a name of 11 fits exactly (240+1+11+4 = 256), one of 12 brings the mark.
    if (used.names.size() + 1 + name.size() + 4 > room) {
      used.names += more;
    } else {
      used.names.append(used.names.empty() ? "" : ",").append(name);
    }
  }
  return used;
}

}  // namespace tarv
