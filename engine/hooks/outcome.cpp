/*
 * Merges what the hooks of one event said into a single Outcome. Each result is first settled into
 * an Answer that holds only what the event accepts, with failures and changed files turned into
 * notices and, where they block, denials. The strictest decision is then found across all answers,
 * and only after that are the other parts gathered, since some depend on it. Notices pile up in
 * the same Outcome along the way.
 */
#include "engine/hooks/outcome.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"

namespace tarv::hooks {
namespace {

constexpr std::size_t mostCharacters = 10'000;
constexpr std::string_view review = "Run /trust or tarv hook trust to review it.";

// Good for one merge: the Outcome is moved out at its end.
class Merger {
 public:
  explicit Merger(HookEvent event) : event_(event), accepts_(traits(event).accepts) {}

  Outcome merge(std::vector<HookResult> results) {
    std::vector<Answer> answers;
    // Answers keep the order of the results, so that one index finds both an answer and its hook's
    // id.
    for (HookResult& result : results) answers.push_back(settle(result));
    for (std::size_t at = 0; at < answers.size(); ++at) {
      // Relies on Decision growing stricter from none through allow and ask to deny. Among equals
      // the first stays: after allow, ask, ask, the second hook has decided.
      if (answers[at].decision <= merged_.decision) continue;
      merged_.decision = answers[at].decision;
      merged_.decidedBy = results[at].hook;
      // Copied even when empty, or the reason of a weaker decision would stay behind.
      merged_.reason = answers[at].reason;
    }
    // Only the winning reason is cut, so nobody is told of a cut in one that isn't used.
    if (merged_.reason) cut(merged_.decidedBy, *merged_.reason, "reason");
    for (std::size_t at = 0; at < answers.size(); ++at) {
      const std::string& hook = results[at].hook;
      Answer& answer = answers[at];
      if (answer.context) {
        cut(hook, *answer.context, "added context");
        // The limit holds for each hook's context, not for the sum; a blank line parts them.
        merged_.context = merged_.context ? *merged_.context + "\n\n" + *answer.context : *answer.context;
      }
      // Needs the final decision, hence the second loop. The first updated input wins, and a
      // denial from any hook drops it.
      if (answer.input && !merged_.input && merged_.decision != Decision::deny) merged_.input = answer.input;
      // emplace hands back the stored text, which is then cut in place.
      if (answer.goOn && !merged_.goOn) cut(hook, merged_.goOn.emplace(*answer.goOn), "continue text");
      if (answer.stop && !merged_.stop) cut(hook, merged_.stop.emplace(*answer.stop), "stop reason");
      if (answer.output && !merged_.output) merged_.output = answer.output;
      merged_.retry |= answer.retry;
    }
    return std::move(merged_);
  }

 private:
  void tell(const std::string& hook, Notice::Kind kind, std::string text) {
    merged_.notices.push_back({hook, std::move(text), kind});
  }

  void cut(const std::string& hook, std::string& text, std::string_view what) {
    // The limit counts characters while resize takes bytes, so the byte length of the permitted
    // beginning is what matters.
    const std::size_t length = firstCharacters(text, mostCharacters).size();
    if (length == text.size()) return;
    text.resize(length);
    tell(hook, Notice::Kind::cut,
         fmt::format("{}: the {} was cut to {} characters", hook, what, mostCharacters));
  }

  Answer settle(HookResult& result) {
    const std::string& hook = result.hook;
    const bool blocks = traits(event_).canBlock();
    if (std::holds_alternative<Changed>(result.said)) {
      ++merged_.notRun;
      tell(hook, Notice::Kind::changed,
           fmt::format("{}: its hook file changed since you trusted this folder. {}", hook, review));
      // An event that can't block gets the notice alone.
      if (!blocks) return {};
      return {.decision = Decision::deny,
              .reason = fmt::format("hook {} changed since you trusted this folder. {}", hook, review)};
    }
    // Failures count as run too, even when the program could not be started.
    ++merged_.ran;
    if (auto* answer = std::get_if<Answer>(&result.said)) return accepted(hook, std::move(*answer));

    const Failure& failure = std::get<Failure>(result.said);
    const std::string status = failureText(failure);
    const bool cancelled = failure.kind == Failure::Kind::cancelled;
    merged_.cancelled |= cancelled;
    // A cancelled hook sets the flag without a notice, yet it still denies below if it is set to
    // block on failure.
    if (!cancelled) tell(hook, Notice::Kind::failed, fmt::format("{} failed: {}", hook, status));
    if (!result.blockOnFailure || !blocks) return {};
    return {.decision = Decision::deny,
            .reason = fmt::format("{} failed and is set to block on failure: {}", hook, status)};
  }

  void refuse(const std::string& hook, std::string_view what) {
    tell(hook, Notice::Kind::refused,
         fmt::format("{} returned {}, which {} does not accept", hook, what, eventName(event_)));
  }

  Answer accepted(const std::string& hook, Answer answer) {
    // Both arrays are indexed by the value of Decision and must follow its order.
    const bool decisions[] = {true, accepts_.allow, accepts_.ask, accepts_.deny};
    constexpr std::string_view words[] = {"", "allow", "ask", "deny"};
    const auto decision = static_cast<std::size_t>(answer.decision);
    if (!decisions[decision]) {
      refuse(hook, words[decision]);
      answer.decision = Decision::none;
      // A reason without its decision would mean nothing, so they go together.
      answer.reason.reset();
    }
    const auto check = [&](std::optional<std::string>& text, bool accepts, std::string_view what) {
      if (!text || accepts) return;
      refuse(hook, what);
      text.reset();
    };
    check(answer.input, accepts_.input, "updated input");
    check(answer.context, accepts_.context, "added context");
    check(answer.goOn, accepts_.goOn, "a continue request");
    check(answer.stop, accepts_.stop, "a stop request");
    check(answer.output, accepts_.output, "replacement output");
    if (answer.retry && !accepts_.retry) {
      refuse(hook, "a retry request");
      answer.retry = false;
    }
    if (answer.message) {
      // A shortened copy is told first, so that the notice of the cut comes after the message
      // itself.
      std::string text = *answer.message;
      text.resize(firstCharacters(text, mostCharacters).size());
      tell(hook, Notice::Kind::message, text);
      cut(hook, *answer.message, "message");
    }
    return answer;
  }

  const HookEvent event_;
  const Accepts accepts_;
  Outcome merged_;
};

}  // namespace

bool Outcome::decidedByChange() const {
  return std::ranges::any_of(notices, [this](const Notice& notice) {
    // The notice kept by settle is the only trace of a change, so the deciding hook is looked up
    // among them.
    return notice.kind == Notice::Kind::changed && notice.hook == decidedBy;
  });
}

Outcome mergeResults(HookEvent event, std::vector<HookResult> results) {
  return Merger(event).merge(std::move(results));
}

std::string noticeLine(const Notice& notice) {
  const std::string text = text::sanitized(notice.text);
  // The other kinds begin their text with the hook's id already; only a message needs it put in
  // front, as in "Hook h: hm".
  if (notice.kind != Notice::Kind::message) return "Hook " + text;
  return fmt::format("Hook {}: {}", notice.hook, text);
}

}  // namespace tarv::hooks
