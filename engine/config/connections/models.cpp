/*
 * Picks the model to start with and fits a requested effort to what a model supports. Efforts are
 * compared by the ranks in effortLevel, so a name without a rank can only be matched exactly.
 */
#include "engine/config/connections/models.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv {
namespace {

// Case doesn't matter, and "xhigh" and "extra" share rank 5, so either can stand in for the other.
std::optional<int> effortLevel(const ReasoningEffort& effort) {
  constexpr std::pair<std::string_view, int> levels[] = {{"none", 0},   {"minimal", 1}, {"low", 2},
                                                         {"medium", 3}, {"high", 4},    {"xhigh", 5},
                                                         {"extra", 5},  {"max", 6},     {"ultracode", 7}};
  for (const auto& [name, level] : levels) {
    if (text::equalsIgnoreCase(effort.name, name)) return level;
  }
  return {};
}

}  // namespace

Result<std::string> connections::resolveStartModel(const Settings& settings, const ProviderRef& provider) {
  // A saved model wins for every kind of provider, before the defaults are considered.
  if (const std::string* saved = settings.modelFor(base::providerName(provider))) return *saved;
  switch (provider.kind) {
    case ProviderKind::gateway:
      return "google/gemini-4-neon";
    case ProviderKind::google:
      return "gemini-4-hydrogen";
    case ProviderKind::codex:
      return fail(Error::CodexModelNotSelected);
    case ProviderKind::grok:
      return fail(Error::GrokModelNotSelected);
    case ProviderKind::custom:
      return fail(Error::ConfiguredModelNotSelected);
  }
  return fail(Error::ConfiguredModelNotSelected);
}

ReasoningEffort connections::pickSupportedEffort(std::span<const ReasoningEffort> supported,
                                                 const ReasoningEffort& requested) {
  if (requested.automatic() || std::ranges::find(supported, requested) != supported.end()) return requested;
  const auto wanted = effortLevel(requested);
  // An unranked request such as "turbo" can't be compared, so it falls back to automatic.
  if (!wanted) return {};
  const ReasoningEffort* below = nullptr;
  const ReasoningEffort* lowest = nullptr;
  for (const ReasoningEffort& effort : supported) {
    const auto level = effortLevel(effort);
    if (!level) continue;
    // The strict comparison keeps the first of two equal ranks. For "max" (6) with low (2) and
    // high (4) on offer, `below` ends at high.
    if (*level <= *wanted && (!below || *level > *effortLevel(*below))) below = &effort;
    if (!lowest || *level < *effortLevel(*lowest)) lowest = &effort;
  }
  if (below) return *below;
  return lowest ? *lowest : ReasoningEffort();
}

}  // namespace tarv
