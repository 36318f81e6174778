/*
 * Chooses the sentence that tells what a task is doing. live_label looks for the latest running
 * tool call of the current turn, matches parts of its kind against groups of words, and names the
 * file if file_of finds one. Without such a call, or without a match, the general sentence is
 * used.
 */
#include "src/state/updates.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/views/transcript/tool_words.h"

namespace tarv::views {

using i18n::tr;
using i18n::tr_args;

namespace {

// "main.cpp" of "src/main.cpp --fix"; empty for what is no file.
std::string file_of(const app::ToolCallEntry& call) {
  const std::string subject = app::tool_call_subject(call);
  const std::vector<std::string_view> words = words::split_words(subject);
  if (words.empty()) return {};
  // Without a slash find_last_of gives npos, and npos + 1 wraps to 0, so the whole word is kept.
  const std::string_view name = words[0].substr(words[0].find_last_of("/\\") + 1);
  return name.contains('.') ? std::string(words::first_chars(name, 28)) : "";
}

}  // namespace

std::string live_label(const app::TaskState& task) {
  const app::ToolCallEntry* call = nullptr;
  // Goes backwards from the last item down to `turn_start` itself; earlier turns are not looked
  // at. If the turn has no items yet the loop does not run.
  for (std::size_t i = task.items.size(); i-- > task.turn_start && !call;) {
    const auto* each = std::get_if<app::ToolCallEntry>(&task.items[i]);
    if (each && is_running(*each)) call = each;
  }
  if (!call) return tr("Tarv is cooking...");
  const std::string kind = words::folded(call->kind), file = file_of(*call);
  const auto is = [&](std::initializer_list<const char*> parts) {
    return std::ranges::any_of(parts, [&](const char* part) { return kind.contains(part); });
  };
  // The first group that matches wins, so the order of these tests matters: a kind with both
  // "read" and "edit" in it counts as reading.
  if (is({"glob", "grep", "search", "find"})) return tr("Tarv is searching the project...");
  if (is({"read", "view", "inspect"}))
    return file.empty() ? tr("Tarv is reading the code...")
                        : tr_args("Tarv is reading {file}...", {{"file", file}});
  if (is({"write", "edit", "patch"}))
    return file.empty() ? tr("Tarv is writing code...")
                        : tr_args("Tarv is editing {file}...", {{"file", file}});
  if (is({"shell", "bash", "exec", "cmd", "term"})) {
    static constexpr const char* phrases[] = {"Tarv is cooking — running checks...",
                                              "Tarv is running a command...",
                                              "Tarv is grinding through commands..."};
    // The number of items picks the phrase: 7 items give 7 % 3 = 1, the second one. It stays the
    // same across redraws until an item is added.
    return tr(phrases[task.items.size() % std::size(phrases)]);
  }
  if (is({"web", "fetch", "browse"})) return tr("Tarv is looking that up...");
  if (is({"crew", "delegate", "agent"})) return tr("Tarv is teaming up with the crew...");
  if (is({"media", "image", "doc"})) return tr("Tarv is crafting the output...");
  if (is({"toolbox"})) return tr("Tarv is picking the right tools...");
  return tr("Tarv is cooking...");
}

}  // namespace tarv::views
