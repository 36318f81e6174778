/*
 * Chooses the words and the icon for a tool call from its name, kind, status, title and raw input.
 * The functions keep no state, so the same entry gives the same answer until its fields or the
 * language change. `is_working` decides whether a call still counts as busy, and callers hand that
 * result to `tool_call_label`, which picks between the running and the finished wording.
 * `tool_call_icon` takes no such flag and looks at the status itself. Special tool names are
 * tested before the general kinds, so the order of the checks matters.
 */
#include "src/views/transcript/tool_words.h"

#include "engine/base/text/text.h"
#include "src/state/updates.h"
#include "src/text/i18n.h"
#include "src/text/words.h"

namespace tarv::views {

using app::ToolCallEntry;
using i18n::tr;

namespace {

// A missing key and an empty text look alike to the callers, which then drop the detail.
std::string input_text(const ToolCallEntry& call, const char* key) {
  const std::string* text = json::stringMember(call.raw_input, key);
  return text ? *text : "";
}

std::string with_blanks(std::string text) {
  std::ranges::replace(text, '_', ' ');
  return text;
}

// Only the label is translated; the detail is added as it came. "Open app" with "Files" gives
// "Open app · Files", and without a detail the label stands alone.
std::string with_detail(const char* label, const std::string& detail) {
  return detail.empty() ? tr(label) : tr(label) + " · " + detail;
}

// The tool "computer_use", by its action.
std::string desktop_label(const ToolCallEntry& call) {
  const std::string action = input_text(call, "action"), app = input_text(call, "app");
  if (action.empty()) return tr("Desktop action");
  if (action == "key") return with_detail("Press shortcut", input_text(call, "combo"));
  if (action == "wait") return tr("Wait for desktop");
  if (action == "batch") {
    const json::Value* actions = call.raw_input.find("actions");
    // A missing "actions", or one that is not an array, counts as 0 steps.
    const std::size_t steps = actions && actions->array() ? actions->array()->size() : 0;
    return i18n::tr_args("Desktop workflow · {n} steps", {{"n", std::to_string(steps)}});
  }
  if (action == "read_ui" || action == "read_screen") return with_detail("Read on-screen controls", app);
  if (action == "browser") {
    const std::string what = input_text(call, "browser_action");
    // Any other browser action is shown by its own name, so "open_tab" reads "Control browser ·
    // open tab".
    return what == "history" ? tr("Open Firefox history") : with_detail("Control browser", with_blanks(what));
  }
  if (action == "open_app") return with_detail("Open app", app);
  if (action == "screenshot") return tr("Capture screenshot");
  if (action == "focus_window")
    return with_detail("Focus window", app.empty() ? input_text(call, "title") : app);
  if (action == "inspect_state") return tr("Inspect desktop");
  // An action without words of its own still gets a readable label: "move_mouse" becomes "Desktop
  // · move mouse".
  return with_detail("Desktop", with_blanks(action));
}

// `running` and `done` may both be null, which means that the kind has an icon but no words.
struct KindWords {
  std::string_view kind;
  const char *running, *done, *icon;
};
constexpr KindWords kinds[] = {
    {"edit", "Editing", "Edited", "file-edit"},    {"read", "Reading", "Read", "read"},
    {"move", "Moving", "Moved", "file"},           {"fetch", "Fetching", "Fetched", "globe"},
    {"search", "Searching", "Searched", "search"}, {"delete", "Deleting", "Deleted", "trash"},
    {"think", nullptr, nullptr, "thought"}};
// Gives null for a kind that is not in the table, so callers must check before they read it. The
// pointer stays valid because the table is static.
const KindWords* words_of(std::string_view kind) {
  const auto* found = std::ranges::find(kinds, kind, &KindWords::kind);
  return found == std::end(kinds) ? nullptr : found;
}

}  // namespace

bool is_running(const ToolCallEntry& call) {
  return call.status == "in_progress" || call.status == "pending";
}

// Fields may stand at the top of the input or inside "request". Each key is tried in both places
// before the next key, so {"prompt":"a","request":{"message":"b"}} gives "b".
AgentRequest agent_request(const ToolCallEntry& call) {
  const json::Value* inner = call.raw_input.find("request");
  const auto first = [&](std::initializer_list<const char*> keys) -> std::string {
    for (const char* key : keys) {
      if (const std::string* text = json::stringMember(call.raw_input, key)) return *text;
      if (const std::string* text = inner ? json::stringMember(*inner, key) : nullptr) return *text;
    }
    return {};
  };
  return {
      .agent = first({"agent"}), .model = first({"model"}), .message = first({"message", "prompt", "task"})};
}

// The tool name settles it first, then an "agent" in the input, and the title is the last resort.
bool is_agent_call(const ToolCallEntry& call) {
  if (call.name == "crew_delegate" || call.name == "team_ask") return true;
  const json::Value* request = call.raw_input.find("request");
  if ((request && json::stringMember(*request, "agent")) || json::stringMember(call.raw_input, "agent"))
    return true;
  const std::string title = words::folded(call.title);
  return title.contains("subagent") || title.starts_with("agent") || title.starts_with("task");
}

// A call that sends work away may be completed while the agent is still busy. So a completed call
// with such a reply still counts as working until `work_ended` is set or the turn stops running.
bool is_working(const ToolCallEntry& call, bool in_running_turn) {
  if (!in_running_turn || call.status == "failed" || call.work_ended) return false;
  // These phrases are matched in the tool's reply as plain text. If the reply is worded
  // differently, the row reads as finished at once.
  const bool sent = call.text.contains("works on it now") || call.text.contains("Sent to ");
  return is_running(call) || (sent && call.name != "team_ask" && is_agent_call(call));
}

std::string tool_call_label(const ToolCallEntry& call, bool running) {
  if (call.name == "computer_use") return desktop_label(call);
  if (call.name == "team_ask") return tr(running ? "Consulting team" : "Team responded");
  if (is_agent_call(call)) return tr(running ? "Running agent" : "Agent finished");
  if (call.kind == "execute") {
    if (call.status == "failed") return tr("Command failed");
    // Without a subject the label must make sense alone; with one, "Ran" leads into the command
    // that the row shows next to it.
    if (app::tool_call_subject(call).empty()) return tr(running ? "Running command" : "Command finished");
    return tr(running ? "Running" : "Ran");
  }
  const KindWords* words = words_of(call.kind);
  // "think" has null words and goes on to the title rules below.
  if (words && words->done) return tr(running ? words->running : words->done);
  constexpr std::string_view start = "Running ";
  // The added blank lets a bare "Running" match, while "Runningman" does not and stays as it is.
  if (running || !(call.title + " ").starts_with(start)) return call.title;
  // "Running" has 7 characters against the 8 of `start`, so nothing is left to name and a general
  // phrase is used. "Running lint" keeps "lint" and becomes "Ran lint".
  return call.title.size() < start.size() ? tr("Tool finished")
                                          : tr("Ran") + " " + call.title.substr(start.size());
}

std::string tool_call_icon(const ToolCallEntry& call) {
  if (call.name == "computer_use") return "desktop-action";
  if (call.kind == "execute") return "terminal";
  if (is_agent_call(call)) return "agent";
  const KindWords* words = words_of(call.kind);
  // While a call runs, only these four kinds show their own icon. A pending "fetch" has "task-run"
  // and changes to "globe" when it is done.
  const bool shows =
      words && (!is_running(call) || text::isOneOf(call.kind, {"search", "think", "read", "edit"}));
  return shows ? words->icon : "task-run";
}

std::string short_subject(std::string_view subject) {
  while (subject.ends_with('/') || subject.ends_with('\\')) subject.remove_suffix(1);
  // A blank or a star marks a command or a pattern, which would lose its meaning if it were cut at
  // a slash.
  if (subject.find_first_of(" *") != std::string_view::npos) return std::string(subject);
  // Without a slash npos + 1 wraps to 0 and the whole text stays. Closing slashes are gone by now,
  // so "src/views/" gives "views" and not an empty name.
  return std::string(subject.substr(subject.find_last_of("/\\") + 1));
}

}  // namespace tarv::views
