/*
 * Decides how to go on after an answer that reached the output limit, and words it for the user
 * and the model. plan sorts the calls into complete and cut ones, picks an action from them, the
 * steps left and the cuts in a row, and fills in a Wording. CutRecovery carries its state from
 * answer to answer: the third cut in a row stops, and a raised limit or low effort reaches later
 * requests through tune. replyWasWhole has to be called after an uncut answer, or the row goes on.
 */
#include "engine/agent/model/cut_reply.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/agent/model/effort.h"
#include "engine/base/text/text.h"
#include "engine/providers/request_size.h"
#include "engine/tools/call_titles.h"

namespace tarv {
namespace {

constexpr std::uint32_t lowestRaise = 32768;  // twice what a request asks for where nothing is known
constexpr std::uint32_t highestRaise = 65536;
constexpr std::string_view smallerSteps =
    "Continue the task in smaller steps: at most one or two edits per reply, and split a large file or "
    "change across several calls.";
constexpr std::string_view goOn = "Continue with a follow-up prompt if needed.";

struct CutCalls {
  std::vector<ToolCall> complete;
  std::size_t cut = 0;
  std::string firstCut;  // its tool; may be empty
};

// The call that streamed in last was still growing when the limit was reached, however whole it looks.
CutCalls splitCutCalls(const ModelReply& reply, const std::vector<BegunCall>& begun) {
  CutCalls split;
  // Marks which of the begun calls the reply holds; the others are counted as cut at the end.
  std::vector<bool> arrived(begun.size());
  for (const ToolCall& call : reply.calls) {
    // A call may have been noted under its provisional id while it streamed, so both ids are
    // tried.
    const auto entry = std::ranges::find_if(
        begun, [&](const BegunCall& one) { return one.id == call.id || one.id == call.provisionalId; });
    const bool logged = entry != begun.end();
    if (logged) arrived[static_cast<std::size_t>(entry - begun.begin())] = true;
    // Of the begun calls A, B and C, only A and B can be complete: C came last and counts as cut
    // even if its arguments parse. A call that isn't among the begun ones counts as cut too.
    if (logged && entry + 1 != begun.end() && call.usable() && json::parseObject(call.arguments)) {
      split.complete.push_back(call);
    } else if (split.cut++ == 0) {
      split.firstCut = call.name;
    }
  }
  // Calls that began but are missing from the reply. They give the name only if no call of the
  // reply was cut.
  for (std::size_t at = 0; at < begun.size(); ++at) {
    if (arrived[at]) continue;
    if (split.cut++ == 0) split.firstCut = begun[at].name;
  }
  return split;
}

// A call of which nothing arrived shows only in the count of tokens.
bool droppedACall(const ModelReply& reply) {
  const TokenUsage& usage = reply.usage;
  // Without both counts nothing can be told, and the comparison keeps the unsigned subtraction
  // below from wrapping.
  if (!usage.output || !usage.reasoning || *usage.output <= *usage.reasoning) return false;
  // Allows the text one token for each byte and 1024 more. With 5000 tokens of output, 1000 of
  // them reasoning, and 800 bytes of text, 4000 is above 1824, so a call must have been lost.
  return *usage.output - *usage.reasoning >= reply.text.size() + 1024;
}

std::string limitPhrase(std::optional<std::uint32_t> limit) {
  return limit ? fmt::format("the output limit of {} tokens", *limit) : "its output limit";
}

std::string orNull(std::optional<std::uint32_t> number) {
  return number ? std::to_string(*number) : "null";
}

// One set of texts for one cut answer.
struct Wording {
  // `again`, `nextLimit` and `effort` bring their own leading space or comma, so the sentences
  // still read well when they are empty.
  std::string limit;
  std::string_view again;  // " again"
  std::string nextLimit;   // " The next requests allow 65536 output tokens."
  std::string_view effort;

  std::string callsPrompt(const CutCalls& calls) const {
    const std::string tool = tools::callTarget(calls.firstCut);
    if (calls.complete.empty())
      return fmt::format(
          "Your last reply reached {}{} before its tool call{} was complete, so tarv did not run it. {}",
          limit, again, tool, smallerSteps);
    const std::string rest =
        calls.cut > 0 ? fmt::format("The call{} after them was cut off, and tarv did not run it.", tool)
                      : "Anything the reply had after them is lost.";
    // Speaks of results that are above, so the complete calls have to be run and their results
    // added before the model gets this prompt.
    return fmt::format(
        "Your last reply reached {}{} and was cut off. tarv ran its {} complete tool {}, and the results are "
        "above. {} {}",
        limit, again, calls.complete.size(), calls.complete.size() == 1 ? "call" : "calls", rest,
        smallerSteps);
  }
  std::string callsNotice(const CutCalls& calls) const {
    if (calls.complete.empty())
      return fmt::format(
          "The reply reached {} before its tool call was complete. Asking the model to do it in smaller "
          "steps{}.{}",
          limit, effort, nextLimit);
    return fmt::format(
        "The reply reached {} and was cut off. tarv ran its {} complete tool {} and asked the model to "
        "continue in smaller steps.{}",
        limit, calls.complete.size(), calls.complete.size() == 1 ? "call" : "calls", nextLimit);
  }
  std::string textPrompt(bool hasText) const {
    return hasText ? fmt::format(
                         "Your last reply reached {}{} and was cut off. Its text is above. Continue exactly "
                         "where it stopped, without repeating it. If you planned to use tools, call them "
                         "now, one small step at a time.",
                         limit, again)
                   : fmt::format(
                         "Your last reply reached {}{} before any text or tool call, likely while thinking. "
                         "Think less and take one small step now: one or two tool calls, or a short answer.",
                         limit, again);
  }
  std::string textNotice(bool hasText) const {
    return hasText ? fmt::format(
                         "The reply reached {} and was cut off. Asking the model to continue from where it "
                         "stopped.{}",
                         limit, nextLimit)
                   : fmt::format(
                         "The reply reached {} before any text or tool call. Asking the model to take a "
                         "smaller step{}.{}",
                         limit, effort, nextLimit);
  }
  std::string stopNotice(unsigned inARow, bool hadCalls) const {
    // The count already includes this answer: 1 adds nothing, 3 gives " 3 times in a row".
    const std::string times = inARow >= 2 ? fmt::format(" {} times in a row", inARow) : "";
    return fmt::format("The reply reached {}{} before {} {}", limit, times,
                       hadCalls ? "its tool calls were complete, so tarv did not run them."
                                : "it was complete, so tarv stopped the turn.",
                       goOn);
  }
};

}  // namespace

CutPlan CutRecovery::plan(const TurnState& turn, const ModelReply& reply,
                          const std::vector<BegunCall>& begunCalls) {
  CutCalls calls = splitCutCalls(reply, begunCalls);
  const bool noCalls = calls.complete.empty() && calls.cut == 0;
  // The call has no name then, but from here on the answer is treated as one with a cut call.
  if (noCalls && droppedACall(reply)) calls.cut = 1;
  const bool hasText = !text::trim(reply.text).empty();
  const bool hasCalls = !calls.complete.empty() || calls.cut > 0;
  const bool byProvider = std::ranges::any_of(reply.calls, &ToolCall::providerExecuted);

  CutPlan plan;
  // The order matters. A call that the provider ran itself, or a third cut in a row, stops even if
  // complete calls are there. Otherwise complete calls are run even when no step is left, while
  // asking the model again needs one.
  if (byProvider || inARow_ >= 2)
    plan.action = CutAction::stop;
  else if (!calls.complete.empty())
    plan.action = CutAction::runCompleteCalls;
  else if (!turn.stepLeft())
    plan.action = CutAction::stop;
  else if (hasCalls)
    plan.action = CutAction::askSmallerSteps;
  else
    plan.action = hasText ? CutAction::continueText : CutAction::actNow;

  // The texts name the limit that was reached, not the raised one.
  const auto limit =
      raisedLimit_ ? raisedLimit_ : requestSize::outputTokenCap(turn.capabilities, std::nullopt);
  // Reads inARow_ before this cut is added to it, so the first cut doesn't say "again".
  Wording wording{.limit = limitPhrase(limit), .again = inARow_ > 0 ? " again" : ""};
  ++inARow_;
  const bool smaller = plan.action == CutAction::askSmallerSteps || plan.action == CutAction::actNow;
  // Low effort isn't kept for two cuts in a row: if this answer was already asked for at low
  // effort, it is switched off again. It is also left off where the model has no "low" or already
  // works at or below it.
  lowEffort_ = smaller && !lowEffort_ &&
               model::lowerEffort(turn.capabilities.efforts, turn.options.effort).has_value();
  if (lowEffort_) wording.effort = ", at low effort";
  // Raised at most once, so the sentence about the next requests appears only in the notice of
  // that cut.
  if (plan.action != CutAction::stop && !raisedLimit_) {
    raiseLimit(turn);
    if (raisedLimit_)
      wording.nextLimit = fmt::format(" The next requests allow {} output tokens.", *raisedLimit_);
  }

  // The prompt stays empty when the turn stops, since the model isn't asked again.
  if (plan.action == CutAction::stop) {
    plan.notice = wording.stopNotice(inARow_, hasCalls);
  } else if (hasCalls) {
    plan.notice = wording.callsNotice(calls);
    plan.prompt = wording.callsPrompt(calls);
  } else {
    plan.notice = wording.textNotice(hasText);
    plan.prompt = wording.textPrompt(hasText);
  }
  // Indexed by the value of CutAction, so the names must stay in the order of the enum.
  constexpr std::string_view names[] = {"run_complete_calls", "ask_smaller_steps", "continue_text", "act_now",
                                        "stop"};
  log::event(turn.trace(), "agent", "output_limit_cut",
             "action={} complete_calls={} cut_calls={} text={} in_a_row={} max_output_tokens={} raised_to={} "
             "effort={}",
             names[static_cast<std::size_t>(plan.action)], calls.complete.size(), calls.cut, hasText, inARow_,
             orNull(limit), orNull(wording.nextLimit.empty() ? std::nullopt : raisedLimit_),
             lowEffort_ ? "low" : turn.options.effort.text());
  // Moved only now, because the texts and the log read the calls. The list may be filled on a stop
  // too, so whoever runs the calls has to go by `action`.
  plan.completeCalls = std::move(calls.complete);
  return plan;
}

// Once in a turn, and only where nothing says how much the model can give.
void CutRecovery::raiseLimit(const TurnState& turn) {
  // A quarter of the window, kept within the two bounds: 200000 gives 50000, 128000 gives 32768
  // instead of 32000, and 1000000 gives 65536. Where the maximum is known, raisedLimit_ stays
  // empty and so no new limit is announced.
  const ModelCapabilities& model = turn.capabilities;
  if (model.maxOutputTokens) return;
  // Of a small window the request takes what its own text leaves.
  raisedLimit_ =
      model.contextWindow ? std::clamp(*model.contextWindow / 4, lowestRaise, highestRaise) : highestRaise;
}

void CutRecovery::replyWasWhole() {
  // raisedLimit_ isn't reset: once raised, it holds for the rest of the turn.
  inARow_ = 0;
  lowEffort_ = false;
}

void CutRecovery::tune(RequestTuning& tuning) const {
  tuning.outputLimit = raisedLimit_;
  tuning.lowEffort = lowEffort_;
}

}  // namespace tarv
