/*
 * Checks the way from a finished hook run to the Outcome, and how several answers merge. The first
 * test sends exit codes and output through readReply and mergeResults and compares the result as
 * one line of text. The second builds the answers itself, to look at precedence, cutting and
 * changed files.
 */
#include "engine/hooks/outcome.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tarv::hooks {
namespace {

using enum HookEvent;

// Puts the decision first, then each text that is set, then the notices in brackets. Every part
// after the decision starts with a blank, so an expected text without a decision does too.
// `retry`, `cancelled` and the counts don't show up here.
std::string shown(const Outcome& outcome) {
  constexpr std::string_view decisions[] = {"", "allow", "ask", "deny"};
  std::string text(decisions[static_cast<std::size_t>(outcome.decision)]);
  const std::pair<const char*, const std::optional<std::string>&> parts[] = {
      {"reason", outcome.reason}, {"input", outcome.input}, {"context", outcome.context},
      {"go on", outcome.goOn},    {"stop", outcome.stop},   {"output", outcome.output}};
  for (const auto& [name, value] : parts) {
    if (value) text += fmt::format(" {}={}", name, *value);
  }
  for (const Notice& notice : outcome.notices) text += fmt::format(" [{}]", noticeLine(notice));
  return text;
}

std::string after(HookEvent event, const Finished& run, bool block = false) {
  Reply reply = readReply(event, run, block);
  // Changed only fills the place until the visit below puts in what the reply holds, an Answer or
  // a Failure.
  HookResult result{"h", block, Changed()};
  std::visit([&](auto& said) { result.said = std::move(said); }, reply);
  return shown(mergeResults(event, {result}));
}

TEST(HookOutcome, FollowsExitCodesAndOutput) {
  // Exit code 2 means something else for each event: a denial before a tool, context after it, a
  // stop after a batch, a request to go on at Stop, a mere message for a notification. The shell's
  // own complaint that it can't open a script also comes with code 2, but must count as a failure.
  // With code 1, a JSON decision to block is still followed.
  const struct {
    HookEvent event;
    Finished run;
    const char* expected;
  } cases[] = {
      {preToolUse, {0, "  {}\n", ""}, ""},
      {preToolUse, {0, "text", ""}, ""},
      {userPromptSubmit, {0, "text\n", ""}, " context=text"},
      {preToolUse, {2, "", "no\n"}, "deny reason=no"},
      {preToolUse, {2, "", ""}, "deny reason=blocked by a hook"},
      {postToolUse, {2, "", "look"}, " context=look"},
      {postToolBatch, {2, "", ""}, " stop=A hook stopped the turn."},
      {stop, {2, "", ""}, " go on=A Stop hook asked tarv to keep going."},
      {stop, {2, "", "sh: 0: Can't open x"}, " [Hook h failed: exited with code 2: sh: 0: Can't open x]"},
      {notification, {2, "", "hm"}, " [Hook h: hm]"},
      {preToolUse, {1, "", "oh\n"}, " [Hook h failed: exited with code 1: oh]"},
      {userPromptSubmit, {1, R"({"decision":"block","reason":"r"})", ""}, "deny reason=r"},
      {preToolUse, {0, R"({"continue":false})", ""}, " stop=A hook stopped the turn."},
      {stop, {0, R"({"continue":false})", ""}, ""},
      {stop, {0, R"({"decision":"block"})", ""}, " go on=A Stop hook asked tarv to keep going."},
      {preToolUse,
       {0, R"({"decision":"approve","hookSpecificOutput":{"permissionDecision":"defer"}})", ""},
       ""},
      {preToolUse,
       {0, R"({"hookSpecificOutput":{"hookEventName":"Stop"}})", ""},
       " [Hook h failed: returned output tarv could not read: hookEventName is \"Stop\", not "
       "\"PreToolUse\"]"},
      {preToolUse,
       {0, R"({"hookSpecificOutput":{"updatedInput":{"a":[1]},"permissionDecision":"allow"}})", ""},
       R"(allow input={"a":[1]})"},
      {postToolUse, {0, R"({"hookSpecificOutput":{"updatedToolOutput":{"a":1}}})", ""}, R"( output={"a":1})"},
      {permissionRequest,
       {0, R"({"hookSpecificOutput":{"decision":{"behavior":"deny","message":"m"}}})", ""},
       "deny reason=m"},
      {preToolUse,
       {0, "{x}", ""},
       " [Hook h failed: returned output tarv could not read: stdout is not valid JSON]"},
      {sessionEnd,
       {0, R"({"decision":"block"})", ""},
       " [Hook h returned deny, which SessionEnd does not accept]"},
  };
  // The event and the output are printed with a mismatch, to tell which row it was.
  for (const auto& [event, run, expected] : cases)
    EXPECT_EQ(after(event, run), expected) << eventName(event) << " " << run.output;
  // When set to block on failure, exit code 1 denies although the output approves; the failure
  // appears both as the reason and as a notice.
  EXPECT_EQ(after(preToolUse, {1, R"({"decision":"approve"})", "x"}, true),
            "deny reason=h failed and is set to block on failure: exited with code 1: x "
            "[Hook h failed: exited with code 1: x]");
}

TEST(HookOutcome, TheStrictestDecisionWins) {
  const auto answer = [](const char* id, Answer answer) { return HookResult{id, false, std::move(answer)}; };
  const Outcome asks = mergeResults(
      preToolUse,
      {answer("a", {.decision = Decision::allow, .input = "{}", .context = "1"}),
       answer("b", {.decision = Decision::ask, .reason = "why", .context = std::string(10'001, 'x')})});
  // The later hook decides, as ask is stricter than allow.
  EXPECT_EQ(asks.decidedBy, "b");
  // Input from a hook that did not decide is kept, as only a denial drops it.
  EXPECT_EQ(asks.input, "{}");
  // "1", the blank line of two bytes, and 10,000 of the 10,001 characters make 10,003.
  EXPECT_EQ(asks.context->size(), 1 + 2 + 10'000u);
  EXPECT_EQ(asks.notices.at(0).text, "b: the added context was cut to 10000 characters");

  const Outcome denies = mergeResults(
      preToolUse, {answer("a", {.decision = Decision::allow, .input = "{}"}), {"c", false, Changed()}});
  // The changed hook never ran, yet its denial beats the allow and takes the updated input with
  // it.
  EXPECT_TRUE(denies.decision == Decision::deny && denies.decidedByChange() && !denies.input);
  // Session start can't be blocked, so the same change leads to no decision there.
  EXPECT_EQ(mergeResults(sessionStart, {{"c", false, Changed()}}).decision, Decision::none);
}

}  // namespace
}  // namespace tarv::hooks
