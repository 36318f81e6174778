// tarv ask that goes on with a session.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(AskResume, GoesOnWithTheLastSession) {
  ScriptedModel model({say("One."), say("Two."), say("Three."), say("Four.")});
  Tarv tarv;
  tarv.useModel(model);
  const json::Value first = parsed(tarv.run({"ask", "--json", "--model", "other", "first"}).output);
  EXPECT_EQ(tarv.run({"ask", "--resume", "last", "second"}).output, "Two.\n");
  EXPECT_THAT(model.request(1).body, HasSubstr("One."));
  EXPECT_THAT(model.request(1).body, HasSubstr(R"("model":"other")"));

  const std::string id = text(first, "session_id");
  EXPECT_EQ(tarv.run({"ask", "--resume", id, "third"}).errors,
            "working in " + tarv.workspace.path() + ", this session's folder\n");
  EXPECT_THAT(model.request(2).body, HasSubstr("Two."));
  EXPECT_EQ(tarv.run({"ask", "--no-save", "fourth"}).output, "Four.\n");
  EXPECT_EQ(tarv.run({"ask", "--resume", "nothing", "fifth"}).status, 1);
  EXPECT_THAT(tarv.run({"ask", "--resume", id, "--ultrafast", "sixth"}).errors, HasSubstr("--no-ultrafast"));
}

TEST(AskResume, AForkGoesOnByItself) {
  ScriptedModel model({say("One."), say("Two."), say("Three."), say("Four.")});
  Tarv tarv;
  tarv.useModel(model);
  const std::string id = text(parsed(tarv.run({"ask", "--json", "first"}).output), "session_id");
  tarv.run({"ask", "--resume", id, "second"});
  const json::Value fork = parsed(tarv.run({"session", "fork", id, "--json"}).output);
  EXPECT_EQ(text(fork, "source_id"), id);
  EXPECT_EQ(fork.find("history_turns")->integer(), 2);

  tarv.run({"ask", "--resume", text(fork, "fork_id"), "third"});
  EXPECT_THAT(model.request(2).body, testing::AllOf(HasSubstr("One."), HasSubstr("Two.")));
  tarv.run({"ask", "--resume", id, "fourth"});
  EXPECT_THAT(model.request(3).body, testing::AllOf(HasSubstr("Two."), Not(HasSubstr("Three."))));
  EXPECT_THAT(tarv.run({"sessions"}).output, HasSubstr("first (fork)"));
  EXPECT_THAT(tarv.run({"session", "fork", "nothing"}).errors, HasSubstr("tarv session: "));
}

TEST(AskResume, ASessionKeepsTheModelThatWasChosenForIt) {
  ScriptedModel model({});
  model.otherwise(say("Well."));
  Tarv tarv;
  tarv.useModel(model);
  const json::Object connection{
      {"protocol", "openai-responses"}, {"base_url", model.url()}, {"auth", json::Object{{"type", "none"}}}};
  tarv.set("providers", json::Object{{"scripted", connection}, {"second", connection}});
  const auto modelOf = [&](const std::vector<std::string>& flags) {
    std::vector<std::string> arguments{"ask", "--resume=last", "hi"};
    arguments.insert(arguments.end(), flags.begin(), flags.end());
    const Ended ended = tarv.run(arguments);
    return text(model.requests().back().json, "model") + ended.errors;
  };
  tarv.run({"ask", "--model", "chosen", "hi"});
  EXPECT_EQ(modelOf({"--provider", "scripted"}), "chosen");
  tarv.environment["TARV_MODEL"] = "passing";
  EXPECT_EQ(modelOf({"--provider", "second"}),
            "passingtarv ask: note: --provider second is not kept for this session: no second model is set "
            "outside TARV_MODEL\n");
  EXPECT_EQ(modelOf({}), "chosen");

  Tarv listed;
  listed.useModel(model, Wire::gateway);
  listed.run({"ask", "--model", "scripted", "hi"});
  EXPECT_EQ(listed.run({"ask", "--resume=last", "--model", "typo", "hi"}).errors,
            "tarv ask: note: --model typo is not kept for this session: gateway does not list it\n");
  listed.run({"ask", "--resume=last", "hi"});
  EXPECT_EQ(model.requests().back().header("ai-language-model-id"), "scripted");
}

TEST(AskResume, ASessionKeepsItsEffort) {
  ScriptedModel model({say("One."), say("Two.")});
  Tarv tarv;
  const json::Object high{{"reasoning", json::Object{{"effort", "high"}}}};
  tarv.useModel(model, Wire::responses,
                {{"model_defaults", json::Object{{"reasoning_efforts", json::Object{{"high", high}}}}}});
  tarv.run({"ask", "--effort", "high", "first"});
  tarv.run({"ask", "--resume=last", "second"});
  for (const int run : {0, 1})
    EXPECT_THAT(model.request(run).body, HasSubstr(R"("reasoning":{"effort":"high"})"));
}

TEST(AskResume, ASessionKeepsItsImages) {
  ScriptedModel model({say("A dot."), say("Black.")});
  Tarv tarv;
  tarv.useModel(model, Wire::responses, {{"model_defaults", json::Object{{"supports_vision", true}}}});
  tarv.workspace.write("dot.gif", std::string("GIF89a\1\0\1\0\0\0\0;", 14));
  tarv.run({"ask", "--image", "dot.gif", "what is it?"});
  tarv.workspace.write("dot.gif", "no longer the image");
  tarv.run({"ask", "--resume=last", "which colour?"});
  EXPECT_THAT(model.request(1).body, HasSubstr("data:image/gif;base64,R0lGODlh"));
}

TEST(AskResume, NoTwoImagesShareANumber) {
  ScriptedModel model(
      {say("A dot."), call("vision", R"({"image_ids":[2],"focus":"all"})"),
       say(R"({"images":[{"image_id":2,"status":"ok","summary":"Wide","visible_text":[],"details":[]}]})"),
       say("Wide.")});
  Tarv tarv;
  tarv.useModel(model, Wire::responses,
                {{"model_defaults", json::Object{{"supports_vision", false}}}, {"vision_model", "eyes"}});
  tarv.workspace.write("dot.gif", std::string("GIF89a\1\0\1\0\0\0\0;", 14));
  tarv.workspace.write("wide.gif", std::string("GIF89a\2\0\1\0\0\0\0;", 14));
  tarv.run({"ask", "--image", "dot.gif", "what is it?"});
  tarv.run({"ask", "--resume=last", "--image", "wide.gif", "and this?"});
  EXPECT_THAT(model.request(1).body, HasSubstr("[Image #2]"));
  EXPECT_THAT(model.request(2).body, HasSubstr("R0lGODlhAg"));  // two pixels wide
}

// What tarv says on standard error, started in this folder.
std::string saidIn(const TestFolder& folder, const Tarv& tarv, std::vector<std::string> arguments) {
  process::RunOptions there;
  there.arguments = std::move(arguments);
  there.arguments.insert(there.arguments.begin(), {Tarv::program(), "ask"});
  there.folder = folder.path();
  there.environment = tarv.environment;
  const auto run = process::run(there);
  EXPECT_TRUE(run && run->succeeded());
  return run ? run->errorOutput : "";
}

TEST(AskResume, ASessionWorksWhereItBegan) {
  ScriptedModel model({say("Hello."), call("read_file", R"({"path":"a.txt"})"), say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("a.txt", "the right one");
  const std::string id = text(parsed(tarv.run({"ask", "--json", "hi"}).output), "session_id");
  const TestFolder elsewhere;
  elsewhere.write("a.txt", "another");
  saidIn(elsewhere, tarv, {"--resume", id, "read it"});
  EXPECT_THAT(model.request(2).toolResult(), HasSubstr("the right one"));
}

TEST(AskResume, ASessionWhoseFolderIsGoneMoves) {
  ScriptedModel model({});
  model.otherwise(say("Well."));
  const TestFolder next, elsewhere;
  Tarv tarv;
  tarv.useModel(model);
  const std::string id = text(parsed(tarv.run({"ask", "--json", "hi"}).output), "session_id");
  shell({"rm -r \"$0\"", tarv.workspace.path()});
  EXPECT_THAT(saidIn(next, tarv, {"--resume", id, "hi"}),
              HasSubstr("no longer exists · this session now works in " + next.path()));
  EXPECT_THAT(saidIn(elsewhere, tarv, {"--resume", id, "hi"}), HasSubstr("working in " + next.path()));
}

TEST(AskResume, SaysWhyASessionCanNotGoOn) {
  ScriptedModel model({silence()});
  Tarv tarv;
  tarv.useModel(model);
  EXPECT_THAT(tarv.run({"ask", "--resume=last", "hi"}).errors, HasSubstr("leave out --resume to begin one"));
  const process::Child busy = tarv.start({"ask", "first"});
  // The model may be asked before the session is on the disk.
  std::string errors;
  EXPECT_TRUE(within(20'000, [&] {
    errors = tarv.run({"ask", "--resume=last", "hi"}).errors;
    return !errors.contains("no saved sessions");
  }));
  EXPECT_THAT(errors, HasSubstr("another tarv works in it"));
  shell({"kill $0", std::to_string(busy.pid())});
  busy.wait();
}

// What the model has read it need not read again.
TEST(AskResume, ALaterRunKnowsTheRulesOfTheFoldersBelow) {
  const ModelAnswer read = call("read_file", R"({"path":"sub/a.txt"})");
  ScriptedModel model({read, read, say("One."), read, say("Two."), read, say("Three.")});
  Tarv tarv;
  tarv.useModel(model);
  ASSERT_TRUE(fs::makeDir(tarv.workspace.folder(), "sub", 0700));
  tarv.workspace.write("sub/AGENTS.md", "Speak softly.");
  tarv.workspace.write("sub/a.txt", "text of a");
  tarv.run({"ask", "read it"});
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("Speak softly."));
  EXPECT_THAT(model.request(2).toolResult(), HasSubstr("text of a"));
  tarv.run({"ask", "--resume", "last", "again"});
  EXPECT_THAT(model.request(4).toolResult(), HasSubstr("text of a"));
  EXPECT_THAT(model.request(4).body, Not(HasSubstr("tarv restarted"))) << "no shell was left behind";
  tarv.workspace.write("sub/AGENTS.md", "Shout.");
  tarv.run({"ask", "--resume", "last", "again"});
  EXPECT_THAT(model.request(6).toolResult(), HasSubstr("The rules below replace the earlier copy"));
}

}  // namespace
}  // namespace tarv::test::e2e
