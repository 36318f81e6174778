// MCP servers as people run them. tests/mcp/run installs them and starts this with their folder.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/system/env.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;

// Runs MCP servers installed from npm under tarv and checks that what their tools return reaches
// the model. The first test works through a table of Use entries over stdio: each becomes one
// scripted toolbox call and one expected result, so the order of the table ties them together. The
// second starts one of these servers itself, waits until it answers, and reaches it by its
// address. Both are skipped unless TARV_TEST_MCP_SERVERS names the folder of the server programs.
struct Use {
  const char* server;
  std::vector<std::string> arguments;
  std::string call;  // toolbox arguments
  testing::Matcher<std::string> result;
};

TEST(McpServers, FromNpmWorkUnchanged) {
  const auto folder = env::get("TARV_TEST_MCP_SERVERS");
  if (!folder) GTEST_SKIP() << "see tests/mcp/run";
  Tarv tarv;
  tarv.workspace.write("poem.txt", "The wind is up.");
  // In the get-sum entry, a is sent as text and b as a number, and the sum must still be 5. Most
  // entries run a tool; the one with search looks for tools instead.
  const std::vector<Use> uses = {
      {"everything",
       {},
       R"({"run":"mcp_everything_echo","arguments":{"message":"hi"}})",
       HasSubstr("Echo: hi")},
      {"everything", {}, R"({"run":"mcp_everything_get-sum","arguments":{"a":"2","b":3}})", HasSubstr("5")},
      {"everything", {}, R"({"run":"mcp_everything_get-tiny-image"})", HasSubstr("image content")},
      {"everything",
       {},
       R"({"run":"mcp_everything_trigger-long-running-operation","arguments":{"duration":1,"steps":2}})",
       HasSubstr("completed")},
      {"everything",
       {},
       R"({"search":"","server":"everything","limit":20})",
       HasSubstr("mcp_everything_echo")},
      {"filesystem",
       {tarv.workspace.path()},
       fmt::format(R"({{"run":"mcp_filesystem_read_text_file","arguments":{{"path":"{}/poem.txt"}}}})",
                   tarv.workspace.path()),
       HasSubstr("The wind is up.")},
      {"memory", {}, R"({"run":"mcp_memory_read_graph"})", HasSubstr("entities")},
      {"sequential-thinking",
       {},
       R"({"run":"mcp_sequential-thinking_sequentialthinking","arguments":{"thought":"a","nextThoughtNeeded":false,)"
       R"("thoughtNumber":1,"totalThoughts":1}})",
       HasSubstr("thoughtHistoryLength")},
  };
  json::Object servers;
  ScriptedModel model({});
  for (const Use& use : uses) {
    json::Array arguments(use.arguments.begin(), use.arguments.end());
    json::Value entry = json::Object{{"command", fmt::format("{}/mcp-server-{}", *folder, use.server)},
                                     {"args", std::move(arguments)}};
    // A server used by several entries is configured once, with the arguments of its first entry.
    // "everything" stands in five entries and gives one member.
    if (std::ranges::find(servers, use.server, &json::Member::key) == servers.end())
      servers.push_back({use.server, std::move(entry)});
    // The calls are queued in the order of the table, so result i belongs to entry i.
    model.add(call("toolbox", use.call));
  }
  model.add(say("Done."));
  tarv.useModel(model);
  tarv.home.write(".tarv/mcp.json", json::toText(json::Object{{"mcpServers", std::move(servers)}}));
  // One run has to start four servers and wait for an operation that takes time.
  tarv.timeoutMs = 120'000;
  const Ended ended = tarv.run({"ask", "--full-access", "use them all"});
  EXPECT_EQ(ended.status, 0) << ended.errors;
  // Request 0 carries just the prompt, and each call adds one result to the next request. With 8
  // entries, request 8 is the one that holds all 8 results.
  const std::vector<std::string> results = model.request(uses.size()).toolResults();
  // Ends the test on a wrong count, since the loop below reads results by the index of uses.
  ASSERT_EQ(results.size(), uses.size());
  for (std::size_t i = 0; i < uses.size(); ++i) EXPECT_THAT(results[i], uses[i].result) << uses[i].call;
}

// The same server behind an address.
TEST(McpServers, FromNpmWorkOverHttp) {
  const auto folder = env::get("TARV_TEST_MCP_SERVERS");
  if (!folder) GTEST_SKIP() << "see tests/mcp/run";
  // The temporary server ends with this statement. Its port number was free a moment ago, and the
  // real server is told to take it.
  const int port = LoopbackServer([](Connection&) {}).port();  // free again
  // The child gets this map as its environment, so PORT is added to a copy of the present one and
  // the rest, such as PATH, is kept.
  env::Map variables = env::all();
  variables["PORT"] = std::to_string(port);
  const auto server =
      process::startChild({.arguments = {std::string(*folder) + "/mcp-server-everything", "streamableHttp"},
                           .environment = variables,
                           .output = process::Stream::ignore,
                           .errorOutput = process::Stream::ignore});
  ASSERT_TRUE(server);
  // Without -f, curl succeeds on an HTTP error too, so any answer at the root address shows that
  // the server listens. Calls sent before that could fail just because it is still starting.
  ASSERT_TRUE(within(60'000, [&] {
    return shell({"curl -s -o /dev/null \"$0\" && echo up", fmt::format("http://127.0.0.1:{}/", port)}) ==
           "up\n";
  }));
  ScriptedModel model(
      {call("toolbox", R"({"run":"mcp_far_echo","arguments":{"message":"hi"}})"),
       call("toolbox",
            R"({"run":"mcp_far_trigger-long-running-operation","arguments":{"duration":1,"steps":2}})"),
       say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.home.write(
      ".tarv/mcp.json",
      fmt::format(R"({{"mcpServers":{{"far":{{"type":"http","url":"http://127.0.0.1:{}/mcp"}}}}}})", port));
  tarv.timeoutMs = 60'000;
  EXPECT_EQ(tarv.run({"ask", "--full-access", "use it"}).status, 0);
  // The third request follows both calls and so carries both results, in the order of the calls.
  const std::vector<std::string> results = model.request(2).toolResults();
  ASSERT_EQ(results.size(), 2u);
  EXPECT_THAT(results[0], HasSubstr("Echo: hi"));
  EXPECT_THAT(results[1], HasSubstr("completed"));
}

}  // namespace
}  // namespace tarv::test::e2e
