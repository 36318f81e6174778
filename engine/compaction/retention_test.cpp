/*
 * Checks where planRetention and widenPlan put the cut, with costs that can be worked out by hand.
 * The helpers build turns and steps of a known size, and a table pairs each history and budget
 * with the expected cut and sum. The running turn has a test of its own.
 */
#include "engine/compaction/retention.h"

#include <gmock/gmock.h>

namespace tarv::compaction {
namespace {

using sessions::HistoryPosition;

// The expected sums count each "word " as one token, so turn(500) costs 508.
std::string words(std::size_t tokens) {
  std::string text;
  for (std::size_t i = 0; i < tokens; ++i) text += "word ";
  return text;
}

// Costs the given tokens and the 8 of every turn.
ConversationFrame turn(std::size_t tokens) {
  return AnsweredTurn{.user = {.text = words(tokens)}};
}
// Each step costs the given tokens and 8 more; the turn itself 8.
ConversationFrame worked(std::vector<std::size_t> steps) {
  AnsweredTurn turn;
  for (std::size_t tokens : steps) turn.turn.steps.push_back({.assistant = words(tokens)});
  return turn;
}

// `used` is what the kept pieces cost, not what the whole history costs.
struct Case {
  std::string_view name;
  std::vector<ConversationFrame> history;
  std::uint64_t budget;
  HistoryPosition cut;
  std::uint64_t used;
  std::optional<std::uint64_t> threshold = {};
};

TEST(Retention, KeepsTheLatestPiecesThatFit) {
  const ConversationFrame summary = CompactedSummary{.summary = "S"};
  // For "what fits" each long turn costs 38: two make 76, a third would make 114 and pass 80. The
  // summary has no index, so the cut is 2. In "steps of the latest turn" the newest step costs 38
  // and the turn's 8, the next one 38, together 84; the step of 98 no longer fits. A cost equal to
  // the threshold, 208, is already refused.
  const Case cases[] = {
      {"nothing", {}, 100, {}, 0},
      {"the only turn stays", {turn(500)}, 100, {}, 508},
      {"budget 0 keeps nothing", {summary, turn(1), turn(1)}, 0, {2}, 0},
      {"what fits", {summary, turn(1), turn(30), turn(30), turn(30)}, 80, {2}, 76},
      {"never the oldest", {turn(1), turn(1)}, 100, {1}, 9},
      {"four at most", std::vector(9, turn(1)), 1000, {5}, 36},
      {"the latest may pass the budget", {turn(1), turn(200)}, 100, {1}, 208},
      {"but not the threshold", {turn(1), turn(200)}, 100, {}, 0, 208},
      {"steps of the latest turn", {turn(1), worked({90, 30, 30})}, 100, {1, 1}, 84},
      {"a step that is too long", {turn(1), worked({1, 200})}, 100, {}, 0},
      {"steps of the turn before", {turn(1), worked({90, 30}), turn(30)}, 100, {1, 1}, 84},
  };
  for (const Case& test : cases) {
    RetentionPlan plan = planRetention({.history = test.history, .threshold = test.threshold}, test.budget);
    EXPECT_EQ(plan.cut, test.cut) << test.name << ": " << plan.cut.turn << " " << plan.cut.steps;
    EXPECT_EQ(plan.used, test.used) << test.name;
  }
}

TEST(Retention, NeverRemovesTheRunningTurn) {
  std::vector<ConversationFrame> history = {turn(1), turn(1)};
  ConversationFrame running = worked({5, 5});
  // The steering entry gives the third number of the expected cut, the count of entries behind
  // which it lies.
  recordOf(running)->steering = {{.text = "go"}};
  RetentionInput input{.history = history, .running = &running};
  EXPECT_EQ(planRetention(input, 0).cut, (HistoryPosition{2, 2, 1}));
  // A provider that can't keep half a turn loses all its steps, an older turn goes as a whole.
  EXPECT_EQ(widenPlan(input, {{2, 1, 1}}).cut, (HistoryPosition{2, 2, 1}));
  EXPECT_EQ(widenPlan(input, {{1, 1, 0}}).cut, (HistoryPosition{2}));
  // A cut between two turns comes back unchanged.
  EXPECT_EQ(widenPlan(input, {{1}}).cut, (HistoryPosition{1}));
}

}  // namespace
}  // namespace tarv::compaction
