// Conversations that fill the model's context.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "engine/base/text/tokens.h"
#include "tests/e2e/editor.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;

constexpr int window = 30000;

// A model with a small window, which refuses what doesn't fit and writes notes when it is asked to.
struct SmallModel {
  explicit SmallModel(std::function<ModelAnswer(const ModelRequest&)> answer) : model({}) {
    model.otherwise([answer](const ModelRequest& request) {
      const auto tokens = static_cast<int>(text::estimateTokens(request.body));
      if (tokens > window) return failure(400, R"({"error":{"code":"context_length_exceeded"}})");
      return (asksForNotes(request) ? notesFor(request) : answer(request)).usage(tokens, 100);
    });
    tarv.useModel(
        model, Wire::responses,
        {{"model_defaults", json::Object{{"context_window", window}, {"max_output_tokens", 4000}}}});
  }

  static bool asksForNotes(const ModelRequest& request) {
    return request.body.contains("Write the compaction notes for the") ||
           request.body.contains("Your notes left out");
  }
  // One note for each heading, a fact, and the summary of what was before.
  static ModelAnswer notesFor(const ModelRequest& request) {
    const std::size_t list = std::min(request.body.rfind("Write these headings"), request.body.size());
    const std::string headings = request.body.substr(list);
    const std::regex heading(R"(Turn (\d+|in progress) \([^)]*\))");
    std::string notes;
    for (std::sregex_iterator it(headings.begin(), headings.end(), heading), end; it != end; ++it)
      notes += it->str() + "\nIn between: worked on it.\n";
    return say(notes + "\nEarlier:\nThe user wants the file to be read.\n");
  }

  std::size_t notesAskedFor() const {
    const auto requests = model.requests();
    return static_cast<std::size_t>(std::ranges::count_if(requests, asksForNotes));
  }

  ScriptedModel model;
  Tarv tarv;
};

std::string manyLines() {
  std::string text;
  for (int line = 0; line < 400; ++line) text += "This is line number " + std::to_string(line) + "\n";
  return text;
}

TEST(Compaction, ATurnThatFillsTheContextGoesOn) {
  int answers = 0;
  SmallModel small([&](const ModelRequest& request) {
    if (request.body.contains("What was in it?")) {
      return request.toolResults().empty() ? call("read_tool_result", R"({"handle":"T2"})") : say("Lines.");
    }
    return ++answers > 15 ? say("All read.") : call("read_file", R"({"path":"large.txt"})");
  });
  small.tarv.workspace.write("large.txt", manyLines());
  const Ended read = small.tarv.run({"ask", "Read the file again and again."});
  EXPECT_EQ(read.output, "All read.\n") << read.errors;
  EXPECT_GE(small.notesAskedFor(), 2u);
  const ModelRequest last = small.model.requests().back();
  EXPECT_THAT(last.body, HasSubstr("<compacted_conversation>"));
  EXPECT_THAT(last.body, HasSubstr("Read the file again and again."));
  EXPECT_THAT(last.body, HasSubstr("The user wants the file to be read."));

  // The session goes on with the summary, and what it left out can be read again.
  EXPECT_EQ(small.tarv.run({"ask", "--resume=last", "What was in it?"}).output, "Lines.\n");
  const ModelRequest resumed = small.model.requests().back();
  EXPECT_THAT(resumed.body, HasSubstr("<compacted_conversation>"));
  EXPECT_THAT(resumed.toolResult(), HasSubstr("This is line number 42"));
}

TEST(Compaction, AnEditorsSessionGoesOnFromTurnToTurn) {
  SmallModel small([](const ModelRequest&) { return say("Noted: " + manyLines()); });
  Editor client(small.tarv);
  client.open();
  for (int turn = 0; turn < 12; ++turn) {
    const json::Value answer =
        client.ask("session/prompt", client.prompt("Note number " + std::to_string(turn) + ", and keep it."));
    ASSERT_TRUE(answer.find("result")) << json::toText(answer);
  }
  EXPECT_GE(small.notesAskedFor(), 1u);
  EXPECT_THAT(small.model.requests().back().body, HasSubstr("<compacted_conversation>"));
}

}  // namespace
}  // namespace tarv::test::e2e
