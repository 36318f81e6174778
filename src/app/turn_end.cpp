/*
 * Reads what is left to know when a turn is over: how it ended and whether something still runs,
 * both from the engine's reply, and a title from the task's items. The functions keep no state and
 * change nothing.
 */
#include "src/app/turn_end.h"

#include "engine/base/text/text.h"
#include "src/tasks/greet.h"
#include "src/text/i18n.h"
#include "src/text/secrets.h"

namespace tarv::app {

TurnEnd turn_end_of(const EngineClient::Reply& reply) {
  if (!reply) return TurnEnd::stopped;
  const std::string_view reason = json::textMember(*reply, "stopReason");
  if (reason == "cancelled") return TurnEnd::cancelled;
  // Only these reasons count as cut short. A reason that is missing or unknown is taken as
  // finished.
  const bool cut = text::isOneOf(reason, {"refusal", "refused", "max_tokens", "max_turn_requests"});
  return cut ? TurnEnd::stopped : TurnEnd::finished;
}

bool leaves_running(const json::Value& reply) {
  const json::Value* meta = reply.find("_meta");
  const json::Value* ours = meta ? meta->find("tarv") : nullptr;
  const json::Value* flag = ours ? ours->find("leavesRunning") : nullptr;
  // Each level may be missing, and only a real true counts.
  return flag && flag->boolean() == true;
}

std::string title_from_conversation(const TaskState& task) {
  std::optional<std::string_view> question, answer;
  for (const ChatItem& item : task.items) {
    const auto* user = std::get_if<UserMessage>(&item);
    const auto* agent = std::get_if<AgentMessage>(&item);
    if (user && !question && !text::isBlank(user->text)) question = user->text;
    if (agent && !answer && !text::isBlank(agent->text)) answer = agent->text;
  }
  // An answer without a question gives no title; a question alone is enough.
  if (!question) return {};
  return words::looks_like_secret(*question) ? i18n::tr("Private task")
                                             : greet::task_title(*question, answer);
}

}  // namespace tarv::app
