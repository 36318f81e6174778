// What a client chooses and asks for, beside prompts.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;

// The model has two answers ready, but its list of requests must stay empty: that shows the
// commands were answered by the server itself.
TEST(AcpOptions, SlashCommandsAreAnsweredWithoutTheModel) {
  ScriptedModel model({say("Done."), say("The lamp")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {});
  client.open();
  const auto run = [&](std::string_view command) {
    // said() keeps growing, so the text from this point on is what the one command brought. An
    // error is added as text, so that a failed match shows it.
    const std::size_t before = client.said().size();
    const json::Value answer = client.ask("session/prompt", client.prompt(command));
    return client.said().substr(before) + (answer.find("error") ? json::toText(answer) : "");
  };
  EXPECT_THAT(run("/status"), HasSubstr("[status] model=scripted"));
  EXPECT_THAT(run("/permissions"), HasSubstr("Session Mode: Auto"));
  EXPECT_THAT(run("/settings set 'a"), HasSubstr("A quote in the command is not closed."));
  EXPECT_THAT(run("/rename"), HasSubstr("nothing to name yet"));
  EXPECT_THAT(run("/compact"), HasSubstr("No context to compact"));
  EXPECT_TRUE(model.requests().empty());
  EXPECT_EQ(client.end(), 0);
}

// Two sessions live in one server, one that asks and one with full access. The write in the second
// must bring no question, and the later write in the first must bring one.
TEST(AcpOptions, EachSessionKeepsWhatWasChosenForIt) {
  ScriptedModel model({call("write_file", R"({"path":"a.txt","content":"x"})"), say("Written."),
                       call("write_file", R"({"path":"b.txt","content":"x"})"), say("Written.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv);
  int asked = 0;
  client.permit = [&](const json::Value&) {
    ++asked;
    return "allow_once";
  };
  const auto choose = [&](std::string_view mode) {
    const json::Value answer = client.ask(
        "session/set_mode", fmt::format(R"({{"sessionId":"{}","modeId":"{}"}})", client.session, mode));
    EXPECT_NE(answer.find("result"), nullptr) << json::toText(answer);
  };
  const auto write = [&] {
    const json::Value answer = client.ask("session/prompt", client.prompt("Write."));
    EXPECT_NE(answer.find("result"), nullptr) << json::toText(answer);
    // The count runs on over both sessions and is not set back, hence 0 and then 1 below.
    return asked;
  };
  const std::string careful = client.open();
  // A session that is already open in this server may be loaded again.
  EXPECT_NE(client.ask("session/load", client.withSession()).find("result"), nullptr);
  const json::Value second = client.ask("session/new", R"({"mcpServers":[]})");
  const std::string bold = text(*second.find("result"), "sessionId");

  // choose() names whichever session stands in client.session, so the test changes sessions by
  // setting it.
  client.session = careful;
  choose("ask");
  client.session = bold;
  choose("full-access");
  EXPECT_EQ(write(), 0);
  // The first session writes last on purpose: if the mode were shared, full access would have
  // replaced "ask" by now, and the count would stay 0.
  client.session = careful;
  EXPECT_EQ(write(), 1);
}

}  // namespace
}  // namespace tarv::test::e2e
