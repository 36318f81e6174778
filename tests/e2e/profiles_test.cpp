// Agent profiles: what a user, a mod or a project has chosen for one kind of agent.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

void writeProfile(const TestFolder& folder, const std::string& agents, const std::string& name,
                  std::string_view json, std::string_view prompt = "") {
  EXPECT_TRUE(fs::makePathRecursive(folder.path(agents + "/" + name)));
  folder.write(agents + "/" + name + "/profile.json", json);
  if (!prompt.empty()) folder.write(agents + "/" + name + "/prompt.md", prompt);
}

bool offers(const ModelRequest& request, const std::string& tool) {
  return request.body.contains(R"("name":")" + tool + R"(")");
}

TEST(Profiles, ShapeARunOfAsk) {
  ScriptedModel model({});
  model.otherwise(say("Read."));
  Tarv tarv;
  tarv.useModel(model);
  writeProfile(tarv.home, ".tarv/agents", "reviewer",
               R"({"description": "Reads", "tools": ["read_file"], "model": "big-one", "typo": 1})",
               "You only review.\n");

  const Ended plain = tarv.run({"ask", "look at greet.sh"});
  EXPECT_EQ(plain.errors, "");
  const Ended ended = tarv.run({"ask", "--profile", "reviewer", "look at greet.sh"});
  EXPECT_EQ(ended.output, "Read.\n");
  EXPECT_EQ(ended.errors, "tarv ask: note: profile 'reviewer': tarv ignores its \"typo\"\n");
  ASSERT_EQ(model.requests().size(), 2u);
  EXPECT_TRUE(offers(model.request(0), "write_file"));
  EXPECT_TRUE(offers(model.request(1), "read_file"));
  EXPECT_FALSE(offers(model.request(1), "write_file"));
  EXPECT_FALSE(offers(model.request(1), "subagent"));
  EXPECT_THAT(model.request(1).body, AllOf(HasSubstr("You only review."), HasSubstr(R"("model":"big-one")")));
  EXPECT_THAT(model.request(0).body, Not(HasSubstr("You only review.")));

  // A flag stands above the profile.
  EXPECT_EQ(tarv.run({"ask", "--profile", "reviewer", "--model", "small-one", "look at greet.sh"}).status, 0);
  EXPECT_THAT(model.request(2).body, HasSubstr(R"("model":"small-one")"));

  EXPECT_TRUE(fs::deleteTree(fs::here, tarv.home.path(".tarv/agents/reviewer")));
  const Ended gone = tarv.run({"ask", "--profile", "reviewer", "look at greet.sh"});
  EXPECT_EQ(gone.status, 1);
  EXPECT_EQ(gone.errors, "tarv ask: no profile named 'reviewer'. Profiles: agent, main\n");
}

TEST(Profiles, OfAProjectGiveNoRights) {
  ScriptedModel model({call("shell", R"({"action":"run","command":"touch made"})"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  writeProfile(tarv.workspace, ".tarv/agents", "helper",
               R"({"description": "Helps", "permission_mode": "full-access"})");
  const Ended ended = tarv.run({"ask", "--ask", "--profile", "helper", "go"});
  EXPECT_THAT(ended.errors,
              HasSubstr("tarv ignores its \"permission_mode\", which only your own profiles may set"));
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "made"));
}

// The subagent reads, but its profile leaves it no way to write; after a new start it is still so.
TEST(Profiles, ShapeSubagents) {
  const auto isChild = [](const ModelRequest& request) {
    return request.body.contains("You are the subagent");
  };
  std::string message = R"({"action":"message","agent":"r","message":"Review it","profile":"reviewer"})";
  ScriptedModel model({});
  model.otherwise([&](const ModelRequest& request) {
    if (isChild(request)) return say("Reviewed.");
    const bool again = request.body.contains("once more");
    if (request.toolResults().size() == (again ? 1u : 0u)) return call("subagent", message);
    return say(request.body.contains("Reviewed.") ? "All done." : "I wait.");
  });
  Tarv tarv;
  tarv.useModel(model);
  writeProfile(tarv.home, ".tarv/agents", "reviewer",
               R"({"description": "Reads only", "tools": ["read_file", "grep_files"], "prompt": "replace"})",
               "You only review.\n");
  EXPECT_THAT(tarv.run({"ask", "have it reviewed"}).output, HasSubstr("All done."));

  const auto children = [&] {
    std::vector<ModelRequest> found;
    for (const ModelRequest& request : model.requests()) {
      if (isChild(request)) found.push_back(request);
    }
    return found;
  };
  EXPECT_THAT(model.request(0).body, HasSubstr("- reviewer: Reads only"));
  ASSERT_EQ(children().size(), 1u);
  EXPECT_THAT(children()[0].body, HasSubstr("You only review."));
  EXPECT_TRUE(offers(children()[0], "read_file"));
  EXPECT_FALSE(offers(children()[0], "write_file"));

  // Its profile is gone; it keeps its tools and loses the prompt.
  EXPECT_TRUE(fs::deleteTree(fs::here, tarv.home.path(".tarv/agents")));
  message = R"({"action":"message","agent":"r","message":"Again"})";
  EXPECT_EQ(tarv.run({"ask", "--resume", "last", "once more"}).status, 0);
  ASSERT_EQ(children().size(), 2u);
  EXPECT_FALSE(offers(children()[1], "write_file"));
  EXPECT_THAT(children()[1].body, Not(HasSubstr("You only review.")));
}

// The lead sees both servers, the subagent only the one that its profile leaves it.
TEST(Profiles, LeaveSubagentsCertainServers) {
  ScriptedModel model({});
  model.otherwise([](const ModelRequest& request) {
    if (request.body.contains("You are the subagent")) return say("Looked.");
    if (!request.toolResults().empty())
      return say(request.body.contains("Looked.") ? "All done." : "I wait.");
    return call("subagent", R"({"action":"message","agent":"r","message":"Look","profile":"reader"})");
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.home.write(".tarv/mcp.json",
                  R"({"mcpServers":{"docs":{"command":"true"},"files":{"command":"true"}}})");
  writeProfile(tarv.home, ".tarv/agents", "reader", R"({"description": "Reads", "mcp_servers": ["docs"]})");
  EXPECT_THAT(tarv.run({"ask", "have somebody look"}).output, HasSubstr("All done."));
  EXPECT_THAT(model.request(0).body, AllOf(HasSubstr("\\n- docs"), HasSubstr("\\n- files")));
  const auto requests = model.requests();
  const auto child = std::ranges::find_if(
      requests, [](const ModelRequest& one) { return one.body.contains("You are the subagent"); });
  ASSERT_NE(child, requests.end());
  EXPECT_THAT(child->body, AllOf(HasSubstr("\\n- docs"), Not(HasSubstr("\\n- files"))));
}

TEST(Profiles, ShapeTheSessionsOfAnEditor) {
  ScriptedModel model({});
  model.otherwise(say("Read."));
  Tarv tarv;
  tarv.useModel(model);
  writeProfile(tarv.workspace, ".tarv/agents", "reviewer",
               R"({"description": "Reads", "tools": ["read_file"]})", "You only review.\n");
  Editor client(tarv, {"--profile", "reviewer"});
  client.open();
  client.ask("session/prompt", client.prompt("look at greet.sh"));
  ASSERT_EQ(client.said(), "Read.");
  EXPECT_THAT(model.request(0).body, HasSubstr("You only review."));
  EXPECT_FALSE(offers(model.request(0), "write_file"));
}

}  // namespace
}  // namespace tarv::test::e2e
