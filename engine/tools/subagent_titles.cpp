/*
 * Puts one call of the subagent tool, together with its outcome, into a few words. summarizeCall
 * reads the JSON arguments and takes one of two ways: a message call is worded around its agent by
 * messageSummary, while the actions in the table get a target from targetOf and a phrase from
 * actionSummary. Actions outside both, such as approve, get no summary, and neither does a call
 * whose arguments can't be read. Nothing is kept between calls.
 */
#include "engine/tools/subagent_titles.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/conversation/tool_arguments.h"

namespace tarv::agentsTool {
namespace {

using State = CallOutcome::State;
constexpr std::size_t nameBytes = 64, listBytes = 96, messageBytes = 120;

// The verb follows "couldn't" after a failure, the present form serves calls still at work, and
// the past form serves the other states short of ended.
struct Action {
  std::string_view name, verb, present, past;
};
constexpr Action actions[] = {{"stop", "stop", "stopping", "stopped"},
                              {"wait", "wait for", "waiting for", "waited for"},
                              {"close", "close", "closing", "closed"},
                              {"status", "check", "checking", "checked"}};

using json::textMember;

// "a, b"; empty when the list holds anything but names.
std::string joinedAgents(const json::Value& arguments) {
  // One entry that is no string, or an empty one, discards the whole list, so that a title doesn't
  // name just some of the agents: ["a", 3] gives "".
  const json::Value* list = arguments.find("agents");
  const json::Array* agents = list ? list->array() : nullptr;
  std::string joined;
  for (std::size_t i = 0; agents && i < agents->size(); ++i) {
    const std::string* name = (*agents)[i].string();
    if (!name || name->empty()) return {};
    joined.append(i ? ", " : "").append(*name);
  }
  return joined;
}

// The caller's target wins when the arguments name no one, and for wait even when they do. Without
// a target, wait says "subagents" whatever its agent field holds. Stop and close with nothing to
// name give "", which summarizeCall turns into no summary.
std::string targetOf(const Action& action, const json::Value& arguments, std::string_view target) {
  const std::string_view agent = textMember(arguments, "agent");
  const bool waits = action.name == "wait";
  const std::string list = action.name == "close" && agent.empty() ? joinedAgents(arguments) : std::string();
  if (!target.empty() && ((agent.empty() && list.empty()) || waits))
    return text::truncateWithEllipsis(target, listBytes);
  if (waits) return "subagents";
  if (!agent.empty()) return text::truncateWithEllipsis(agent, nameBytes);
  if (!list.empty()) return text::truncateWithEllipsis(list, listBytes);
  return action.name == "status" ? "subagents" : "";
}

std::string messageSummary(std::string_view agent, const CallOutcome& outcome) {
  switch (outcome.state) {
    case State::done:
      return std::string(agent);
    case State::working:
      return fmt::format("{} working", agent);
    case State::stillRunning:
      return fmt::format("{} still running", agent);
    case State::sent:
      return fmt::format("sent to {}", agent);
    case State::feedback: {
      // Indexed by CallOutcome::Delivery, so the order must match. Answer::Delivery in the service
      // header starts with none and can't be used as an index here.
      constexpr std::string_view words[] = {"queued", "applied", "not applied"};
      return fmt::format("{} feedback {}", agent, words[static_cast<std::size_t>(outcome.delivery)]);
    }
    case State::ended:
      break;
  }
  // Only ended gets this far. Words without a case of their own go in front of the agent as they
  // are.
  if (outcome.word == "Failed") return fmt::format("{} failed", agent);
  if (outcome.word == "Busy") return fmt::format("{} busy; message not sent", agent);
  if (outcome.word == "Cancelled" || outcome.word == "Interrupted")
    return fmt::format("{} interrupted", agent);
  return fmt::format("{} {}", outcome.word, agent);
}

std::string actionSummary(const Action& action, std::string_view target, const CallOutcome& outcome) {
  if (outcome.state == State::working || outcome.state == State::stillRunning)
    return fmt::format("{} {}", action.present, target);
  // Done, sent and feedback all count as finished here.
  if (outcome.state != State::ended) return fmt::format("{} {}", action.past, target);
  if (outcome.word == "Failed") return fmt::format("couldn't {} {}", action.verb, target);
  return fmt::format("{} {}", outcome.word, target);
}

}  // namespace

std::optional<Summary> summarizeCall(const ToolCall& call, const CallOutcome& outcome,
                                     std::string_view target) {
  if (call.name != "subagent") return std::nullopt;
  const auto arguments = conversation::readArguments(call.arguments);
  if (!arguments) return std::nullopt;

  const std::string_view name = textMember(*arguments, "action");
  if (name == "message") {
    const std::string_view agent = textMember(*arguments, "agent");
    const std::string* message = json::stringMember(*arguments, "message");
    // A message that is there but empty still gets a summary, just without detail.
    if (agent.empty() || !message) return std::nullopt;
    const std::string detail = text::collapseToOneLine(*message, messageBytes);
    return Summary{messageSummary(text::truncateWithEllipsis(agent, nameBytes), outcome),
                   detail.empty() ? "" : "· " + detail};
  }
  const auto action = std::ranges::find(actions, name, &Action::name);
  if (action == std::end(actions)) return std::nullopt;
  const std::string shown = targetOf(*action, *arguments, target);
  if (shown.empty()) return std::nullopt;
  return Summary{actionSummary(*action, shown, outcome), {}};
}

}  // namespace tarv::agentsTool
