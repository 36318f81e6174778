/*
 * Turns tool calls in outdated or wrapped forms into the forms that the tools on offer take. The
 * work on stored sessions starts in rewriteOldCalls, which hands each message with a possibly old
 * call to rewriteAnswer; that sorts the calls into ones that stay calls and ones that become
 * assistant text, and then fits the tool messages behind them to that choice. Fresh calls go
 * through normalizeCalls, which changes nothing but their argument text. Both paths tell "nothing
 * to change" from "changed", so that untouched calls keep their exact wording.
 */
#include "engine/agent/turn/tool_history.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_arguments.h"

namespace tarv {
namespace {

// Bounds the stored result inside a summary; the bracketed line before it comes on top.
constexpr std::size_t longestSummary = 4096;

using json::parseObject;

// `object` must hold a JSON object, as its member list is used without a check. The size test
// keeps {"request": {...}, "action": "run"} from being taken for a mere wrapper.
bool hasOnly(const json::Value& object, std::string_view member) {
  return object.object()->size() == 1 && object.find(member);
}

// The inside of {"request": {...}}; nothing when it is something else.
std::optional<json::Value> unwrapped(const json::Value& arguments) {
  return hasOnly(arguments, "request") ? conversation::unwrapRequestArgs(arguments) : std::nullopt;
}

// --- Sessions from before

// What became of a past call.
struct PastCall {
  std::optional<ToolCall> call;  // in its new form
  std::string action;            // of one that can only be told
};

// Arguments that don't parse, a missing action and an action outside the list all give "unknown",
// so the summary built from this never repeats arbitrary text from the arguments.
std::string terminalAction(const ToolCall& call) {
  constexpr std::string_view known[] = {"exec",    "start",   "read", "screen", "write",  "wait",
                                        "monitor", "inspect", "list", "resize", "signal", "close"};
  const auto arguments = parseObject(call.arguments);
  const std::string* action = arguments ? json::stringMember(*arguments, "action") : nullptr;
  return action && text::isOneOf(*action, known) ? *action : "unknown";
}

// `mixed`: the same answer ran other actions beside commands, which had to do with each other.
PastCall pastTerminalCall(const ToolCall& call, bool mixed) {
  const std::string action = terminalAction(call);
  const auto arguments = action == "exec" && !mixed ? parseObject(call.arguments) : std::nullopt;
  const std::string* command = arguments ? json::stringMember(*arguments, "command") : nullptr;
  // Reached by every action but exec, by an exec beside other actions, and by an exec without a
  // command text. The empty `call` makes rewriteAnswer tell it as a summary.
  if (!command) return {.action = action};
  json::Value run = json::Object{{"action", "run"}, {"command", *command}};
  // Other members are dropped. A null is copied as it is:
  // {"action":"exec","command":"ls","cwd":null,"x":1} becomes
  // {"action":"run","command":"ls","cwd":null}.
  for (const std::string_view name : {"cwd", "profile", "timeout_ms"}) {
    if (const json::Value* value = arguments->find(name)) run.set(name, *value);
  }
  // A copy, so the id stays and rewriteAnswer can still match the stored result to the call.
  ToolCall shell = call;
  shell.name = "shell";
  shell.arguments = json::toText(run);
  return {.call = std::move(shell)};
}

PastCall pastSubagentCall(const ToolCall& call) {
  const auto arguments = parseObject(call.arguments);
  if (!arguments) return {.call = call};
  // A "command" member marks the old form, which has no counterpart as a call and is told.
  if (const json::Value* command = arguments->find("command")) {
    constexpr std::string_view known[] = {"create",       "inspect",   "message",
                                          "relationship", "configure", "lifecycle"};
    // The action is the name of the single member: {"command":{"lifecycle":{}}} gives "lifecycle".
    // A command that is no object, or has several members, gives "" and so "unknown".
    const bool one = command->object() && command->object()->size() == 1;
    const std::string key = one ? command->object()->front().key : "";
    return {.action = text::isOneOf(key, known) ? key : "unknown"};
  }
  ToolCall managed = call;
  if (const auto inner = unwrapped(*arguments)) {
    const std::string* action = json::stringMember(*inner, "action");
    // A wrapped call with another action goes back still wrapped.
    if (action && (*action == "run" || *action == "message")) managed.arguments = json::toText(*inner);
  }
  return {.call = std::move(managed)};
}

// What the model needs of a subagent's answer; nothing when it is no more than that, or something else.
std::optional<std::string> shortSubagentResult(std::string_view result) {
  const auto answer = parseObject(result);
  if (!answer) return std::nullopt;
  const json::Value *ok = answer->find("ok"), *said = answer->find("result"),
                    *error = answer->find("error_code");
  const auto isTextOrNull = [](const json::Value& value) { return value.isNull() || value.string(); };
  // Answers of another shape stay as stored. An `ok` of false passes, since the test asks whether
  // it is a boolean, not which. Three members with `result` among them are just ok, result and
  // error_code, so there is nothing to cut.
  if (!ok || !ok->boolean() || !error || (answer->object()->size() == 3 && said) || !isTextOrNull(*error) ||
      (said && !isTextOrNull(*said)))
    return std::nullopt;
  // A missing result is written as null, so the short form has these three members in every case.
  json::Value brief = json::Object{{"ok", *ok}, {"result", said ? *said : nullptr}, {"error_code", *error}};
  const json::Value* pending = answer->find("pending");
  if (pending && pending->boolean() == true) brief.set("pending", true);
  const std::string* delivery = json::stringMember(*answer, "delivery");
  if (delivery && (*delivery == "queued" || *delivery == "applied" || *delivery == "not_applied"))
    brief.set("delivery", *delivery);
  return json::toText(brief);
}

PastCall pastRead(const ToolCall& call) {
  ToolCall read = call;
  const auto arguments = parseObject(call.arguments);
  const auto inner = arguments ? unwrapped(*arguments) : std::nullopt;
  if (inner) read.arguments = json::toText(*inner);
  return {.call = std::move(read)};
}

// Spoken by the assistant, since a tool message would need a call to belong to and that call is
// gone. An empty result gives a closed line such as "[Prior terminal close action completed.]".
ModelMessage toldResult(std::string_view tool, std::string_view action, std::string_view result) {
  std::string text = fmt::format("[Prior {} {} action completed.", tool, action);
  if (result.empty())
    text += ']';
  else
    text.append(" Stored result follows.]\n").append(utf8::prefix(result, longestSummary));
  return {.role = Role::assistant, .text = std::move(text)};
}

// One answer with its results, from `at` on.
void rewriteAnswer(Conversation& messages, std::size_t at, bool shell, bool subagent) {
  // The work is done on copies; `messages` stays untouched until the replacements at the end, so
  // the early return leaves the conversation as it was.
  ModelMessage answer = messages[at];
  const auto isCommand = [](const ToolCall& call) {
    return call.name == "terminal" && terminalAction(call) == "exec";
  };
  const auto isOther = [](const ToolCall& call) {
    return call.name == "terminal" && terminalAction(call) != "exec";
  };
  // An exec and a read in one answer make it mixed, and both are told. Two execs alone aren't
  // mixed, and each can become a shell call.
  const bool mixed =
      std::ranges::any_of(answer.calls, isCommand) && std::ranges::any_of(answer.calls, isOther);

  std::vector<ToolCall> kept;
  std::vector<std::pair<ToolCall, std::string>> told;  // with their actions
  for (const ToolCall& call : answer.calls) {
    // Kept unchanged unless a branch below says otherwise; a call that isn't usable skips them
    // all.
    PastCall past{.call = call};
    if (call.usable()) {
      if (shell && call.name == "terminal") past = pastTerminalCall(call, mixed);
      if (subagent && call.name == "subagent") past = pastSubagentCall(call);
      if (call.name == "read_tool_result") past = pastRead(call);
    }
    if (past.call)
      kept.push_back(std::move(*past.call));
    else
      told.emplace_back(call, past.action);
  }
  const bool same = kept == answer.calls;
  // Even when no call changed, the answers of kept subagent calls may still need shortening.
  const bool asksAgents = subagent && std::ranges::find(kept, "subagent", &ToolCall::name) != kept.end();
  if (same && !asksAgents) return;

  std::vector<ModelMessage> results, summaries;
  // The results are the unbroken run of tool messages right behind the answer.
  std::size_t end = at + 1;
  for (; end < messages.size() && messages[end].role == Role::tool; ++end) {
    ModelMessage result = messages[end];
    const auto gone = std::ranges::find(told, result.callId, [](const auto& one) { return one.first.id; });
    if (gone != told.end()) {
      summaries.push_back(toldResult(gone->first.name, gone->second, result.text));
      continue;
    }
    const auto call = std::ranges::find(kept, result.callId, &ToolCall::id);
    // The result follows its call's new name: one stored under "terminal" now says "shell".
    if (call != kept.end()) result.toolName = call->name;
    if (subagent && result.toolName == "subagent") {
      if (auto brief = shortSubagentResult(result.text)) result.text = std::move(*brief);
    }
    results.push_back(std::move(result));
  }
  // Without calls or text the message would say nothing. `told` can't be empty here: the answer
  // had a call, and none was kept.
  if (kept.empty() && text::trim(answer.text).empty()) {
    answer.text =
        told.front().first.name == "terminal"
            ? "Prior terminal actions are represented as completed history summaries below."
            : "Prior removed subagent actions are represented as completed history summaries below.";
  }
  answer.calls = std::move(kept);
  if (!same) answer.replay.reset();  // it speaks of the old calls
  messages.replace(at, std::move(answer));
  // Each tool message read above gave one result or one summary, so these fill the same slots and
  // the conversation keeps its length. Results go first, to stay directly behind the calls they
  // answer. With four calls of which the last is kept, its result moves to the first slot and
  // three summaries follow.
  for (ModelMessage& message : results) messages.replace(++at, std::move(message));
  for (ModelMessage& message : summaries) messages.replace(++at, std::move(message));
}

// --- Fresh calls

// {"input":{"keys":"ctrl-c"}} as {"write":{"kind":"keys","keys":"ctrl-c"}}
void mendShellWrite(json::Value& arguments) {
  // A null lease, or the word "null" in any case and with spaces around it, counts as none. A real
  // lease stays and stops the rewriting below.
  if (const json::Value* lease = arguments.find("lease")) {
    const std::string* text = lease->string();
    if (lease->isNull() || (text && text::equalsIgnoreCase(text::trim(*text), "null")))
      arguments.remove("lease");
  }
  const json::Value* input = arguments.find("input");
  if (arguments.find("write") || arguments.find("lease") || !input || !input->object() ||
      input->object()->size() != 1)
    return;
  // Copied, because `input` points into `arguments`, which the next steps change.
  const json::Member given = input->object()->front();
  constexpr std::string_view kinds[] = {"text", "keys", "controls", "paste"};
  if (!text::isOneOf(given.key, kinds)) return;
  arguments.set("write", json::Object{{"kind", given.key}, given});
  arguments.remove("input");
}

// Returns nothing when nothing changed, so the caller keeps the model's own text, spacing
// included. Writes are mended only if a wrapper came off first.
std::optional<json::Value> normalShellArguments(const ToolDef& tool, json::Value arguments) {
  bool changed = false;
  if (auto inner = unwrapped(arguments)) {
    arguments = std::move(*inner);
    changed = true;
    const std::string* action = json::stringMember(arguments, "action");
    if (action && *action == "write") mendShellWrite(arguments);
  }
  // An action that the model gave is never overruled; an empty answer from inferAction means that
  // none could be told.
  const std::string_view action =
      tool.inferAction && !arguments.find("action") ? tool.inferAction(arguments) : "";
  if (!action.empty()) {
    json::Object& members = *arguments.object();
    members.insert(members.begin(), json::Member{"action", std::string(action)});
    changed = true;
  }
  return changed ? std::optional(std::move(arguments)) : std::nullopt;
}

}  // namespace

// Old terminal and subagent calls are rewritten only where today's shell or subagent tool is on
// offer. Results that read_tool_result calls left behind don't depend on that.
void turn::rewriteOldCalls(Conversation& messages, std::span<const ToolDef> tools) {
  const bool shell = ToolDef::find(tools, "shell") != nullptr;
  const bool subagent = ToolDef::find(tools, "subagent") != nullptr;
  const auto mayBeOld = [&](const ToolCall& call) {
    return (shell && call.name == "terminal") || (subagent && call.name == "subagent") ||
           call.name == "read_tool_result";
  };
  // The index stays right while answers are rewritten, since rewriteAnswer replaces messages one
  // for one.
  for (std::size_t at = 0; at < messages.size(); ++at) {
    if (std::ranges::any_of(messages[at].calls, mayBeOld)) rewriteAnswer(messages, at, shell, subagent);
  }
}

void turn::normalizeCalls(std::vector<ToolCall>& calls, std::span<const ToolDef> tools) {
  for (ToolCall& call : calls) {
    const ToolDef* tool = call.usable() ? ToolDef::find(tools, call.name) : nullptr;
    const bool command = tool && tool->kind == ToolKind::command;
    if (!command && !(tool && tool->kind == ToolKind::subagent)) continue;
    auto arguments = parseObject(call.arguments);
    if (!arguments) continue;
    // Subagent calls merely lose their wrapper; no action is filled in for them.
    const auto better = command ? normalShellArguments(*tool, std::move(*arguments)) : unwrapped(*arguments);
    if (better) call.arguments = json::toText(*better);
  }
}

}  // namespace tarv
