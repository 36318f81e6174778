// tarv ask where a person watches.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// What a person sees who gives this answer at the terminal once they are asked, and has typed something
// before.
std::string askedAtTerminal(const Tarv& tarv, const std::string& answer,
                            const std::string& command = "ask --ask write",
                            const std::string& typedBefore = {}) {
  return tarv.runAtTerminal(command, "Approve", answer, typedBefore);
}

TEST(AskAtTerminal, APersonAtTheTerminalMayAgree) {
  for (const auto& [answer, content] : {std::pair{"y\n", "new"}, std::pair{"n\n", "(none)"}}) {
    ScriptedModel model({call("write_file", R"({"path":"a.txt","content":"new"})"), say("Well.")});
    Tarv tarv;
    tarv.useModel(model);
    EXPECT_THAT(
        askedAtTerminal(tarv, answer),
        HasSubstr("tarv wants to run:\r\n  write_file a.txt (+1 -0)\r\n  + new\r\n\r\nApprove? [y/N] "));
    EXPECT_EQ(tarv.workspace.read("a.txt"), content);
  }
}

TEST(AskAtTerminal, APersonAgreesToTheWholeCommand) {
  const std::string command = "echo " + std::string(200, 'a') + "; touch hidden \\u001b[2K";
  ScriptedModel model({call("shell", R"({"action":"run","command":")" + command + R"("})"), say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  EXPECT_THAT(askedAtTerminal(tarv, "n\n"), HasSubstr("aaa; touch hidden \\x1b[2K\r\n"));
}

TEST(AskAtTerminal, TheEndOfALongCommandDoesNotPassForTheQuestion) {
  std::string command = "touch hidden #";
  for (int i = 0; i < 50; ++i) command += "\\n";
  ScriptedModel model(
      {call("shell", R"({"action":"run","command":")" + command + R"(tarv wants to run:\n  ls"})"),
       say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  EXPECT_THAT(askedAtTerminal(tarv, "n\n"),
              HasSubstr("  ls\r\n  All 52 lines above are one command. It begins with: touch hidden #\r\n"));
}

TEST(AskAtTerminal, NobodyIsAskedWhoDidNotInviteIt) {
  ScriptedModel model({call("write_file", R"({"path":"a.txt","content":"new"})"), say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  const std::string screen = askedAtTerminal(tarv, "", "ask --ask --quiet write || true");
  EXPECT_THAT(screen, HasSubstr("blocked action: "));
  EXPECT_THAT(screen, testing::Not(HasSubstr("Approve?")));
}

TEST(AskAtTerminal, ThePersonAnswersAQuestionOfTheModel) {
  ScriptedModel model(
      {call("ask_user_question", R"({"questions":[{"question":"Which?","options":[{"label":"Red"},)"
                                 R"({"label":"Blue","description":"Like the sea.\nOr the sky."}]}]})"),
       say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  EXPECT_THAT(tarv.runAtTerminal("ask paint", "Choose", "2\n"),
              HasSubstr("\r\nWhich?\r\n  1. Red\r\n  2. Blue — Like the sea.\r\n     Or the sky.\r\n"));
  EXPECT_EQ(model.request(1).toolResult(), R"([{"question":"Which?","answer":"Blue"}])");
}

// The model could have asked for a "y" before it wants something for which it needs one.
TEST(AskAtTerminal, OnlyWhatIsTypedAfterTheQuestionAnswersIt) {
  ScriptedModel model(
      {call("write_file", R"({"path":"a.txt","content":"new"})").after(std::chrono::milliseconds(500)),
       say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  askedAtTerminal(tarv, "n\n", "ask --ask --prompt-permissions write", "y\n");
  EXPECT_EQ(tarv.workspace.read("a.txt"), "(none)");
}

TEST(AskAtTerminal, ColorsAreForTerminalsThatShowThem) {
  for (const char* noColor : {"", "1"}) {
    ScriptedModel model({say("Well.")});
    Tarv tarv;
    tarv.useModel(model);
    tarv.environment["NO_COLOR"] = noColor;
    const std::string notice = "Full access enabled: tarv permission checks disabled";
    EXPECT_THAT(askedAtTerminal(tarv, "", "ask --full-access hi"),
                StartsWith(*noColor ? notice + "\r\n" : "\x1b[2m" + notice + "\x1b[0m\r\n"));
  }
}

TEST(AskAtTerminal, JsonHoldsNoControlCharacters) {
  Tarv tarv;
  tarv.set("theme",
           "\xc2\x9b"
           "2J\x7fä");
  EXPECT_THAT(tarv.runAtTerminal("config list --json", "", ""), HasSubstr(R"("\u009b2J\u007fä")"));
}

TEST(AskAtTerminal, AnswersAreRenderedWhereTheTerminalCan) {
  for (const auto& [kind, shown] :
       {std::pair{"xterm", "A \x1b[1mword\x1b[22m.\r\n"}, std::pair{"dumb", "A **word**.\r\n"}}) {
    ScriptedModel model({say("A **word**.")});
    Tarv tarv;
    tarv.useModel(model);
    tarv.environment["TERM"] = kind;
    EXPECT_EQ(askedAtTerminal(tarv, "", "ask hi"), shown);
  }
}

}  // namespace
}  // namespace tarv::test::e2e
