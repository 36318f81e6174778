/*
 * Counts a workspace's hooks by whether they may run and writes the counts as a line for people or
 * as JSON. Each hook goes into exactly one of disabled, trusted, waiting and changed, so these
 * four add up to the total; problems are counted apart.
 */
#include "engine/hooks/summary.h"

#include <fmt/format.h>

namespace tarv::hooks {

HookSummary summarize(const HookSet& set, bool enabled) {
  HookSummary summary{.enabled = enabled,
                      .total = set.hooks.size(),
                      .problems = set.problems.size(),
                      .trustRefused = set.trustRefused};
  for (const ConfiguredHook& hook : set.hooks) {
    const Trust trust = set.groupOf(hook).trust;
    // Trust belongs to the whole group, being disabled to the single hook. Disabled is asked
    // first, so such a hook in a trusted group isn't counted as trusted.
    ++(hook.disabled             ? summary.disabled
       : trust == Trust::trusted ? summary.trusted
       : trust == Trust::waiting ? summary.waiting
                                 : summary.changed);
  }
  return summary;
}

std::string statusLine(const HookSummary& summary) {
  if (!summary.enabled) return "[status] hooks=off (experimental.hooks)\n";
  // The parenthesis stays open until the return. Three hooks, one each trusted, waiting and
  // changed, give "hooks=3 (1 trusted, 1 waiting for trust, 1 changed)".
  std::string line = fmt::format("[status] hooks={} ({} trusted, {} waiting for trust", summary.total,
                                 summary.trusted, summary.waiting);
  if (summary.changed > 0) line += fmt::format(", {} changed", summary.changed);
  if (summary.disabled > 0) line += fmt::format(", {} disabled", summary.disabled);
  if (summary.problems > 0)
    line += fmt::format(", {} problem{}", summary.problems, summary.problems == 1 ? "" : "s");
  return line + (summary.trustRefused ? "; the trust file was refused)\n" : ")\n");
}

// Unlike the line, this gives every count, zeros too, and also while hooks are off.
std::string statusJson(const HookSummary& summary) {
  std::string text;
  json::JsonWriter out(text);
  const auto count = [&out](const char* name, std::size_t number) {
    out.member(name, static_cast<std::uint64_t>(number));
  };
  out.beginObject().member("enabled", summary.enabled);
  count("count", summary.total);
  count("trusted", summary.trusted);
  count("waiting", summary.waiting);
  count("changed", summary.changed);
  count("disabled", summary.disabled);
  count("problems", summary.problems);
  out.member("trust_refused", summary.trustRefused).endObject();
  return text;
}

}  // namespace tarv::hooks
