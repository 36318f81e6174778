/*
 * Turns what a finished hook process left behind into an Answer or a Failure. readReply looks at
 * the exit code first: 2 goes to objection, which reads standard error, while output in braces is
 * parsed and goes through AnswerReader. Other output of a successful run is context for a few
 * events and is dropped for the rest. The event decides which field of the Answer a hook's words
 * end up in. The functions at the end put a Failure into words for people and for traces.
 */
#include "engine/hooks/answer.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::hooks {
namespace {

using json::Value;
using enum HookEvent;

constexpr std::string_view keepGoing = "A Stop hook asked tarv to keep going.";
constexpr std::string_view stopped = "A hook stopped the turn.";

bool isOneOf(HookEvent event, std::initializer_list<HookEvent> events) {
  return std::ranges::find(events, event) != events.end();
}
// For these events a hook can only ask for more work, so "continue": false is passed over and a
// block becomes `goOn`.
bool endsWork(HookEvent event) {
  return isOneOf(event, {stop, subagentStop});
}

// A JSON answer. The first thing that it must not hold refuses all of it.
class AnswerReader {
 public:
  explicit AnswerReader(HookEvent event) : event_(event) {}

  // Moves the answer out, so a reader serves for one value. An empty problem means success;
  // otherwise what was filled in so far is dropped with the reader.
  Reply read(const Value& value) {
    const std::string problem = value.object() ? readObject(value) : "stdout must be one JSON object";
    if (problem.empty()) return std::move(answer_);
    return Failure{.kind = Failure::Kind::unreadable, .detail = problem};
  }

 private:
  using Text = std::optional<std::string>;

  // Fills `text` when the member is there; false when it is no text.
  bool readText(const Value& object, std::string_view name, Text& text) {
    const Value* value = object.find(name);
    // A missing member leaves `text` as it was, so a default or an earlier value stays.
    if (!value) return true;
    if (value->string())
      text = *value->string();
    else
      problem_ = fmt::format("{} must be a string", name);
    return value->string();
  }

  // Returns what is wrong, or an empty string. The general members are read before
  // hookSpecificOutput, so what the event's own members say can replace them.
  std::string readObject(const Value& top) {
    if (!readText(top, "systemMessage", answer_.message)) return problem_;
    if (const Value* goesOn = top.find("continue")) {
      if (!goesOn->boolean()) return "continue must be a boolean";
      // The line before asks whether there is a boolean at all, this one for its value.
      if (goesOn->boolean() == false && !endsWork(event_)) {
        // The default is set first; a stopReason, if there is one, replaces it.
        answer_.stop = stopped;
        if (!readText(top, "stopReason", answer_.stop)) return problem_;
      }
    }
    Text decision, reason;
    if (!readText(top, "decision", decision)) return problem_;
    if (decision) {
      // The reason is looked at only beside a decision. Without one, even a reason of the wrong
      // type does not refuse the answer.
      if (!readText(top, "reason", reason)) return problem_;
      takeDecision(*decision, std::move(reason));
    }
    const Value* specific = top.find("hookSpecificOutput");
    if (!specific) return {};
    if (!specific->object()) return "hookSpecificOutput must be an object";
    Text name;
    if (!readText(*specific, "hookEventName", name)) return problem_;
    // The name may be left out, but a name of another event refuses the answer: its members would
    // be read by the wrong rules.
    if (name && *name != eventName(event_))
      return fmt::format("hookEventName is \"{}\", not \"{}\"", *name, eventName(event_));
    return readSpecific(*specific);
  }

  // Reads the general "decision". What "block" means depends on the event: after a tool call it
  // can only give the model context, after a batch it ends the turn, at a stop it keeps the agent
  // going, and elsewhere it denies. A permission request takes its decision from readBehavior
  // instead.
  void takeDecision(std::string_view word, Text reason) {
    if (event_ == permissionRequest) return;
    if (word == "approve") {
      answer_.decision = Decision::allow;
      answer_.reason = std::move(reason);
    } else if (word != "block") {
      // Any other word is passed over and is no failure.
      return;
    } else if (isOneOf(event_, {postToolUse, postToolUseFailure})) {
      answer_.context = std::move(reason);
    } else if (event_ == postToolBatch) {
      answer_.stop = reason.value_or(std::string(stopped));
    } else if (endsWork(event_)) {
      answer_.goOn = reason.value_or(std::string(keepGoing));
    } else {
      answer_.decision = Decision::deny;
      answer_.reason = std::move(reason);
    }
  }

  std::string readSpecific(const Value& specific) {
    const bool readsContext =
        endsWork(event_) ||
        isOneOf(event_, {userPromptSubmit, preToolUse, postToolUse, sessionStart, postToolUseFailure,
                         postToolBatch, subagentStart, notification, postModelSwitch});
    Text unused;
    // At a stop, context is a reason to go on, unless a block has given one already. After a block
    // with the reason "run the tests", an additionalContext is still checked to be a string, but
    // lands in `unused`. This relies on takeDecision having run before.
    Text& context = !endsWork(event_) ? answer_.context : answer_.goOn ? unused : answer_.goOn;
    if (readsContext && !readText(specific, "additionalContext", context)) return problem_;
    switch (event_) {
      case userPromptSubmit:
        return readText(specific, "updatedPrompt", answer_.input) ? "" : problem_;
      case preToolUse:
        if (auto problem = readPermission(specific); !problem.empty()) return problem;
        return readInput(specific);
      case preModelSwitch:
        return readPermission(specific);
      case permissionRequest:
        return readBehavior(specific);
      case permissionDenied:
        if (const Value* retry = specific.find("retry")) {
          if (!retry->boolean()) return "retry must be a boolean";
          answer_.retry = *retry->boolean();
        }
        return {};
      case postToolUse:
        return readOutput(specific);
      default:
        return {};
    }
  }

  std::string readPermission(const Value& specific) {
    Text word;
    if (!readText(specific, "permissionDecision", word)) return problem_;
    if (word) {
      // The position is cast to Decision, so the two orders must agree: "ask" is at 2, which is
      // Decision::ask, and "defer" is at 0, which is none. The word replaces what a general
      // decision had set.
      constexpr std::string_view words[] = {"defer", "allow", "ask", "deny"};  // in the order of Decision
      const auto found = std::ranges::find(words, *word);
      if (found == std::end(words)) return "permissionDecision must be allow, deny, ask, or defer";
      answer_.decision = static_cast<Decision>(found - std::begin(words));
    }
    return readText(specific, "permissionDecisionReason", answer_.reason) ? "" : problem_;
  }

  std::string readInput(const Value& specific) {
    const Value* input = specific.find("updatedInput");
    if (!input) return {};
    if (!input->object()) return "updatedInput must be an object";
    // Kept as JSON text, while the updatedPrompt of userPromptSubmit is plain text in the same
    // field.
    answer_.input = json::toText(*input);
    return {};
  }

  std::string readBehavior(const Value& specific) {
    const Value* decision = specific.find("decision");
    if (!decision) return {};
    if (!decision->object()) return "decision must be an object";
    const std::string_view behavior = json::textMember(*decision, "behavior");
    if (!text::isOneOf(behavior, {"allow", "deny"})) return "decision.behavior must be allow or deny";
    answer_.decision = behavior == "allow" ? Decision::allow : Decision::deny;
    // Has its own wording, since readText would name only "message" without the object that it is
    // in.
    return readText(*decision, "message", answer_.reason) ? "" : "decision.message must be a string";
  }

  std::string readOutput(const Value& specific) {
    const Value* output = specific.find("updatedToolOutput");
    if (!output) output = specific.find("updatedMCPToolOutput");
    // A string is taken without its quotes; any other value is written out as JSON.
    if (output) answer_.output = output->string() ? *output->string() : json::toText(*output);
    return {};
  }

  const HookEvent event_;
  Answer answer_;
  // Set by readText, and worth reading only right after it has returned false.
  std::string problem_;
};

// Exit code 2 objects; standard error says to what.
Reply objection(HookEvent event, std::string_view out, std::string_view error) {
  // `out` matters only when the agent is about to stop. There a missing script would otherwise
  // keep the agent working, though no hook had asked for it, so that case is an exit code failure.
  // Events that can be blocked are denied, whatever the error text is.
  const std::string text(error);
  const auto said = [&text](std::string_view otherwise) {
    return text.empty() ? std::string(otherwise) : text;
  };
  Answer answer;
  if (traits(event).canBlock()) {
    answer.decision = Decision::deny;
    answer.reason = said("blocked by a hook");
  } else if (isOneOf(event, {postToolUse, postToolUseFailure})) {
    if (!text.empty()) answer.context = text;
  } else if (event == postToolBatch) {
    answer.stop = said(stopped);
  } else if (endsWork(event)) {
    // A shell that does not find the script also ends with 2.
    if (out.empty() && (text.contains("No such file") || text.contains("Can't open")))
      return Failure{.kind = Failure::Kind::exitCode, .detail = text, .number = 2};
    answer.goOn = said(keepGoing);
  } else if (!text.empty()) {
    // The remaining events have nothing to block, so the text goes to the user.
    answer.message = text;
  }
  return answer;
}

}  // namespace

Reply readReply(HookEvent event, const Finished& run, bool blockOnFailure) {
  const std::string_view out = text::trim(run.output);
  const std::string_view error = text::trim(run.errorOutput);
  // Comes before any look at JSON, so with code 2 a JSON answer on standard output is not read.
  if (run.exitCode == 2) return objection(event, out, error);
  const bool looksLikeJson = out.size() >= 2 && out.starts_with('{') && out.ends_with('}');
  const Failure failed{.kind = Failure::Kind::exitCode, .detail = std::string(error), .number = run.exitCode};
  // A hook may end with 1 and still answer in JSON, and that answer counts. With `blockOnFailure`
  // the same run is a failure.
  if (run.exitCode != 0 && (blockOnFailure || !looksLikeJson)) return failed;
  if (looksLikeJson) {
    if (const auto value = json::parse(out)) return AnswerReader(event).read(*value);
    // When the braces held no JSON after all, a bad exit code tells more than the parser does.
    if (run.exitCode != 0) return failed;
    return Failure{.kind = Failure::Kind::unreadable, .detail = "stdout is not valid JSON"};
  }
  Answer answer;
  if (!out.empty() && isOneOf(event, {sessionStart, userPromptSubmit, preCompact, postModelSwitch}))
    answer.context = out;
  return answer;
}

std::string_view firstCharacters(std::string_view text, std::size_t most) {
  // No character takes less than one byte, so a text with so few bytes needs no counting.
  if (text.size() <= most) return text;
  std::size_t at = 0;
  // Steps by whole characters, so none is cut in two: two characters of "äöü" end at byte 4 of 6.
  for (; most > 0 && at < text.size(); --most) at += utf8::decodeAt(text, at).length;
  return text.substr(0, at);
}

std::string failureText(const Failure& failure) {
  using enum Failure::Kind;
  const std::string_view detail = firstCharacters(failure.detail, 1000);
  // Leaves out the colon when the hook wrote nothing to standard error.
  const auto withDetail = [&](std::string text) {
    return detail.empty() ? text : fmt::format("{}: {}", text, detail);
  };
  switch (failure.kind) {
    case notStarted:
      return fmt::format("could not start: {}", detail);
    case timedOut:
      return "timed out";
    case cancelled:
      return "was cancelled";
    case exitCode:
      return withDetail(fmt::format("exited with code {}", failure.number));
    case signal:
      return withDetail(fmt::format("was stopped by signal {}", failure.number));
    case unreadable:
      return fmt::format("returned output tarv could not read: {}", detail);
    case tooMuchOutput:
      return "wrote more output than tarv reads";
  }
  return {};
}

std::string_view failureWord(Failure::Kind kind) {
  // In the order of Failure::Kind, which is the index: signal is 4 and gives "signaled". A new
  // kind needs its word at the same place.
  constexpr std::string_view words[] = {"spawn_failed", "timed_out",      "cancelled",       "exit_code",
                                        "signaled",     "invalid_output", "output_too_large"};
  return words[static_cast<std::size_t>(kind)];
}

}  // namespace tarv::hooks
