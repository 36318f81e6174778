/*
 * Finds the instruction that goes with an effort and works out which effort to use. lowerEffort
 * and leastEffort pick from the list a model offers, and sessionEffort goes through the history to
 * learn what the session began with, what is in force now and whether the wanted effort is a
 * change. The list is taken to run from least to most effort: lowerEffort compares places in it,
 * and leastEffort falls back on its first entry.
 */
#include "engine/agent/model/effort.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/compaction/state.h"
#include "engine/config/connections/models.h"

namespace tarv::model {
namespace {

constexpr std::string_view low =
    "[Effort: Low] Execute at top speed with minimal thinking and minimum turns: emit all independent file "
    "writes/edits/reads in one turn, skip slow interactive wizards, never re-read files you just wrote, and "
    "finish immediately once working.";
constexpr std::string_view high =
    "[Effort: High] Execute decisively with minimal round trips: batch reads/writes/edits together, avoid "
    "circular thinking or redundant re-reads, and verify with one focused build or test run.";
constexpr std::string_view extra =
    "[Effort: Extra] Plan once into clean phases proportional to task size, parallelize independent "
    "reads/searches, write clean edits without churning the same files repeatedly, and verify with "
    "builds/tests before finishing.";
constexpr std::string_view max =
    "[Effort: Max] Plan cleanly once, execute end-to-end with high momentum, avoid redundant probe scripts "
    "or re-reading unchanged files, recover automatically from errors, and verify before finishing.";
constexpr std::string_view ultracode =
    "[Effort: Ultracode] Autonomous engineering mode: decompose large work once, parallelize independent "
    "exploration and implementation via subagents or crew_delegate without duplicating work, keep reasoning "
    "tight and action-focused, avoid unnecessary boilerplate, and verify builds and tests before completing.";

// Several names share a text. A name that isn't listed, such as "medium", yields an empty
// instruction.
constexpr std::pair<std::string_view, std::string_view> instructions[] = {
    {"none", low},        {"minimal", low},         {"low", low},
    {"instant", low},     {"high", high},           {"extra", extra},
    {"xhigh", extra},     {"extra_high", extra},    {"extra-high", extra},
    {"max", max},         {"ultracode", ultracode}, {"ultra", ultracode},
    {"swarm", ultracode},
};

// Points into `offered` itself, which lowerEffort needs to compare places.
const ReasoningEffort* named(std::span<const ReasoningEffort> offered, std::string_view name) {
  const auto found = std::ranges::find_if(
      offered, [&](const ReasoningEffort& effort) { return text::equalsIgnoreCase(effort.name, name); });
  return found == offered.end() ? nullptr : &*found;
}

// A compaction keeps what the session asked for before.
std::optional<ReasoningEffort> summaryEffort(const CompactedSummary& summary) {
  const auto state = compaction::parseState(summary.summary);
  // A summary whose state can't be read, or that names no effort, gives nothing.
  if (!state || !state->provider || !state->provider->reasoningAnchor) return std::nullopt;
  return base::parseAutoOrName(*state->provider->reasoningAnchor);
}

}  // namespace

std::string_view effortInstruction(const ReasoningEffort& effort) {
  const auto found = std::ranges::find_if(
      instructions, [&](const auto& row) { return text::equalsIgnoreCase(row.first, effort.name); });
  return found == std::end(instructions) ? std::string_view() : found->second;
}

std::optional<ReasoningEffort> lowerEffort(std::span<const ReasoningEffort> offered,
                                           const ReasoningEffort& current) {
  const ReasoningEffort* target = named(offered, "low");
  if (!target) return std::nullopt;
  const ReasoningEffort used = connections::pickSupportedEffort(offered, current);
  const auto place = std::ranges::find(offered, used);
  // With low, medium and high on offer, high gives low, while low gives nothing. An effort that
  // isn't in the list counts as higher.
  return place != offered.end() && &*place <= target ? std::nullopt : std::optional(*target);
}

std::optional<ReasoningEffort> leastEffort(std::span<const ReasoningEffort> offered) {
  // Tried from the least up, so "none" wins over "low" where both are offered.
  for (const std::string_view name : {"none", "minimal", "low"}) {
    if (const ReasoningEffort* effort = named(offered, name)) return *effort;
  }
  return offered.empty() ? std::nullopt : std::optional(offered.front());
}

SessionEffort sessionEffort(std::span<const ConversationFrame> history,
                            std::span<const ReasoningEffort> offered, const ReasoningEffort& wanted) {
  std::optional<ReasoningEffort> first, last;
  for (const ConversationFrame& frame : history) {
    const TurnRecord* turn = recordOf(frame);
    if (!turn) {
      // The summary stands for all that came before it, so what was gathered so far is dropped. If
      // it names no effort, the next turn's sets `first`.
      first = summaryEffort(std::get<CompactedSummary>(frame));
      last.reset();
      continue;
    }
    if (!first) first = turn->effort;
    const auto& change = turn->effortUpdate;
    // A change to an effort that this model doesn't offer is passed over, and the one before it
    // stays in force.
    if (change && std::ranges::find(offered, *change) != offered.end()) last = change;
  }
  SessionEffort effort{.first = first.value_or(wanted)};
  // Without a usable change, the session still works at what it began with, matched to what this
  // model offers.
  const ReasoningEffort now = last ? *last : connections::pickSupportedEffort(offered, effort.first);
  // Automatic is compared as "medium".
  const ReasoningEffort next =
      wanted.automatic() ? ReasoningEffort{"medium"} : connections::pickSupportedEffort(offered, wanted);
  // If the session began at medium and high is wanted, `change` is high. Once a turn has recorded
  // that update, `now` is high as well and nothing changes. With no earlier effort there is
  // nothing to change from: the session begins with the wanted one.
  if (first && next != now && !next.automatic() && std::ranges::find(offered, next) != offered.end())
    effort.change = next;
  return effort;
}

}  // namespace tarv::model
