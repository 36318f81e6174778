// tarv ask where a person watches.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// What a person sees who gives this answer at the terminal.
std::string askedAtTerminal(const Tarv& tarv, std::string answer,
                            const std::string& command = "ask --ask --prompt-permissions write") {
  process::RunOptions terminal;
  terminal.arguments = {"script", "-qec", Tarv::program() + " " + command, "/dev/null"};
  terminal.folder = tarv.workspace.path();
  terminal.environment = tarv.environment;
  terminal.input = process::Stream::pipe;
  terminal.inputText = std::move(answer);
  const auto run = process::run(terminal);
  EXPECT_TRUE(run && run->succeeded());
  return run ? run->output : "";
}

TEST(AskAtTerminal, APersonAtTheTerminalMayAgree) {
  for (const auto& [answer, content] : {std::pair{"y\n", "new"}, std::pair{"n\n", "(none)"}}) {
    ScriptedModel model({call("write_file", R"({"path":"a.txt","content":"new"})"), say("Well.")});
    Tarv tarv;
    tarv.useModel(model);
    EXPECT_THAT(askedAtTerminal(tarv, answer),
                HasSubstr("tarv wants to run:\r\n  write_file a.txt\r\n\r\nApprove? [y/N] "));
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

TEST(AskAtTerminal, ColorsAreForTerminalsThatShowThem) {
  for (const char* noColor : {"", "1"}) {
    ScriptedModel model({say("Well.")});
    Tarv tarv;
    tarv.useModel(model);
    tarv.environment["NO_COLOR"] = noColor;
    const std::string notice = "Full access enabled: tarv permission checks disabled";
    EXPECT_THAT(askedAtTerminal(tarv, "", "ask --full-access hi"),
                StartsWith(*noColor ? notice + "\r\n" : "\x1b[38;5;252m" + notice + "\x1b[0m\r\n"));
  }
}

}  // namespace
}  // namespace tarv::test
