/*
 * Runs the hooks for one event by hand and reports what came of it. test checks the event name and
 * the input, builds the event from them, lets a fresh Registry run the matching hooks and hands
 * the Outcome to a Report, which renders it as JSON or text. When an agent asks, untrusted hooks
 * stay out and the matching ones that wait for trust are counted, so that the report can say why
 * fewer ran.
 */
#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/hook/context.h"
#include "engine/hooks/registry.h"

namespace tarv::hook_cli {
namespace {

using hooks::Decision;
using hooks::Notice;
using hooks::Outcome;

// Walks the enum by its integer values, so the events must be numbered without gaps, with
// sessionStart first and postModelSwitch last. An event added after postModelSwitch would be
// missing from the error message until the end of the loop is moved.
std::string eventNames() {
  std::string names;
  for (auto at = HookEvent::sessionStart; at <= HookEvent::postModelSwitch;
       at = static_cast<HookEvent>(static_cast<int>(at) + 1))
    names += fmt::format("{}{}", names.empty() ? "" : ", ", hooks::eventName(at));
  return names;
}

// The decision's number is the index into words, so the two orders must stay the same. "continue"
// stands in when there is no decision but goOn is set; a deny with goOn set still reads "deny".
std::string_view decisionOf(const Outcome& outcome) {
  constexpr std::string_view words[] = {"proceed", "allow", "ask", "deny"};
  return outcome.decision == Decision::none && outcome.goOn
             ? "continue"
             : words[static_cast<std::size_t>(outcome.decision)];
}

// Here too the position in words must match the number of the notice's kind. A new kind needs its
// word at the same place, or the index runs past the array.
std::string_view kindOf(const Notice& notice) {
  constexpr std::string_view words[] = {"message", "failure", "cut", "dropped", "changed"};
  return words[static_cast<std::size_t>(notice.kind)];
}

// Holds references to the context, the request and the outcome, so it must not outlive them. test
// builds it after the run and uses it at once.
struct Report {
  const Context& context;
  const Request& request;
  HookEvent event;
  const Outcome& outcome;
  std::size_t skipped;  // that wait for trust

  // The optional texts that both renderings share, under the same keys and in the same order.
  // Values are copied; the keys are literals. An unset one becomes null in JSON and gets no row in
  // the text.
  std::vector<std::pair<std::string_view, std::optional<std::string>>> texts() const {
    return {{"additional_context", outcome.context},
            {"continue_reason", outcome.goOn},
            {"stop_reason", outcome.stop},
            {"updated_output", outcome.output}};
  }

  std::string asJson() const {
    std::string text;
    json::JsonWriter out(text);
    out.beginObject()
        .member("kind", "hook_test")
        .member("event", hooks::eventName(event))
        .member("ran", static_cast<std::uint64_t>(outcome.ran))
        .member("decision", decisionOf(outcome))
        .memberOrNull("reason", outcome.reason)
        .textOrNull("decided_by", outcome.decidedBy);
    // For preToolUse the new input goes out unquoted as a JSON value, so it must itself be JSON
    // text. For other events it is written as a string, and when there is none as null.
    if (outcome.input && event == HookEvent::preToolUse)
      out.key("updated_input").raw(*outcome.input);
    else
      out.memberOrNull("updated_input", outcome.input);
    for (const auto& [name, value] : texts()) out.memberOrNull(name, value);
    out.member("retry", outcome.retry).key("notices").beginArray();
    for (const Notice& notice : outcome.notices) {
      out.beginObject()
          .member("kind", kindOf(notice))
          .member("hook_id", notice.hook)
          .member("text", notice.text)
          .endObject();
    }
    out.endArray()
        .member("trust_refused", context.set.trustRefused)
        .member("skipped_waiting", static_cast<std::uint64_t>(skipped))
        .endObject();
    return text + '\n';
  }

  std::string asText() const {
    const std::string_view name = hooks::eventName(event);
    const std::string note =
        skipped == 0 ? ""
                     : fmt::format("Skipped {} waiting hook{}: tarv's own agent runs only trusted hooks.\n",
                                   skipped, skipped == 1 ? "" : "s");
    // With nothing run there is no decision to show, so the answer ends here with the reasons that
    // can explain it: a refused trust file or hooks that were skipped.
    if (outcome.ran == 0) {
      return fmt::format("No hook matched {}{}.\n{}{}", name,
                         request.match ? fmt::format(" for \"{}\"", text::sanitized(*request.match)) : "",
                         context.set.trustRefused ? "The trust file was refused, so no hook runs.\n" : "",
                         note);
    }
    std::string text =
        fmt::format("Ran {} hook{} for {}.\n{}", outcome.ran, outcome.ran == 1 ? "" : "s", name, note);
    const auto row = [&text](std::string_view key, const std::optional<std::string>& value) {
      if (value) text += fmt::format("{}: {}\n", key, text::sanitized(*value));
    };
    row("decision", std::string(decisionOf(outcome)));
    row("reason", outcome.reason);
    // decidedBy is a plain string, not an optional, so row would print an empty one as a bare key.
    if (!outcome.decidedBy.empty()) row("decided_by", outcome.decidedBy);
    row("updated_input", outcome.input);
    for (const auto& [key, value] : texts()) row(key, value);
    if (outcome.retry) text += "retry: true\n";
    for (const Notice& notice : outcome.notices) {
      text += fmt::format("notice: {} from {}: {}\n", kindOf(notice), text::sanitized(notice.hook),
                          text::sanitized(notice.text));
    }
    return text;
  }
};

}  // namespace

// By hand, outside any session: it also runs hooks that nobody has trusted yet, unless the agent asks for it.
Result<int> test(const Context& context, const Request& request) {
  const auto event = hooks::parseEventName(request.subject);
  if (!event) {
    return refuse(context, request, "UnknownHookEvent",
                  fmt::format("tarv hook test: unknown event \"{}\". The events are: {}",
                              text::sanitized(request.subject), eventNames()),
                  commands::usageError);
  }
  const std::string input = request.input.value_or("{}");
  // Depth is measured on the raw text, ahead of the parser, so that input nested too deeply gets
  // an error of its own and not the one for malformed JSON.
  if (json::textNestsDeeperThan(input, json::maxDepth)) {
    return refuse(context, request, "HookInputTooDeep", "tarv hook test: --input nests too deeply",
                  commands::usageError);
  }
  const auto fields = json::parseObject(input);
  if (!fields) {
    return refuse(context, request, "InvalidHookInput", "tarv hook test: --input must be a JSON object",
                  commands::usageError);
  }
  hooks::EventInput wanted{.event = *event,
                           .subject = request.match.value_or(""),
                           .folder = context.workspace(),
                           .surface = HookSurface::ask};
  // Each top-level member becomes a field of the event, its value turned back into JSON text:
  // {"a":[1]} gives the field a with [1].
  for (const json::Member& member : *fields->object())
    wanted.fields.push_back(hooks::jsonField(member.key, json::toText(member.value)));

  // Counts the waiting hooks that would have taken this very event and subject; waiting hooks for
  // other events don't matter here. Without an agent the count stays 0, since the run below then
  // includes untrusted hooks.
  const std::size_t skipped =
      !context.agent ? 0 : static_cast<std::size_t>(std::ranges::count_if(context.set.hooks, [&](auto& one) {
        return context.set.hasTrust(one, hooks::Trust::waiting) &&
               hooks::takes(one.hook, wanted.event, wanted.subject, "");
      }));
  hooks::Registry registry(context.userHome, context.workspace());
  const Outcome outcome = registry.run(wanted, {.untrusted = !context.agent});
  const Report report{context, request, *event, outcome, skipped};
  // A hook that denies is a result to show, not a failure of the command, so the exit code is
  // success either way.
  TRY(context.out.write(request.json ? report.asJson() : report.asText()));
  return commands::succeeded;
}

}  // namespace tarv::hook_cli
