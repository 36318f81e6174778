// What a client chooses and asks for, beside prompts.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;

TEST(AcpOptions, SlashCommandsAreAnsweredWithoutTheModel) {
  ScriptedModel model({say("Done."), say("The lamp")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {});
  client.open();
  const auto run = [&](std::string_view command) {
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

}  // namespace
}  // namespace tarv::test::e2e
