/*
 * Turns what became of a subagent's work into text for the agent that gave it. A report is built
 * from the inside out: bodyOf puts the outcome into sentences, reportText caps them and wraps them
 * in a JSON object, and block sets the tag line before it. Approval notes take the same way
 * through messageText, while quietNote returns plain text. Nothing here keeps state between calls.
 */
#include "engine/agent/subagents/reports.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/conversation/result_text.h"

namespace tarv::subagents {
namespace {

using sessions::ChildOutcome;
using sessions::CloseCause;

// "start_failed: " before the name of an error: the work never began.
constexpr std::string_view startFailed = "start_failed: ";

// An unknown name comes back as a view of the argument, so the result lives only as long as the
// failure text it was cut from.
std::string_view startError(std::string_view name) {
  if (name == "ThreadSpawnFailed") return "tarv could not start a thread for it";
  if (name == "OutOfMemory") return "tarv ran out of memory";
  if (name == "OwnerClosed") return "tarv is closing";
  return name;
}

std::string_view cancelledBy(const std::optional<CloseCause>& cause) {
  if (!cause) return "Its turn was cancelled before it finished.";
  switch (*cause) {
    case CloseCause::userStop:
      return "The user stopped its turn before it finished.";
    case CloseCause::tarvQuit:
      return "tarv quit before it finished.";
    case CloseCause::userClose:
      return "The user closed it before it finished. A later message to its name starts a new one.";
  }
  return {};
}

// Replies, lost work and failed starts return at once. The other outcomes go on to the list of
// changed files, since their turn may have left some behind.
std::string bodyOf(const EndedWork& work) {
  const SubagentTurn& turn = work.turn;
  std::string body;
  const auto add = [&body](std::string_view heading, std::string_view text) {
    // An empty text drops its heading too, so a turn that wrote nothing and changed no file gives
    // the first sentence alone.
    if (!text.empty()) body.append("\n\n").append(heading).append(text);
  };
  switch (turn.outcome) {
    case ChildOutcome::ok:
      return turn.text.empty() ? "The subagent ended its turn without a reply." : turn.text;
    case ChildOutcome::lost:
      return "tarv stopped before this message reached the subagent, so it never ran. Send it again if it is "
             "still needed.";
    case ChildOutcome::failed:
      // "start_failed: OutOfMemory" is cut to "OutOfMemory" and reads "tarv ran out of memory".
      if (turn.failure.starts_with(startFailed)) {
        return fmt::format(
            "The subagent could not start the work your message made: {}. It never ran. Send the message "
            "again if it is still needed.",
            startError(std::string_view(turn.failure).substr(startFailed.size())));
      }
      body = fmt::format(
          "Subagent failed: {}. Earlier tool calls may have completed; their effects are not rolled back.",
          turn.failure.empty() ? "failure reason unavailable" : turn.failure);
      add("Partial result:\n", turn.text);
      break;
    case ChildOutcome::cancelled:
      body = cancelledBy(work.cause);
      add("What it had written:\n", turn.text);
      break;
    case ChildOutcome::interrupted:
      body = "tarv stopped before it finished.";
      add("What it had written:\n", turn.text);
      break;
  }
  add("Files it changed before it ended: ", fmt::format("{}", fmt::join(turn.changedFiles, ", ")));
  return body;
}

// Also after a restart, when only the text is left, nothing in it can pass for the engine's own tags.
std::string block(std::string_view firstLine, const std::string& json) {
  // Only the JSON is escaped, because the first line is the engine's own tag and must stay one.
  return std::string(firstLine) + conversation::escapeTagOpeners(json) + "\n";
}

}  // namespace

// Lower parts are kept even at zero: 60 gives "1m0s". 3725 gives 1 hour, 62 % 60 = 2 minutes and 5
// seconds, so "1h2m5s".
std::string durationText(std::uint64_t seconds) {
  if (seconds < 60) return fmt::format("{}s", seconds);
  if (seconds < 3600) return fmt::format("{}m{}s", seconds / 60, seconds % 60);
  return fmt::format("{}h{}m{}s", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

std::string_view outcomeText(ChildOutcome outcome) {
  // In the order of the enum's values, which serve as the index; a new outcome needs its text
  // here.
  constexpr std::string_view texts[] = {"completed", "failed", "cancelled", "interrupted", "lost"};
  return texts[static_cast<std::size_t>(outcome)];
}

// The cap holds for the output alone, not for the whole block. The members dropped, cause and next
// appear only when they have something to say.
std::string reportText(const EndedWork& work, std::size_t cap) {
  std::string json;
  json::JsonWriter out(json);
  out.beginObject()
      .member("agent", work.agent)
      .member("child_id", work.childId)
      .member("work_id", work.workId)
      .member("outcome", outcomeText(work.turn.outcome))
      .member("output", toolResults::capModelFacingResult("subagent", bodyOf(work), cap).text);
  if (work.dropped != 0) out.member("dropped", work.dropped);
  if (work.cause) out.member("cause", sessions::closeCauseNames[static_cast<std::size_t>(*work.cause)]);
  if (work.staysIdle) {
    out.member("next", work.agent +
                           " is idle now and keeps this conversation. Keep it if related work may follow, "
                           "close it if its work is done, or ask the user if you cannot tell.");
  }
  out.endObject();
  return block(conversation::subagentReport, json);
}

std::string messageText(std::string_view agent, std::string_view childId, std::string_view message) {
  std::string json;
  json::JsonWriter(json)
      .beginObject()
      .member("agent", agent)
      .member("child_id", childId)
      .member("message", message)
      .endObject();
  return block(conversation::subagentMessage, json);
}

std::optional<std::string> quietNote(const ToolEvent& shellCall) {
  // A plain search comes first, so output without the word is never parsed. A hit may still lie
  // inside some other string, which is why the parsed object is asked again below.
  if (!shellCall.text.contains("\"quiet_notice\"")) return std::nullopt;
  const auto answer = json::parseObject(shellCall.text);
  const json::Value* quiet = answer && answer->find("quiet_notice") ? answer->find("quiet_ms") : nullptr;
  const auto milliseconds = quiet ? quiet->unsignedInteger() : std::nullopt;
  if (!milliseconds) return std::nullopt;
  const auto record = json::parseObject(shellCall.commandRecord);
  // Without a readable record or a command in it, the title stands in.
  const std::string_view run = record ? json::textMember(*record, "command") : "";
  const std::string command =
      text::collapseToOneLine(redact::redactSecrets(run.empty() ? shellCall.title : run), 160);
  // Milliseconds are cut to whole seconds: 125900 become 125 and read "2m5s".
  return fmt::format(
      "tarv: my command `{}` has had no output for {}. It may still be working, or it may be hung. Message "
      "me "
      "to check on it, or stop me.",
      command, durationText(*milliseconds / 1000));
}

std::string approvalNote(const PendingApprovals::Entry& request, std::string_view childId) {
  constexpr std::size_t mostActionBytes = 8192;
  // Of a command all of it counts; its end as much as its beginning.
  const ApprovalRequest& asked = request.request;
  // For these two kinds the body is shown under the title; for other actions the title alone tells
  // what is asked.
  const bool command = asked.title.starts_with("shell.") || asked.title.starts_with("monitor.");
  // Secrets are taken out before the text is clipped, since half a secret might no longer be
  // recognised.
  const std::string action = toolResults::clipMiddle(
      redact::redactSecrets(command && !asked.body.empty() ? asked.title + "\n" + asked.body : asked.title),
      mostActionBytes);
  return messageText(
      request.agent, childId,
      fmt::format("tarv: I wait for your approval to run: {}. Answer with the subagent tool, action "
                  "\"approve\" or \"deny\" and agent \"{}\"; deny's message tells me why. Ask the user first "
                  "only when the action is risky or you cannot judge it.",
                  action, request.agent));
}

}  // namespace tarv::subagents
