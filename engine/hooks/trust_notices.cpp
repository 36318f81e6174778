/*
 * Words one sentence for hooks that wait for trust and one for hooks that changed since, each
 * naming the files concerned and the command to run. A sentence stays empty when no hook is in
 * that state.
 */
#include "engine/hooks/trust_notices.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/text/display_text.h"

namespace tarv::hooks {
namespace {

// The files of such hooks, each once, as the user knows them.
std::string filesWith(const HookSet& set, Trust trust) {
  std::vector<std::string> files;
  for (const ConfiguredHook& hook : set.hooks) {
    if (!set.hasTrust(hook, trust)) continue;
    const std::string& path = set.groupOf(hook).path;
    // The slash keeps /a/bc/x from passing for a file in /a/b. Inside, /a/b/.tarv/hooks.json is
    // shown as .tarv/hooks.json.
    const bool inside = path.starts_with(set.workspace + '/');
    std::string name = inside ? text::sanitized(path.substr(set.workspace.size() + 1)) : shownPath(set, path);
    if (std::ranges::find(files, name) == files.end()) files.push_back(std::move(name));
  }
  return fmt::format("{}", fmt::join(files, ", "));
}

}  // namespace

TrustNotices trustNotices(const HookSet& set) {
  // TrustEdit::begin needs a readable trust file as well, so asking the user to trust the folder
  // would lead nowhere.
  if (set.trustRefused) return {};
  const auto count = std::ranges::count_if(
      set.hooks, [&](const ConfiguredHook& hook) { return set.hasTrust(hook, Trust::waiting); });
  const std::string whatToDo = fmt::format(": run tarv hook trust in {}.", text::sanitized(set.workspace));
  TrustNotices notices;
  if (count > 0) {
    notices.waiting = fmt::format("This folder has {} hook{} ({}). {} run until you trust this folder{}",
                                  count, count == 1 ? "" : "s", filesWith(set, Trust::waiting),
                                  count == 1 ? "It doesn't" : "They don't", whatToDo);
  }
  // No count is needed here: an empty list of files means that no hook has changed.
  if (const std::string files = filesWith(set, Trust::changed); !files.empty())
    notices.changed = fmt::format("Hooks in {} changed since you trusted this folder{}", files, whatToDo);
  return notices;
}

}  // namespace tarv::hooks
