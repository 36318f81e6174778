/*
 * Runs whole compactions against a store held in memory and a scripted model, then looks for
 * passages in the block that the model would be shown. A test fills `history` and `replies`,
 * compacts, and may compact again, since blockAfter puts the compacted conversation in place of
 * the old one. History, saved texts, replies and recorded requests last for one test, and a reply
 * is picked by how many requests `asked` holds.
 */
#include "engine/compaction/compaction.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/compaction/block.h"

namespace tarv::compaction {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// The map keeps names sorted, so names() has a fixed order that the tests can compare with
// ElementsAre. Saving under a name twice replaces the text.
struct Records final : RecordStore {
  std::map<std::string, std::string> saved;

  Result<> save(const std::string& name, std::string_view text) override {
    saved[name] = text;
    return {};
  }
  Result<std::string> read(const std::string& name) override {
    return saved.contains(name) ? Result<std::string>(saved[name]) : fail(Error::BlobNotFound);
  }
  std::vector<std::string> names() override {
    std::vector<std::string> names;
    for (const auto& [name, text] : saved) names.push_back(name);
    return names;
  }
};

// The id ties the result to its call. `failed` is the flag on the result alone; an exit code
// within the output is a separate sign.
ModelStep step(const std::string& id, std::string arguments, std::string output, bool failed = false) {
  return {.calls = {{.id = id, .name = "shell", .arguments = std::move(arguments)}},
          .results = {{.callId = id, .toolName = "shell", .output = std::move(output), .failed = failed}}};
}

ConversationFrame turn(std::string prompt, std::string answer, std::vector<ModelStep> steps = {}) {
  return AnsweredTurn{.user = {.text = std::move(prompt)},
                      .assistant = std::move(answer),
                      .turn = {.steps = std::move(steps)}};
}

class Compaction : public testing::Test {
 protected:
  // Everything but what runs is summed up.
  Result<Compacted> compact(const ConversationFrame* running = nullptr) {
    CompactionRequest request{.history = history, .running = running};
    // The request of 2000 fits well within 100000, so without `overflow` required() would be
    // false.
    request.budget = {.usable = 100000, .trigger = 500, .request = 2000, .overflow = true};
    // Qualified because the fixture's own compact() hides the free function here.
    return compaction::compact(request, ask, &records);
  }
  std::string blockAfter(const Result<Compacted>& done) {
    EXPECT_TRUE(done) << errorName(done ? Error::None : done.error());
    if (!done) return {};
    // The next compact() of the same test goes on from this conversation instead of the full one.
    history = compactedHistory(history, *done).value();
    // The block is rendered from the parsed summary text, so it shows only what survives being
    // written and read back.
    return renderBlock(parseState(done->summary.summary).value());
  }

  std::vector<ConversationFrame> history;
  Records records;
  std::vector<std::string> replies;  // of the model, in their order
  std::vector<NotesRequest> asked;
  AskForNotes ask = [this](const NotesRequest& request) -> Result<std::string> {
    // Recorded before the reply is chosen: the first request makes the size 1 and gets replies[0].
    // Once the replies run out, requests fail with ModelFailed.
    asked.push_back(request);
    if (asked.size() > replies.size()) return fail(Error::ModelFailed);
    return replies[asked.size() - 1];
  };
};

TEST_F(Compaction, KeepsWhatMattersAndSavesTheRest) {
  // The result isn't flagged as failed. Its exit_code of 2 must be enough for T1 to count as
  // failed.
  history = {turn("Never push to main. Fix the test.", "It passes now.",
                  {step("a", R"({"command":"make test"})", R"({"exit_code":2,"output":"parse.cpp:7"})")})};
  // T1 claims success for a failed call, F1 names a file found nowhere, F2 names no source, and D1
  // cites turn 9 where only one exists. R1 alone must come through unmarked, as its quote is what
  // the user wrote.
  replies = {
      "Turn 1\nIn between: found the cause in parse.cpp\nT1: the tests pass\n\nRules:\nR1 (M1): \"Never push "
      "to "
      "main.\"\nFacts:\nF1 (T1): the cause is in other.cpp\nF2: no idea\nDecisions:\nD1 (M9): all"};
  const std::string block = blockAfter(compact());
  // The user's rule is offered to the model as a candidate, word for word, before it replies.
  EXPECT_THAT(asked.at(0).text, HasSubstr("- M1: \"Never push to main.\""));
  EXPECT_THAT(block,
              HasSubstr("User 1:\nNever push to main. Fix the test.\n\nAssistant 1, in between:\nfound the "
                        "cause in parse.cpp\n\nTools:\n  T1 shell make test (exit 2, 38 bytes): the tests "
                        "pass [check: T1 failed]\n"));
  EXPECT_THAT(block, HasSubstr("Assistant 1, final reply:\nIt passes now.\n"));
  EXPECT_THAT(block, HasSubstr("R1 (M1): \"Never push to main.\"\n"));
  EXPECT_THAT(block, HasSubstr("other.cpp [check: not in the saved turns or tool calls: other.cpp]\n"));
  EXPECT_THAT(block, HasSubstr("F2: no idea [check: no source]\n"));
  EXPECT_THAT(block, HasSubstr("D1 (M9): all [check: M9 does not exist]\n"));
  EXPECT_THAT(records.names(), ElementsAre("compacted-M1.txt", "compacted-T1.txt"));
  EXPECT_THAT(records.saved["compacted-T1.txt"], HasSubstr("parse.cpp:7"));
}

TEST_F(Compaction, TakesAnswersToQuestionsForTheUsersWords) {
  ModelStep question = step("a", "{}", R"([{"question":"Which style?","answer":"Only tabs, please"}])");
  // step() builds a shell call, so call and result are both renamed to make this a question to the
  // user.
  question.calls[0].name = question.results[0].toolName = "ask_user_question";
  history = {turn("Format it.", "Done.", {question})};
  // The answer sits in a tool's output yet counts as said by the user in turn 1. The question in
  // the same output doesn't, so R2 gets marked.
  replies = {"Turn 1\nIn between: asked\nRules:\nR1 (M1): \"Only tabs\"\nR2 (M1): \"Which style?\""};
  const std::string block = blockAfter(compact());
  EXPECT_THAT(block, HasSubstr("R1 (M1): \"Only tabs\"\n"));
  EXPECT_THAT(block, HasSubstr("\"Which style?\" [check: not the user's exact words]"));
}

// The second compaction saves the first one whole and keeps the rules in force.
TEST_F(Compaction, GoesOnFromTheLastOne) {
  history = {turn("Always write tests, whatever I say later on.", "Yes.", {step("a", "{}", "done")})};
  replies = {"Turn 1\nIn between: worked\nRules:\nR1 (M1): \"Always write tests\"\nFacts:\nF1 (M1): a fact"};
  // Called for its effect on `history`; the block itself isn't needed.
  blockAfter(compact());
  history.push_back(turn("Go on.", "Done.", {step("a", "{}", "more")}));
  // Becomes replies[1], which the second compaction's first request gets, as `asked` still holds
  // the earlier one.
  replies.push_back("Turn 2\nIn between: went on\nEarlier:\nThey began to work.");
  const std::string block = blockAfter(compact());
  EXPECT_THAT(block, HasSubstr("saved whole as L1, with their exact messages, notes and entries"));
  EXPECT_THAT(block, HasSubstr("They began to work."));
  EXPECT_THAT(block, HasSubstr("R1 (M1): \"Always write tests\""));
  EXPECT_THAT(block, HasSubstr("Turn 2\nUser 2:\nGo on."));
  // The call id "a" occurs in both turns, but tool numbers run on over compactions, so this call
  // is T2.
  EXPECT_THAT(block, HasSubstr("T2 shell"));
  // The fact leaves the block while the rule stays; it can still be read in L1.
  EXPECT_THAT(block, Not(HasSubstr("a fact")));
  EXPECT_THAT(records.saved["compacted-L1.txt"], HasSubstr("F1 (M1): a fact"));
  EXPECT_EQ(asked.size(), 2u);
}

TEST_F(Compaction, PutsATurnTogetherThatItHasCut) {
  // Not part of `history`: it is handed over as the running turn, so its notes come under "Turn in
  // progress" and it has no number yet.
  const ConversationFrame begun = turn("Build it.", "", {step("a", "{}", "first")});
  replies = {"Turn in progress\nIn between: began", "Turn 1\nIn between: ended\nEarlier: none"};
  EXPECT_THAT(blockAfter(compact(&begun)), HasSubstr("Assistant, in between so far:\nbegan\n"));
  // The same turn, now ended, with only the step that came after the cut. Its notes, tools and
  // saved text must join those of the first part under number 1.
  history.push_back(turn("Build it.", "Built.", {step("b", "{}", "second")}));
  const std::string block = blockAfter(compact());
  EXPECT_THAT(block, HasSubstr("User 1:\nBuild it.\n\nAssistant 1, in between:\nbegan\nended\n"));
  EXPECT_THAT(block, HasSubstr("  T1 shell (5 bytes)\n  T2 shell (6 bytes)\n"));
  EXPECT_THAT(records.saved["compacted-M1.txt"], HasSubstr("[T1 shell]\n\n[T2 shell]"));
}

TEST_F(Compaction, AsksAgainForWhatIsMissingAndFailsWithoutAnyNotes) {
  std::string much;  // too much to stay
  // 200 words of 5 bytes each make 1000 bytes.
  for (int word = 0; word < 200; ++word) much += "word ";
  history = {turn("One.", "1", {step("a", "{}", "x")}), turn("Two.", "2", {step("b", "{}", much)})};
  // There are no replies yet, so the first request already fails.
  EXPECT_EQ(compact().error(), Error::ModelFailed);
  EXPECT_THAT(records.names(), ElementsAre()) << "a summary that fails leaves nothing behind";
  // Starts the count of requests afresh, so that the next one gets replies[0].
  asked.clear();
  // The first reply leaves out turn 2, which brings on a second request for it.
  replies = {"Turn 1\nIn between: one", "Turn 2\nIn between: two"};
  EXPECT_THAT(blockAfter(compact()), HasSubstr("Assistant 2, in between:\ntwo"));
  EXPECT_THAT(asked.at(1).text, HasSubstr("Your notes on the turns above left some out."));
  // With `overflow` set the compaction is required, but an empty history has nothing that could
  // go.
  history = {};
  EXPECT_EQ(compact().error(), Error::ContextCapacityExceeded);
}

}  // namespace
}  // namespace tarv::compaction
