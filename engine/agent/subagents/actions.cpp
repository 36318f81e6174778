/*
 * Carries out the calls an agent makes to its subagents and words the answers it reads. run picks
 * the method by action; the methods act on the shared registry in lead_ and turn its results and
 * errors into tool output. Most mistakes come back as a refusal that says what to do next, not as
 * a failed Result. message may start a subagent, whose report arrives later through lead_.worker;
 * wait watches that worker together with the registry and the user's messages. Approvals go
 * through the registry's pending requests.
 */
#include "engine/agent/subagents/actions.h"

#include <fmt/format.h>

#include "engine/agent/subagents/reports.h"
#include "engine/agent/subagents/team_note.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/conversation/tool_context.h"

namespace tarv {

using agentsTool::refusal;
using Delivery = agentsTool::Answer::Delivery;

namespace {

ToolOutput ok(std::string text, std::vector<std::string> subagents = {}) {
  return agentsTool::write({.text = std::move(text), .subagents = std::move(subagents)});
}

// Reduces a request to a digest of its agent, message and options. The action and other fields are
// left out, so they don't change it.
digest::Bytes32 fingerprintOf(const SubagentRequest& request) {
  digest::Sha256 sum;
  // The length is given because the text has a zero byte at its end: 24 characters and that byte
  // make 25.
  sum.update(std::string_view("tarv.subagent.request.v1\0", 25));
  const auto add = [&sum](const std::optional<std::string>& text) {
    // The length in front keeps neighbouring fields apart: "ab" and "c" give 2:ab1:c, "a" and "bc"
    // give 1:a2:bc. A field that is absent gives "none", an empty one "0:". Changing this format
    // or the order of the fields changes every digest.
    sum.update(text ? fmt::format("{}:", text->size()) : "none").update(text.value_or(""));
  };
  add(request.agent);
  add(request.message);
  for (const auto& text :
       {request.instructions, request.report, request.model, request.effort, request.profile})
    add(text);
  return sum.finish();
}

// Turns an error of the registry into advice the model can act on. ChildNotFound has no case here
// and would read as an internal error, so stop sends it to unknown instead.
ToolOutput sendRefusal(Error error, const std::string& agent) {
  switch (error) {
    case Error::ChildBusy:
      return refusal(
          "child_busy",
          "The subagent is busy, and instructions can only be set while it is idle. Send the "
          "message again without instructions, or wait for its report and then send it with them.");
    case Error::AgentEnded:
      return refusal("child_closing",
                     "The subagent is being closed and takes no message. Once it is gone, a message to its "
                     "name starts a new one, or use another name.");
    case Error::QueueFull:
      return refusal("feedback_capacity",
                     fmt::format("{} already has 64 unread messages from you. Its next step reads them; send "
                                 "this one again after that, or wait for its report.",
                                 agent));
    case Error::CapacityExceeded:
    case Error::StateTooLarge:
      return refusal("host_failure",
                     "This session already has 256 open subagents, the most it holds. Close one you are done "
                     "with, or send a message to one that exists.");
    case Error::ChildUnavailable:
      return refusal(
          "child_restarting",
          fmt::format("{} refuses messages until tarv restarts. Send the work to a subagent with another "
                      "name, and tell the user that the subagent needs a tarv restart.",
                      agent));
    case Error::ThreadSpawnFailed:
      return refusal("start_failed",
                     fmt::format("{0} did not start: tarv could not start a thread for it. Your message did "
                                 "not run. {0} is idle, so send the message again if it is still needed.",
                                 agent));
    default:
      // The answer below doesn't name the error, so the trace is where it can be found.
      log::trace("subagent", "event=message_failed agent={} error={}", agent, errorName(error));
      return refusal("host_failure",
                     "tarv hit an internal error before it could finish this call. Call status to see where "
                     "your subagents stand, then try again; if it fails again, do the work yourself.");
  }
}

std::string droppedText(std::size_t count) {
  return count == 1 ? "the message waiting for it was dropped"
                    : fmt::format("the {} messages waiting for it were dropped", count);
}

}  // namespace

Result<ToolOutput> SubagentActions::run(const SubagentRequest& request, const ToolContext& call) {
  switch (request.action) {
    case SubagentAction::message:
      return message(request, call);
    case SubagentAction::wait:
      return wait(call);
    case SubagentAction::status:
      return status(request.agent);
    case SubagentAction::stop:
      return stop(request.agent);
    case SubagentAction::close:
      return close(request);
    case SubagentAction::approve:
    case SubagentAction::deny:
      return answerRequest(request);
  }
  // Reached only by a value that isn't one of the actions above.
  return fail(Error::InvalidToolArguments);
}

// Starts a subagent or sends to an existing one; which of the two it was shows in the registry's
// answer. The choice of model, effort and profile is checked first, so a request that is refused
// for it sends nothing.
ToolOutput SubagentActions::message(const SubagentRequest& request, const ToolContext& call) {
  if (request.agent == "parent") {
    return refusal("no_parent",
                   "You have no parent agent, because you are the main agent. Say it in your reply to the "
                   "user.");
  }
  std::optional<AgentRegistry::Kept> fixed;
  // Looks up the choice an existing subagent was created with, and only when the request names one
  // of the three. An error in the lookup counts as no earlier choice, and send reports its own
  // errors.
  if (request.model || request.effort || request.profile)
    fixed = lead_.registry.choiceOf(request.agent).value_or(std::nullopt);
  // A copy, because the fingerprint and the comparison below need the request as it was made, with
  // its profile.
  SubagentRequest wanted = request;
  if (fixed) wanted.profile.reset();  // it has one, which may be gone from the disk
  auto choice = choose_(wanted);
  if (!choice) return choice.error();
  if (fixed) {
    const SessionBinding& binding = choice->binding;
    // Naming the value the subagent already has is accepted; only a different one is refused. A
    // subagent created without a profile counts as having "main", so a request for "main" passes.
    if ((request.model && fixed->binding.model != binding.model) ||
        (request.effort && fixed->binding.effort != binding.effort) ||
        (request.profile && fixed->profile.value_or("main") != *request.profile)) {
      return refusal(
          "override_after_create",
          "model, effort and profile are fixed when a subagent is created, so this one keeps its own: send "
          "the message again without them. To change them, close it and start a new one, which loses its "
          "conversation.");
    }
  }
  const auto cadence = request.report ? conversation::parseReportCadence(*request.report) : std::nullopt;
  // Taken before the send, since a new subagent would be in the list afterwards and couldn't be
  // told from an old one.
  const auto before = lead_.registry.list();
  const bool known =
      before && std::ranges::find(*before, request.agent, &SubagentState::name) != before->end();
  const auto sent = lead_.registry.send({.agent = request.agent,
                                         .text = request.message,
                                         .images = findImages_(request.message),
                                         .instructions = request.instructions,
                                         .report = cadence,
                                         .choice = std::move(*choice),
                                         .fingerprint = fingerprintOf(request),
                                         .permissionMode = call.permissionMode,
                                         .callId = call.callId});
  // The refusal is worded for the agent named in the request, and no report is promised.
  if (!sent) return sendRefusal(sent.error(), request.agent);
  switch (*sent) {
    case AgentRegistry::Sent::joined:
      // Written out in full because ok has no way to pass the delivery.
      return agentsTool::write({.text =
                                    "Sent into the subagent's running turn. Its report arrives on its own "
                                    "when its work ends.",
                                .delivery = Delivery::queued});
    case AgentRegistry::Sent::queued:
      return ok(
          fmt::format("{} is busy, so the message waits and starts its next turn. Its report arrives "
                      "on its own.",
                      request.agent));
    // Only this case goes on to the longer answer below, which adds the list of idle subagents
    // when the name wasn't known before the send.
    case AgentRegistry::Sent::started:
      break;
  }
  return ok(
      fmt::format("Sent to {}, which works on it now. Do not call wait. Do any other work you have, "
                  "then end your turn with a short status. Its report starts your next turn when the "
                  "work ends.{}",
                  request.agent, known ? "" : idleList(request.agent)));
}

// After the start of a new one: another may know the context already.
std::string SubagentActions::idleList(std::string_view besides) const {
  constexpr std::size_t mostListed = 24;
  const auto all = lead_.registry.list();
  std::vector<const SubagentState*> idle;
  // If the list can't be had the loop doesn't run, and the answer goes without this part.
  for (std::size_t at = 0; all && at < all->size(); ++at) {
    const SubagentState& one = (*all)[at];
    // The pointers lead into all, which has to stay alive until the text is built.
    if (one.doing == SubagentState::Doing::idle && one.name != besides) idle.push_back(&one);
  }
  if (idle.empty()) return {};
  std::string text = fmt::format(
      " {} is new and starts with no history. Idle subagents, each with its own context:", besides);
  // With 26 idle subagents the first 24 are listed and the last line says "and 2 more".
  for (std::size_t at = 0; at < std::min(idle.size(), mostListed); ++at) {
    text += "\n- " + idle[at]->name;
    if (!idle[at]->purpose.empty()) text += ": " + idle[at]->purpose;
  }
  if (idle.size() > mostListed) text += fmt::format("\n- and {} more", idle.size() - mostListed);
  return text +
         "\nGive related work to the one whose context fits instead of a new name. Keep or close each as its "
         "work requires, and ask the user when you cannot tell.";
}

Result<ToolOutput> SubagentActions::wait(const ToolContext& call) {
  // Handed to the worker at the end of each round, so that cancellation, the user's messages and
  // the state of the subagents are looked at again even when no event comes.
  constexpr std::chrono::milliseconds lookAround{50};
  // Taken once, before the loop: a subagent that starts during the wait isn't among the names
  // returned.
  std::vector<std::string> names;
  if (const auto all = lead_.registry.list()) {
    for (const SubagentState& one : *all) names.push_back(one.name);
  }
  // Doesn't wait at all while the user is owed an answer, as waiting would put that answer off.
  if (call.userUnanswered) {
    return ok(std::string(subagents::answerFirst) +
              " Answer the user in text first, then call wait again if you still need a report.");
  }
  for (;;) {
    // A cancelled call leaves the loop here with the error of the check.
    TRY(call.control.check());
    // If this were read after hasWork, a subagent could report and finish between the two reads:
    // no work seen, then no activity, and the wait would deny a report that is already there. Read
    // first, the activity is still seen, and the next round finds the report.
    const bool expects = lead_.registry.hasActivity();  // first: a subagent speaks before it counts as done
    const bool user = call.steering.cancelled();
    const bool report = lead_.worker.hasWork();
    // Comes before the two checks below, so a message that has arrived is told even when nobody
    // works any more or all wait for approval.
    if (report || user) {
      constexpr std::string_view answer =
          " Answer the user in text first, then call wait again if you still need a report.";
      if (!user) return ok("A report or message arrived. It follows this result.", names);
      return ok(report ? fmt::format("The user sent a message. A report or message arrived. They follow this "
                                     "result.{}",
                                     answer)
                       : fmt::format("The user sent a message. It follows this result.{} No subagent report "
                                     "arrived.",
                                     answer),
                names);
    }
    // Without this the loop would go on for a report that nobody is going to write.
    if (!expects) {
      return ok(
          "No subagent is working and no message is waiting, so no report or message will arrive. If "
          "shell returned running, call shell with action interact and the session_id from that "
          "result. Otherwise continue, or end your turn.",
          names);
    }
    // These subagents wait for this agent while it waits for them, so the loop has to end for
    // either to go on.
    if (lead_.registry.allAwaitApproval()) {
      return ok(
          "No report arrives before you answer: every subagent that works waits for your approval. Call "
          "subagent with action approve or deny for each, then wait again if you still need a report.",
          names);
    }
    (void)lead_.worker.waitForEvent(lookAround);
  }
}

// Gives one line for each subagent, or just the one named; an empty name means all of them.
ToolOutput SubagentActions::status(const std::string& agent) const {
  const auto all = lead_.registry.list();
  if (!all) return sendRefusal(all.error(), agent);
  std::string text;
  for (const SubagentState& one : *all) {
    if (!agent.empty() && one.name != agent) continue;
    if (!text.empty()) text += '\n';
    text += fmt::format("{}: {}", one.name, subagents::doingText(one.doing));
    // 0 means that no start time is known, and the duration is left out.
    if (one.sinceMs != 0) {
      // A clock that was set back would give a negative time, which is shown as 0. Parts of a
      // second are dropped: 2500 ms give 2 seconds.
      const std::int64_t seconds = std::max<std::int64_t>(0, clock::nowMs() - one.sinceMs) / 1000;
      text += " for " + subagents::durationText(static_cast<std::uint64_t>(seconds));
    }
    if (one.waiting != 0)
      text += fmt::format(", {} waiting message{}", one.waiting, one.waiting == 1 ? "" : "s");
    if (one.lastOutcome) text += fmt::format(", last work {}", subagents::outcomeText(*one.lastOutcome));
    if (one.report) {
      text += fmt::format(", reports {}",
                          conversation::reportCadenceNames[static_cast<std::size_t>(*one.report)]);
    }
    if (!one.purpose.empty()) text += ". For: " + one.purpose;
  }
  // No line was written for a name that was asked for, so there is no such subagent. Without a
  // name an empty text just means there are none.
  if (text.empty() && !agent.empty()) return unknown(agent);
  return ok(text.empty() ? "No subagents yet." : std::move(text));
}

std::string SubagentActions::openList() const {
  constexpr std::size_t mostNamed = 8;
  const auto all = lead_.registry.list();
  if (!all || all->empty()) return "You have no open subagents.";
  std::string text = "Open subagents: ";
  // With 10 open subagents 8 are named, followed by "and 2 more" and a pointer to status.
  for (std::size_t at = 0; at < std::min(all->size(), mostNamed); ++at)
    text.append(at ? ", " : "").append((*all)[at].name);
  if (all->size() > mostNamed)
    text += fmt::format(", and {} more; status lists every one", all->size() - mostNamed);
  return text + ".";
}

// Adds the names that do exist, so that a misspelt one can be put right without another call.
ToolOutput SubagentActions::unknown(std::string_view agent) const {
  return refusal("child_unavailable", fmt::format("No open subagent is named \"{}\". {}", agent, openList()));
}

ToolOutput SubagentActions::stop(const std::string& agent) {
  const auto stopped = lead_.registry.stop(agent);
  if (!stopped)
    return stopped.error() == Error::ChildNotFound ? unknown(agent) : sendRefusal(stopped.error(), agent);
  // Puts the sentence together from two facts. A working subagent with 2 messages gives "Stopped
  // a: its turn ended, and the 2 messages waiting for it were dropped."; an idle one with 1 gives
  // "a was not working; the message waiting for it was dropped."
  std::string text =
      stopped->worked ? fmt::format("Stopped {}: its turn ended", agent) : agent + " was not working";
  if (stopped->dropped != 0) text += (stopped->worked ? ", and " : "; ") + droppedText(stopped->dropped);
  return ok(text + ".");
}

// Closes one subagent or several, with a line for each. A name that fails doesn't hold up the
// rest, so an answer can tell of closed and open ones together.
ToolOutput SubagentActions::close(const SubagentRequest& request) {
  const bool several = request.agent.empty();
  const std::vector<std::string> names = several ? request.agents : std::vector{request.agent};
  std::string text;
  std::string_view code;
  bool anyClosed = false;
  for (const std::string& name : names) {
    if (!text.empty()) text += '\n';
    const auto closed = lead_.registry.close(name);
    if (closed) {
      anyClosed = true;
      text += fmt::format("Closed {}{}.", name, closed->worked ? ", ending its turn" : "");
      if (closed->dropped != 0) {
        std::string dropped = droppedText(closed->dropped);
        // droppedText starts in lower case with "the" in both of its forms, and here it begins a
        // sentence.
        dropped[0] = 'T';
        text += " " + dropped + ".";
      }
    } else if (closed.error() == Error::CloseNotSaved) {
      text += fmt::format("The close of {} couldn't be saved, so it is still open.", name);
      // Set whatever stood there before, while the other two codes below give way to an earlier
      // one. So a close that wasn't saved decides the code of the whole answer, wherever it comes
      // in the list.
      code = "close_not_saved";
    } else if (closed.error() == Error::ChildNotFound) {
      text += fmt::format("No open subagent is named \"{}\".", name);
      if (code.empty()) code = "child_unavailable";
    } else {
      text += fmt::format("The close of {} failed, so it is still open.", name);
      if (code.empty()) code = "host_failure";
    }
  }
  // Said only if something was closed, and also when other names failed.
  if (anyClosed) {
    text += several ? "\nA later message to a closed name starts a new one."
                    : fmt::format(" A later message to {} starts a new one.", request.agent);
  }
  // One failure makes the whole answer a refusal, though its text still names those that were
  // closed.
  return code.empty() ? ok(std::move(text)) : refusal(code, std::move(text));
}

// run sends only approve and deny here, so whatever isn't deny is an approval. The note is used
// for a denial alone.
ToolOutput SubagentActions::answerRequest(const SubagentRequest& request) {
  PendingApprovals& requests = lead_.registry.requests();
  if (request.action == SubagentAction::deny)
    return ok(permissions::refuseChild(requests, request.agent, request.note.value_or("")));
  // The registry settles the entry through this callback, which approveChild is given along with
  // the pending requests.
  return ok(permissions::approveChild(requests, request.agent, [this](const PendingApprovals::Entry& entry) {
    return lead_.registry.decideFor(entry);
  }));
}

}  // namespace tarv
