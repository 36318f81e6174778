/*
 * Answers `tarv hook list` and `tarv hook show`, as JSON or as text for people. Both read the hook
 * set that the context already holds and change nothing; the answer is built as one string and
 * then written in one go. writeHook and stateOf are shared, so the two commands describe a hook in
 * the same words.
 */
#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/hook/context.h"
#include "engine/hooks/summary.h"
#include "engine/terminal/table.h"

namespace tarv::hook_cli {
namespace {

using hooks::ConfiguredHook;
using hooks::HookSet;
using hooks::Trust;

// Dividing by 1000.0 keeps fractions, and the format drops trailing zeros: 1500 ms gives "1.5" and
// 60000 ms gives "60".
std::string secondsOf(const hooks::Hook& hook) {
  return fmt::format("{:g}", hook.timeoutMs / 1000.0);
}

// Writes members into an object that the caller has opened and must close. show relies on this to
// add further members to the same object.
void writeHook(json::JsonWriter& out, const HookSet& set, const ConfiguredHook& one) {
  out.member("id", one.hook.id)
      .member("event", hooks::eventName(one.hook.event))
      .textOrNull("matcher", one.hook.matcherText)
      .member("command", hooks::commandText(one.hook))
      .member("layer", hooks::sourceName(one.hook.source))
      .member("file", set.groupOf(one).path)
      .member("status", stateOf(set, one).json);
}

// Both arrays are written even when empty, so a reader can count on the keys. There is no newline
// at the end; list adds it.
std::string asJson(const Context& context) {
  const HookSet& set = context.set;
  std::string text;
  json::JsonWriter out(text);
  out.beginObject()
      .member("kind", "hook_list")
      .member("enabled", context.enabled)
      .member("workspace", set.workspace)
      .member("trust_refused", set.trustRefused)
      .key("hooks")
      .beginArray();
  for (const ConfiguredHook& hook : set.hooks) {
    out.beginObject();
    writeHook(out, set, hook);
    out.endObject();
  }
  out.endArray().key("problems").beginArray();
  for (const hooks::SetProblem& problem : set.problems) {
    out.beginObject()
        .member("file", problem.file)
        .member("where", problem.path)
        .member("message", problem.message)
        .endObject();
  }
  out.endArray().endObject();
  return text;
}

// With 3 hooks, of which 1 is trusted, 1 waiting and 1 changed, this gives "3 hooks: 1 running, 1
// waiting for trust, 1 changed. Run tarv hook trust to trust them." Changed and disabled hooks are
// mentioned only when there are some.
std::string countLine(const HookSummary& count) {
  std::string line = fmt::format("{} hook{}: {} running, {} waiting for trust", count.total,
                                 count.total == 1 ? "" : "s", count.trusted, count.waiting);
  if (count.changed > 0) line += fmt::format(", {} changed", count.changed);
  if (count.disabled > 0) line += fmt::format(", {} disabled", count.disabled);
  line += '.';
  // The hint is left out when the trust file was refused, because runHook would turn `tarv hook
  // trust` away in that state.
  if (count.waiting + count.changed > 0 && !count.trustRefused) line += " Run tarv hook trust to trust them.";
  return line + '\n';
}

std::string asText(const Context& context) {
  const HookSet& set = context.set;
  std::string text = fmt::format("Hooks for {}{}\n", text::sanitized(set.workspace),
                                 context.enabled ? "" : " (experimental.hooks is off: no hook runs)");
  // With no hooks there is no table; the two places where a hook file would be read are shown
  // instead.
  if (set.hooks.empty()) {
    text += fmt::format("No hooks for this workspace.\ntarv reads hook files from:\n  {}\n  {}\n",
                        shownPath(set, set.home + "/hooks.json"),
                        shownPath(set, set.workspace + "/.tarv/hooks.json"));
  } else {
    std::vector<terminal::Row> rows;
    for (const ConfiguredHook& one : set.hooks) {
      rows.push_back({one.hook.id, std::string(hooks::eventName(one.hook.event)),
                      one.hook.matcherText.empty() ? "-" : one.hook.matcherText,
                      std::string(stateOf(set, one).text), shownPath(set, set.groupOf(one).path)});
    }
    text += terminal::table({{"ID"}, {"EVENT"}, {"MATCHER"}, {"STATUS"}, {"FILE"}}, rows) + '\n' +
            countLine(hooks::summarize(set, context.enabled));
  }
  if (set.trustRefused) text += "\nThe trust file was refused, so no hook runs. See the problems below.\n";
  // Printed whether or not there are hooks, since a hook file with a mistake may be the very
  // reason why the list is empty.
  if (!set.problems.empty()) text += "\nProblems:\n";
  for (const hooks::SetProblem& problem : set.problems) {
    text += fmt::format("  {}{}: {}\n", shownPath(set, problem.file),
                        problem.path.empty() ? "" : fmt::format(" ({})", text::sanitized(problem.path)),
                        text::sanitized(problem.message));
  }
  return text;
}

}  // namespace

// The word for programs and the word for people are chosen together so that they cannot drift
// apart. A disabled hook is reported as such even if its group is trusted, so that test must come
// first. Trust belongs to the group, so hooks of one group differ here only by being disabled.
StateWords stateOf(const HookSet& set, const ConfiguredHook& hook) {
  if (hook.disabled) return {"disabled", "disabled"};
  switch (set.groupOf(hook).trust) {
    case Trust::trusted:
      return {"trusted", "runs"};
    case Trust::waiting:
      return {"waiting", "waits for trust"};
    case Trust::changed:
      // Leaves the switch for the return below it, which also gives the function a result on the
      // path after the switch.
      break;
  }
  return {"changed", "changed"};
}

Result<int> list(const Context& context, const Request& request) {
  TRY(context.out.write(request.json ? asJson(context) + '\n' : asText(context)));
  return commands::succeeded;
}

// The ID must match exactly; an unknown one is refused with the request's own format. Both formats
// are built into text and share the write at the end.
Result<int> show(const Context& context, const Request& request) {
  const HookSet& set = context.set;
  const auto found = std::ranges::find(
      set.hooks, request.subject, [](const ConfiguredHook& one) { return std::string_view(one.hook.id); });
  if (found == set.hooks.end()) return refuseUnknown(context, request);
  const hooks::Hook& hook = found->hook;
  const std::string_view onFailure = hook.blockOnFailure ? "block" : "proceed";
  std::string text;
  if (request.json) {
    json::JsonWriter out(text);
    out.beginObject().member("kind", "hook_show").key("hook").beginObject();
    writeHook(out, set, *found);
    // The seconds are written raw so that they appear as a JSON number and not as a quoted string.
    out.member("type", "command").key("timeout_seconds").raw(secondsOf(hook)).member("on_failure", onFailure);
    out.key("named_files").beginArray().endArray().member("named_files_dropped", 0).endObject().endObject();
    text += '\n';
  } else {
    // The order of this array is the order of the printed lines. Matcher, command text and path
    // can hold characters from a hook file or folder name, so they pass through sanitized or
    // shownPath on the way to the terminal.
    const std::pair<std::string_view, std::string> rows[] = {
        {"id", hook.id},
        {"event", std::string(hooks::eventName(hook.event))},
        {"matcher", hook.matcherText.empty() ? "none" : text::sanitized(hook.matcherText)},
        {"command", text::sanitized(hooks::commandText(hook))},
        {"layer", std::string(hooks::sourceName(hook.source))},
        {"file", shownPath(set, set.groupOf(*found).path)},
        {"status", std::string(stateOf(set, *found).text)},
        {"type", "command"},
        {"timeout_seconds", secondsOf(hook)},
        {"on_failure", std::string(onFailure)}};
    for (const auto& [name, value] : rows) text += fmt::format("{}: {}\n", name, value);
  }
  TRY(context.out.write(text));
  return commands::succeeded;
}

}  // namespace tarv::hook_cli
