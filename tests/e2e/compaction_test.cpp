// Conversations that fill the model's context.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/tokens.h"
#include "tests/e2e/editor.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;
using testing::Not;

// In tokens. It is both what the model takes at first and, unless a test withholds it, what tarv
// is told.
constexpr int window = 30000;

// Tells a request for notes from one of the conversation by its wording, including the two that
// ask again. If the prompts are reworded, these phrases must follow, or the request gets an
// ordinary answer.
bool asksForNotes(const ModelRequest& request) {
  return request.body.contains("Write the compaction notes for the") ||
         request.body.contains("Your notes left out") || request.body.contains("Your notes on the turns");
}

// One note for each heading, the rule that was found, and the summary of what was before.
ModelAnswer notesFor(const ModelRequest& request) {
  // Takes the last occurrence, since the conversation itself may hold the phrase. When it is
  // missing, the position is cut down to the size, which gives an empty string where substr would
  // otherwise throw.
  const std::size_t list = std::min(request.body.rfind("each followed by its notes"), request.body.size());
  const std::string asked = request.body.substr(list);
  const std::regex heading(R"(Turn (\d+|in progress) \([^)]*\))");
  std::string notes;
  for (std::sregex_iterator it(asked.begin(), asked.end(), heading), end; it != end; ++it)
    notes += it->str() + "\nIn between: worked on it.\n";
  // The quotes are escaped in the JSON body, so the pattern expects a backslash before each. From
  // - M1: \"Always be brief.\" it takes M1 and the sentence, and the notes get R1 (M1): "Always be
  // brief.".
  const std::regex rule(R"re(- (M\d+): \\"(Always [^"]*)\\")re");
  std::smatch found;
  if (std::regex_search(asked, found, rule))
    notes += "Rules:\nR1 (" + found[1].str() + "): \"" + found[2].str() + "\"\n";
  return say(notes + "Earlier:\nThe user has told much.\n");
}

// A model with a small window. It refuses what doesn't fit, and writes notes when it is asked to.
struct SmallModel {
  using Answer = std::function<ModelAnswer(const ModelRequest&)>;

  explicit SmallModel(Answer answer, Answer notes = notesFor, bool known = true) : model({}) {
    // The handler keeps its own copies of both functions, as it runs long after the constructor
    // has returned. It also holds a pointer to this object, which therefore must stay where it is.
    model.otherwise([=, this](const ModelRequest& request) {
      const auto tokens = static_cast<int>(text::estimateTokens(request.body));
      // The size is checked before anything else, so a request for notes is refused too when it is
      // too long.
      if (tokens > longest) {
        ++refusals;
        return failure(400, R"({"error":{"code":"context_length_exceeded","message":"Too long"}})");
      }
      // Reports the same estimate that the limit is checked against, so tarv's idea of how full
      // the context is agrees with the model's.
      return (asksForNotes(request) ? notes(request) : answer(request)).usage(tokens, 100);
    });
    json::Object limits{{"max_output_tokens", 4000}};
    // Without the window in the settings, tarv can learn of the limit only from a refusal.
    if (known) limits.push_back({"context_window", window});
    tarv.useModel(model, Wire::responses, {{"model_defaults", limits}});
  }

  std::size_t notesAskedFor() const {
    const auto requests = model.requests();
    return static_cast<std::size_t>(std::ranges::count_if(requests, asksForNotes));
  }

  // Atomic because tests read and change it while the model may be answering. These two stand
  // before the model, so they are destroyed after it and its handler can use them to the end.
  std::atomic<int> longest = window;  // that it takes
  std::atomic<int> refusals = 0;
  ScriptedModel model;
  Tarv tarv;
};

// About 9,500 bytes, so a few copies fill the window. The numbers let a test recognise a certain
// line later.
std::string manyLines() {
  std::string text;
  for (int line = 0; line < 400; ++line) text += "This is line number " + std::to_string(line) + "\n";
  return text;
}

TEST(Compaction, ATurnThatFillsTheContextGoesOn) {
  int answers = 0;
  SmallModel small([&](const ModelRequest& request) {
    // This question is asked only in the resumed run. The model first fetches an old result by its
    // handle and answers once it has one.
    if (request.body.contains("What was in it?")) {
      return request.toolResults().empty() ? call("read_tool_result", R"({"handle":"T2"})") : say("Lines.");
    }
    return ++answers > 15 ? say("All read.") : call("read_file", R"({"path":"large.txt"})");
  });
  small.tarv.workspace.write("large.txt", manyLines());
  const Ended read = small.tarv.run({"ask", "Read the file again and again."});
  EXPECT_EQ(read.output, "All read.\n") << read.errors;
  // One compaction isn't enough for fifteen reads: the turn has to survive being shortened more
  // than once.
  EXPECT_GE(small.notesAskedFor(), 2u);
  const ModelRequest last = small.model.requests().back();
  EXPECT_THAT(last.body, HasSubstr("<compacted_conversation>"));
  EXPECT_THAT(last.body, HasSubstr("Read the file again and again."));
  // Since the window is known, room is made before the model has to refuse.
  EXPECT_EQ(small.refusals, 0);

  // The session goes on with the summary, and what it left out can be read again.
  EXPECT_EQ(small.tarv.run({"ask", "--resume=last", "What was in it?"}).output, "Lines.\n");
  const ModelRequest resumed = small.model.requests().back();
  EXPECT_THAT(resumed.body, HasSubstr("<compacted_conversation>"));
  // The line comes from the stored result, which shows that what was compacted can still be
  // fetched in full.
  EXPECT_THAT(resumed.toolResult(), HasSubstr("This is line number 42"));
}

// Every request fits, the user's rule stays, and what the notes leave out is found again.
TEST(Compaction, ALongSessionForgetsNothing) {
  const auto given = env::get("TARV_TEST_TURNS");  // more, to measure by hand
  const int turns = given ? std::stoi(std::string(*given)) : 60;
  SmallModel small([](const ModelRequest& request) {
    // The padding makes the answers take up room as well as the prompts.
    if (!request.body.contains("Which code has door 7?")) return say("Noted. " + std::string(2000, '.'));
    return request.toolResults().empty() ? call("read_tool_result", R"({"search":"code of door 7"})")
                                         : say("Found.");
  });
  Editor client(small.tarv);
  client.open();
  for (int turn = 0; turn < turns; ++turn) {
    // Each door has a code of its own, so a hit for door 7 can only come from its turn: 7 times
    // 7919 is 55433, the code checked at the end.
    const std::string text = "Always answer in one word, whatever I may ask you later. The code of door " +
                             std::to_string(turn) + " is K" + std::to_string(turn * 7919) + ". " +
                             manyLines();
    const json::Value answer = client.ask("session/prompt", client.prompt(text));
    ASSERT_TRUE(answer.find("result")) << json::toText(answer);
  }
  EXPECT_GE(small.notesAskedFor(), 5u);
  EXPECT_EQ(small.refusals, 0);
  EXPECT_TRUE(client.ask("session/prompt", client.prompt("Which code has door 7?")).find("result"));
  const ModelRequest last = small.model.requests().back();
  // The rule is still quoted and still traced to the first message, though the notes have been
  // rewritten several times since.
  EXPECT_THAT(last.body, HasSubstr("R1 (M1): \\\"Always answer in one word"));
  EXPECT_THAT(last.toolResult(), HasSubstr("The code of door 7 is K55433."));
}

// A model whose window nobody knows says itself when it is full.
TEST(Compaction, GoesOnAfterTheModelHasRefusedTheConversation) {
  int answers = 0;
  SmallModel small(
      [&](const ModelRequest&) {
        return ++answers > 15 ? say("All read.") : call("read_file", R"({"path":"large.txt"})");
      },
      notesFor, false);
  small.tarv.workspace.write("large.txt", manyLines());
  EXPECT_EQ(small.tarv.run({"ask", "Read the file again and again."}).output, "All read.\n");
  EXPECT_GE(small.refusals, 1);
}

// Its latest results alone fill the context: what stays of them before a refusal is too much after it.
TEST(Compaction, ARefusalTakesAwayWhatWouldHaveStayed) {
  SmallModel small([](const ModelRequest& request) {
    return request.body.contains("<compacted_conversation>") ? say("All read.")
                                                             : call("read_file", R"({"path":"large.txt"})");
  });
  // Less than the 30000 that tarv has been told, so the refusal comes while tarv still believes
  // there is room.
  small.longest = 18000;
  small.tarv.workspace.write("large.txt", manyLines());
  const Ended read = small.tarv.run({"ask", "Read the file again and again."});
  EXPECT_EQ(read.output, "All read.\n") << read.errors;
  EXPECT_GE(small.refusals, 1);
}

// With nothing to show for it the conversation stays as it was.
TEST(Compaction, ASummaryThatFailsOrIsCancelledChangesNothing) {
  std::atomic<bool> hangs = false;
  // Conversation is answered normally and only the notes go wrong, first with an error and later,
  // once hangs is set, with silence.
  SmallModel small([](const ModelRequest&) { return say("Yes."); },
                   [&](const ModelRequest&) { return hangs ? silence() : failure(400, "no"); });
  Editor client(small.tarv);
  client.open();
  const auto ask = [&](std::string_view text) {
    return json::toText(client.ask("session/prompt", client.prompt(text)));
  };
  for (int turn = 0; turn < 7; ++turn)
    ask("Turn " + std::to_string(turn) + ". Always keep this. " + manyLines());
  EXPECT_THAT(ask("/compact"), HasSubstr("Compaction failed. Try /compact again."));
  hangs = true;
  // The failed attempt has already asked for notes, so the wait below needs a count to compare
  // with.
  const std::size_t before = small.notesAskedFor();
  // Sent without waiting for its answer, so that the cancellation can arrive while the notes are
  // being written.
  const std::int64_t compact = client.request("session/prompt", client.prompt("/compact"));
  ASSERT_TRUE(within(30000, [&] { return small.notesAskedFor() > before; }));
  client.notify("session/cancel", client.withSession());
  EXPECT_THAT(json::toText(client.answer(compact)), HasSubstr(R"("stopReason":"cancelled")"));
  // The next request shows what the session holds now: the first turn in its own words and no
  // summary.
  ask("Still there?");
  EXPECT_THAT(small.model.requests().back().body, HasSubstr("Turn 0. Always keep this."));
  EXPECT_THAT(small.model.requests().back().body, Not(HasSubstr("compacted_conversation")));
}

// SIGKILL can't be caught, so nothing is tidied up. The kill comes from 0 to 49 ms after the first
// request for notes, in steps of 7, to hit different moments of the compaction.
TEST(Compaction, AKillLeavesASessionThatGoesOn) {
  int compacted = 0;
  for (int round = 0; round < 8; ++round) {
    std::atomic<bool> resumed = false;
    SmallModel small([&](const ModelRequest&) {
      return resumed ? say("Done.") : call("read_file", R"({"path":"large.txt"})");
    });
    small.tarv.workspace.write("large.txt", manyLines());
    const process::Child run = small.tarv.start({"ask", "Read the file again and again."});
    ASSERT_TRUE(within(30000, [&] { return small.notesAskedFor() > 0; }));
    clock::sleepMs(round * 7);
    shell({"kill -9 $0", std::to_string(run.pid())});
    (void)run.wait();
    // Must be set before the next run, or the model would go on calling the tool.
    resumed = true;
    EXPECT_EQ(small.tarv.run({"ask", "--resume=last", "Go on."}).output, "Done.\n");
    const std::string body = small.model.requests().back().body;
    EXPECT_THAT(body, HasSubstr("Read the file again and again."));
    // Either state is right, as long as it is whole: the summary, or the results it would have
    // replaced.
    if (body.contains("<compacted_conversation>"))
      ++compacted;
    else
      EXPECT_THAT(body, HasSubstr("This is line number 42"));
  }
  // At least one round must have resumed from a summary, or the test would have shown only the
  // other case.
  EXPECT_GT(compacted, 0);
}

TEST(Compaction, IsDoneOnRequest) {
  SmallModel small([](const ModelRequest&) { return say("Yes."); });
  small.tarv.set("experimental", json::Object{{"hooks", true}});
  (void)fs::makeDir(small.tarv.workspace.folder(), ".tarv");
  small.tarv.workspace.write(".tarv/hooks.json", R"({"hooks":{"PostCompact":[{"matcher":"manual","hooks":[
      {"type":"command","command":"cat > told"}]}]}})");
  // The hook has to be written before it is trusted, and trusted before the session that should
  // run it.
  EXPECT_EQ(small.tarv.run({"hook", "trust"}).status, 0);
  Editor client(small.tarv);
  client.open();
  const auto ask = [&](std::string_view text) {
    return json::toText(client.ask("session/prompt", client.prompt(text)));
  };
  // Before the first turn there is nothing to shorten, and the user is told so.
  EXPECT_THAT(ask("/compact"), HasSubstr("No context to compact."));
  for (int turn = 0; turn < 2; ++turn) ask("Turn " + std::to_string(turn) + " " + manyLines());
  EXPECT_THAT(ask("/compact"), HasSubstr(R"("stopReason":"end_turn")"));
  ask("Go on.");
  EXPECT_THAT(small.model.requests().back().body, HasSubstr("<compacted_conversation>"));
  // The hook saved its standard input to this file. It is matched to "manual", so it ran for the
  // command and was told the same trigger.
  EXPECT_THAT(small.tarv.workspace.read("told"), HasSubstr(R"("trigger":"manual","removed_turns":)"));
}

}  // namespace
}  // namespace tarv::test::e2e
