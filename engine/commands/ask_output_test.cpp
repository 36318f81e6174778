/*
 * Checks AskOutput through the exact text its sinks receive and the AskResult it fills, and the
 * subagents in the written result. Most tests use Screen, which sends both streams into one
 * string, so that line ends between them become visible. One test uses two separate sinks instead,
 * because only then is answer text held back.
 */
#include "engine/commands/ask_output.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

using Kind = AssistantOutput::Kind;

// Both streams in one text, as a terminal or a log shows them.
struct Screen {
  // Colors and rendering stay off, so answers appear as their source text. With `together` set,
  // nothing is held back even when `terminal` is false.
  explicit Screen(AskFormat format = AskFormat::text, bool terminal = true)
      : output({.out = sink,
                .err = sink,
                .format = format,
                .outIsTerminal = terminal,
                .errIsTerminal = terminal,
                .together = true}) {}

  // Each call begins an answer of its own and never ends it; a test that wants the last line
  // closed calls endAnswer().
  void say(std::string_view text) {
    output.answer({.kind = Kind::started});
    output.answer({.kind = Kind::source, .text = text});
  }

  // The order matters: the sink refers to the text and the output to the sink, and members are
  // built in the order of declaration.
  std::string text;
  output::TextSink sink{text};
  AskOutput output;
};

TEST(AskOutput, LinesStayWholeAndAnswersStandApart) {
  Screen screen;
  screen.say("One");
  screen.output.line("Reading a");
  screen.output.toolText("half");
  screen.output.notice("system", "neutral", "wait");
  screen.say("Two\n");
  screen.output.toolText("end");
  screen.output.endAnswer();
  // The notice ends the line after "half". Before "Two" one line feed is enough on the screen,
  // because "One" had its line ended by "Reading a".
  EXPECT_EQ(screen.text, "One\nReading a\nhalf\n[notice] wait\n\nTwo\nend\n");
  AskResult result;
  screen.output.fill(result);
  // The recorded answer has the full paragraph break and none of the lines from standard error.
  EXPECT_EQ(result.output, "One\n\nTwo\n");
}

TEST(AskOutput, AnAnswerThatWasBegunAnewCountsOnce) {
  Screen screen(AskFormat::json);
  screen.say("One.");
  screen.say("Tw");
  screen.output.answer({.kind = Kind::restarted, .text = "again"});
  screen.say("Two.");
  AskResult result;
  screen.output.fill(result);
  // The restart cuts answer_ back to "One.", so both "Tw" and the separator before it are gone,
  // and the new start adds the separator again.
  EXPECT_EQ(result.output, "One.\n\nTwo.");
}

TEST(AskOutput, AFileHoldsNoHalfAnswers) {
  std::string out, err;
  output::TextSink outSink{out}, errSink{err};
  AskOutput output({.out = outSink, .err = errSink});
  const auto say = [&](std::string_view text) {
    output.answer({.kind = Kind::started});
    output.answer({.kind = Kind::source, .text = text});
  };
  say("One.");
  // Starting this answer releases "One."; "Tw" itself is still held when the restart drops it, so
  // the file never gets it.
  say("Tw");
  output.answer({.kind = Kind::restarted, .text = "Restarted the answer"});
  say("Two.");
  output.endAnswer();
  EXPECT_EQ(out, "One.\n\nTwo.\n");
  EXPECT_EQ(err, "Restarted the answer\n");
}

TEST(AskOutput, NothingSteersTheTerminal) {
  Screen screen;
  // Ends with the first byte of "ä"; the second follows in the next piece. The tool text below
  // splits "€" the same way.
  screen.say("\x1b]0;x\x07\xc3");
  screen.output.answer({.kind = Kind::source, .text = "\xa4"});
  screen.output.toolText("10%\r20%\r\n\xe2\x82");
  screen.output.toolText("\xac\n");
  screen.output.line("Reading \x1b[2J");
  EXPECT_EQ(screen.text, "\\x1b]0;x\\x07ä\n10%\n20%\n€\nReading \\x1b[2J\n");

  // Without a terminal the escape bytes pass unchanged.
  Screen file(AskFormat::text, false);
  file.say("\x1b[1m");
  EXPECT_EQ(file.text, "\x1b[1m");
}

TEST(AskOutput, ToldOfRetriesOnce) {
  Screen screen(AskFormat::events);
  const auto tell = [&](ModelRecovery::Kind kind, std::uint64_t attempts) {
    // Cleared so that each call returns only what it added itself.
    screen.text.clear();
    screen.output.recovery({.kind = kind, .attempts = attempts, .message = "again"});
    return screen.text;
  };
  using Recovery = ModelRecovery::Kind;
  EXPECT_EQ(tell(Recovery::retrying, 2),
            "{\"type\":\"model_recovery\",\"state\":\"retrying\",\"attempt\":2,\"message\":\"again\"}\n["
            "notice] again\n");
  EXPECT_EQ(tell(Recovery::retrying, 2), "");
  // The attempt count is the same but the kind is new, so it is told.
  EXPECT_NE(tell(Recovery::waiting, 2).find("[notice]"), std::string::npos);
  screen.output.recovery({.attempts = 3, .message = "Blocked · press Esc and rephrase"});
  EXPECT_NE(screen.text.find("[notice] Blocked · rephrase\n"), std::string::npos);
  // An interrupted response is told only to people who follow a text run, not with events.
  EXPECT_EQ(tell(Recovery::responseInterrupted, 2).find("[notice]"), std::string::npos);
  AskResult result;
  screen.output.fill(result);
  // Retrying, waiting and the blocked message; the repeat and the interruption left none.
  EXPECT_EQ(result.notices.size(), 3u);
  // The last recovery is kept although no notice told of it.
  EXPECT_EQ(result.recovery->kind, Recovery::responseInterrupted);
}

TEST(AskResult, NamesTheSubagentsThatWorked) {
  const AskResult result{.subagents = {{.id = "s1", .name = "helper", .usage = {.input = 5}}, {.id = "s2"}}};
  // The second subagent has no name, which is written as null and not left out.
  EXPECT_NE(ask::writeResult(result, false)
                .find(R"("subagents":[{"name":"helper","id":"s1","usage":{"input_tokens":5,)"
                      R"("output_tokens":null}},{"name":null,"id":"s2","usage":{)"),
            std::string::npos);
}

}  // namespace
}  // namespace tarv
