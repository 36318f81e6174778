/*
 * Puts the JSON answers of subagent calls into a few words, and searches a conversation for user
 * input that still waits for a reply. For a summary, the flags and the delivery word in the answer
 * choose a state, and agentsTool::summarizeCall finds the wording for it. Failures get their word
 * from a fixed table of error codes. An answer of no known shape gives an empty summary or plain
 * "Failed".
 */
#include "engine/agent/calls/subagent_answers.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/agent/subagents/reports.h"
#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/tools/subagent_titles.h"

namespace tarv::subagentAnswers {
namespace {

using Outcome = agentsTool::CallOutcome;

std::optional<bool> flag(const json::Value& object, std::string_view name) {
  const json::Value* value = object.find(name);
  // A missing or non-boolean member is nullopt, which equals neither true nor false: comparing
  // with false asks for an explicit false.
  return value ? value->boolean() : std::nullopt;
}

// It waits for agents, or asks how all of them are.
bool speaksOfSeveral(const ToolCall& call) {
  const auto arguments = conversation::readArguments(call.arguments);
  const std::string* action = arguments ? json::stringMember(*arguments, "action") : nullptr;
  if (!action) return false;
  const std::string* agent = json::stringMember(*arguments, "agent");
  return *action == "wait" || (*action == "status" && (!agent || agent->empty()));
}

// "a, b"; empty when the answer lists no agents.
std::string agentsIn(const json::Value& answer) {
  const json::Value* list = answer.find("subagents");
  const json::Array* agents = list ? list->array() : nullptr;
  std::string names;
  if (!agents) return names;
  for (const json::Value& agent : *agents) {
    // One entry that is no string discards the whole list, so that no partial list is shown.
    if (!agent.string()) return {};
    names.append(names.empty() ? "" : ", ").append(*agent.string());
  }
  return names;
}

std::string line(const ToolCall& call, const Outcome& outcome, std::string_view target = {}) {
  const auto summary = agentsTool::summarizeCall(call, outcome, target);
  if (!summary) return {};
  return summary->detail.empty() ? summary->text : summary->text + " " + summary->detail;
}

}  // namespace

std::string summary(const ToolCall& call, std::string_view answer) {
  // The order must match Outcome::Delivery, because the index found below is cast to it: "applied"
  // becomes the enumerator with value 1.
  constexpr std::string_view deliveries[] = {"queued", "applied", "not_applied"};
  const auto body = json::parseObject(answer);
  const auto ok = body ? flag(*body, "ok") : std::nullopt;
  if (!ok) return {};
  if (*ok && speaksOfSeveral(call)) {
    const std::string agents = agentsIn(*body);
    if (!agents.empty()) return line(call, {.state = Outcome::State::sent}, agents);
  }
  if (const std::string* word = json::stringMember(*body, "delivery")) {
    const auto found = std::ranges::find(deliveries, *word);
    if (found == std::end(deliveries)) return {};
    const auto delivery = static_cast<Outcome::Delivery>(found - deliveries);
    // The two members must agree: ok with "not_applied", or not ok with "queued", is a
    // contradiction and gives no summary.
    if (*ok == (delivery == Outcome::Delivery::notApplied)) return {};
    return line(call, {.state = Outcome::State::feedback, .delivery = delivery});
  }
  const bool pending = *ok && flag(*body, "pending") == true;
  return pending ? line(call, {.state = Outcome::State::stillRunning}) : "";
}

bool userUnanswered(const Conversation& conversation) {
  // From the newest message back, so the latest one that decides wins. Counting from size() and
  // reading at - 1 keeps the unsigned index from wrapping, also when the conversation is empty.
  for (std::size_t at = conversation.size(); at > 0; --at) {
    const ModelMessage& message = conversation[at - 1];
    // An assistant message with blank text, such as one that only calls tools, is no reply, and
    // the search goes on past it.
    if (message.role == Role::assistant && !text::isBlank(message.text)) return false;
    if (message.role == Role::tool && message.text.contains(subagents::answerFirst)) return false;
    if (message.role != Role::user || message.sealed || message.text.empty()) continue;
    if (message.steering) return message.text.starts_with("<user_steering>");
    // User messages of another origin decide nothing; the search goes on to older ones.
    if (message.origin == MessageOrigin::turnPrompt) return !conversation::isWrappedInput(message.text);
  }
  return false;
}

std::string_view failureWord(std::string_view answer) {
  static constexpr std::pair<std::string_view, std::string_view> words[] = {
      {"child_busy", "Busy"},
      {"feedback_capacity", "Message not sent to"},
      {"operation_conflict", "Message not sent to"},
      {"override_after_create", "Message not sent to"},
      {"child_cancelled", "Interrupted"},
      {"child_interrupted", "Interrupted"},
      {"child_lost", "Interrupted"},
  };
  const auto body = json::parseObject(answer);
  const std::string* code =
      body && flag(*body, "ok") == false ? json::stringMember(*body, "error_code") : nullptr;
  const auto found =
      code ? std::ranges::find(words, *code, [](const auto& word) { return word.first; }) : std::end(words);
  return found == std::end(words) ? "Failed" : found->second;
}

}  // namespace tarv::subagentAnswers
