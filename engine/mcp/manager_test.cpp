/*
 * Runs the manager against real child processes: a scripted server program whose arguments, its
 * manners, make it old-fashioned, silent or unwilling to end. Most tests build a Session, which
 * owns a manager, and send calls through the same findTool and callTool steps. They then check the
 * result together with the state a server is in, since much of what is promised is about when a
 * server runs. Several tests measure time, with bounds wide enough to tell one wait from two.
 */
#include "engine/mcp/manager.h"

#include <gmock/gmock.h>

#include "engine/base/system/clock.h"
#include "engine/mcp/tools/call_tool.h"
#include "engine/mcp/tools/search.h"
#include "native/folders.h"

namespace tarv {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The program that stands beside this one.
McpServerConfig scripted(std::vector<std::string> manners = {}, std::string name = "s") {
  // Keeps the folder of the test program and puts the server's name in it: "/x/tests" becomes
  // "/x/scripted-mcp-server".
  const std::string own = native::ownExecutable();
  McpServerConfig config{.name = std::move(name)};
  config.command = own.substr(0, own.rfind('/')) + "/scripted-mcp-server";
  config.args = std::move(manners);
  return config;
}

struct Session {
  explicit Session(std::vector<McpServerConfig> servers, McpManager::Setup more = {})
      : manager([&] {
          // The setup is completed inside the initializer because the manager holds a mutex and
          // can't be moved into place afterwards.
          more.servers = std::move(servers);
          more.workspace = more.userHome = "/";
          return std::move(more);
        }()) {}

  // A missing tool or a failed call is recorded and gives an empty result, so the test goes on to
  // its next check. Calls that are meant to fail with an error must use callTool directly.
  McpCallResult call(std::string_view tool, std::string_view arguments = "{}", McpCallOptions options = {}) {
    const auto found = manager.findTool(tool, {});
    EXPECT_TRUE(found) << tool;
    if (!found) return {};
    auto result = mcp_tools::callTool(*found, arguments, options);
    EXPECT_TRUE(result);
    return result ? std::move(*result) : McpCallResult();
  }

  McpManager manager;
};

using Kind = McpCallResult::Kind;

// However a server wants to be greeted, its tools are there; and none runs before it is needed.
TEST(McpManager, SpeaksWithServersOfAllAges) {
  for (const char* manner : {"older", "modern", "strict", "wordy"}) {
    Session session({scripted({manner})});
    EXPECT_EQ(session.manager.status()[0].state, McpServerState::idle);
    // The count goes in as the text "5" and comes back as the number 5. The echoed arguments are
    // JSON inside a JSON string, hence the escaped quotes expected below.
    const auto result = session.call("mcp_s_echo", R"({"count":"5","text":"hé"})");
    EXPECT_EQ(result.kind, Kind::done) << manner;
    EXPECT_EQ(result.text, R"({"server":"s","tool":"mcp_s_echo","result":{"content":[{"type":"text","text":)"
                           R"("{\"count\":5,\"text\":\"hé\"}"}]}})")
        << manner;
    EXPECT_EQ(session.manager.status()[0].state, McpServerState::ready);
    EXPECT_EQ(session.manager.servers()[0]->instructions(), "Be kind.");
  }
}

TEST(McpManager, LeavesServersAloneWhoseConfigurationStays) {
  McpServerConfig other = scripted(), third = scripted();
  other.name = "other";
  third.name = "third";
  Session session({scripted(), other});
  session.call("mcp_s_echo");
  session.call("mcp_other_echo");
  // The pointer is used after `use` has dropped the server, which works because the manager keeps
  // the object.
  mcp::Server* gone = session.manager.find("s");
  session.manager.use({third, other});
  ASSERT_EQ(session.manager.status().size(), 2u);
  // The status follows the order of the new list: "third" is new and has not started, while
  // "other" is still ready and so was not restarted.
  EXPECT_EQ(session.manager.status()[0].state, McpServerState::idle);
  EXPECT_EQ(session.manager.status()[1].state, McpServerState::ready);
  EXPECT_FALSE(session.manager.findTool("mcp_s_echo", {}));
  EXPECT_EQ(gone->status().state, McpServerState::idle);  // for calls that still know it
  EXPECT_EQ(session.call("mcp_third_echo").kind, Kind::done);
}

TEST(McpManager, TellsWhatBecameOfACall) {
  Session session({scripted()});
  EXPECT_THAT(session.call("mcp_s_fail").text, HasSubstr("no such thing"));
  EXPECT_EQ(session.call("mcp_s_fail").kind, Kind::failed);
  // Unlike a tool that reports a failure, a server that dies leaves it open whether the tool has
  // run, so the kind differs and the text says so.
  const auto died = session.call("mcp_s_die");
  EXPECT_EQ(died.kind, Kind::notDone);
  EXPECT_EQ(died.text,
            "MCP server 's' ended the call: its process exited with code 3. The tool may have run.");
  // The next call finds it running again.
  EXPECT_EQ(session.call("mcp_s_echo").kind, Kind::done);
  EXPECT_THAT(session.call("mcp_s_huge").text,
              HasSubstr("its reply was larger than tarv reads in one message"));
  // The image travels apart from the text, which mentions it but must not hold its data.
  const auto picture = session.call("mcp_s_picture");
  ASSERT_EQ(picture.images.size(), 1u);
  EXPECT_THAT(picture.text, AllOf(HasSubstr("a dot"), HasSubstr("image content"), Not(HasSubstr("iVBOR"))));
}

TEST(McpManager, GivesServersOnlyWhatIsTheirs) {
  McpServerConfig config = scripted();
  // Configured variables are passed on beside the few that commandOf takes from the engine's
  // environment, PATH among them.
  config.env = {{"API_KEY", "x"}};
  Session session({config});
  const auto result = session.call("mcp_s_environment");
  EXPECT_THAT(result.text, AllOf(HasSubstr("API_KEY"), HasSubstr("PATH")));
  for (const auto& [name, value] : env::all()) {
    if (name.starts_with("TARV") || name == "PWD") {
      // The blank behind the name keeps it from matching the beginning of a longer one.
      EXPECT_THAT(result.text, Not(HasSubstr(name + " ")));
    }
  }
}

TEST(McpManager, FollowsAndEndsCalls) {
  Session session({scripted()});
  std::vector<std::string> steps;
  McpCallOptions options;
  options.watch.progress = [&](const mcp::Progress& progress) { steps.push_back(progress.message); };
  EXPECT_THAT(session.call("mcp_s_sleep", R"({"count":3})", options).text, HasSubstr("rested"));
  EXPECT_THAT(steps, testing::Contains("step 1"));

  CancelSource cancel;
  // Cancelling from within the progress callback makes sure that the call is under way when it is
  // cancelled.
  options.watch.progress = [&](const mcp::Progress&) { cancel.cancel(); };
  options.cancel = cancel.token();
  const auto found = session.manager.findTool("mcp_s_sleep", {});
  ASSERT_TRUE(found);
  // Session::call expects success, so the error is read from callTool itself.
  EXPECT_EQ(mcp_tools::callTool(*found, "{}", options).error(), Error::Cancelled);
}

TEST(McpManager, AsksTheUserForAServer) {
  // asksForms makes the manager announce the ability to the server; the answer itself comes from
  // options.watch.ask.
  Session session({scripted()}, {.asksForms = true});
  McpCallOptions options;
  options.watch.ask = [](const json::Value& params, const CancelToken&) -> Result<std::string> {
    EXPECT_EQ(json::textMember(params, "message"), "Which name?");
    return R"({"action":"accept","content":{"name":"Ada"}})";
  };
  EXPECT_THAT(session.call("mcp_s_ask", "{}", options).text, HasSubstr("Ada"));
  // Without a callback for this call the server is refused, although the session announced forms.
  EXPECT_THAT(session.call("mcp_s_ask").text, HasSubstr("Unsupported elicitation"));
}

TEST(McpManager, ReadsLongAndChangingLists) {
  Session session({scripted({"many"}, "many"), scripted()});
  // Tools count from 0, so this is the last of 2000 and is found only if the whole list was read.
  ASSERT_TRUE(session.manager.findTool("mcp_many_tool_1999", {}));
  EXPECT_EQ(session.manager.status()[0].tools, 2000u);
  // The name can't belong to "s", so looking for it must not start that server.
  EXPECT_EQ(session.manager.status()[1].state, McpServerState::idle);
  EXPECT_FALSE(session.manager.findTool("mcp_s_new", {}));
  // The tool adds "mcp_s_new" while the server runs. The lookup before it fails and the one after
  // it succeeds, so a list once read is not kept for good.
  session.call("mcp_s_grow");
  EXPECT_TRUE(session.manager.findTool("mcp_s_new", {}));
}

TEST(McpManager, SaysWhyAServerIsOfNoUse) {
  McpServerConfig mute = scripted({"mute"}, "mute");
  // Keeps the wait for the silent server short.
  mute.startupTimeoutMs = 300;
  McpServerConfig missing{.name = "missing", .command = "no-such-program"};
  McpServerConfig off = scripted({}, "off");
  off.enabled = false;
  McpServerConfig foreign = scripted({}, "foreign");
  // The approval is left at its default, which must not count as approved.
  foreign.source = McpConfigSource::project;
  Session session({mute, missing, off, foreign});
  // Asks the server itself, because findTool would only say that there is no such tool. The first
  // two reasons come from an attempt to start, the other two from the configuration alone.
  const auto why = [&](std::size_t at) { return session.manager.servers()[at]->tools({}).error(); };
  EXPECT_EQ(why(0), "it stopped answering while starting");
  EXPECT_EQ(why(1), "its command was not found");
  EXPECT_EQ(why(2), "the server is disabled");
  EXPECT_EQ(why(3), "the project server is waiting for approval");
}

TEST(McpManager, WaitsForASlowServerOnce) {
  Session session({scripted({"mute"}, "mute"), scripted()});
  const auto servers = session.manager.servers();
  // With this server loaded beforehand, only the silent one can use up time below.
  ASSERT_TRUE(servers[1]->tools({}));
  const auto load = [&] {
    const auto began = clock::monotonicMs();
    session.manager.loadToolsWithin(std::chrono::seconds(2), servers, {});
    return clock::monotonicMs() - began;
  };
  // The first round waits the full two seconds, with 100 ms of slack. The second must come back
  // sooner, although the silent server is still connecting: it was waited for once and was not
  // given up.
  EXPECT_GE(load(), 1900);
  EXPECT_LT(load(), 1500);
  EXPECT_EQ(servers[0]->status().state, McpServerState::connecting);
}

// What doesn't fit on a page of the search comes on the next one.
TEST(McpManager, LosesNoToolBetweenPages) {
  Session session({scripted({"many"}, "many")});
  const ContextLimitTable limits = contextLimits::defaults();
  McpSearchRequest request{.words = {}, .server = "many", .limit = 20, .cursor = {}};
  // Each call fetches one page and leaves its cursor in `request`, so the next call goes on from
  // there.
  const auto next = [&](std::size_t bytes) {
    const auto page = mcp_tools::search(session.manager, request,
                                        {.limits = limits, .resultBytes = bytes, .allowed = {}}, {});
    const json::Value found = *json::parse(page.value().json);
    request.cursor = json::textMember(found, "next_cursor");
    std::vector<std::string> names;
    for (const json::Value& tool : *found.find("tools")->array())
      names.emplace_back(json::textMember(tool, "name"));
    return names;
  };
  // A megabyte holds all 20 tools on one page, the order to compare with. With the cursor cleared,
  // the same search is then repeated in pages of 1000 bytes.
  const std::vector<std::string> whole = next(1u << 20);
  ASSERT_EQ(whole.size(), 20u);
  request.cursor.clear();
  std::vector<std::string> pieces;
  while (pieces.size() < whole.size()) std::ranges::copy(next(1000), std::back_inserter(pieces));
  // The last small page may reach beyond the 20 tools compared.
  pieces.resize(whole.size());
  EXPECT_EQ(pieces, whole);
}

TEST(McpManager, WritesArgumentsOnOneLine) {
  Session session({scripted()});
  // Over stdio a message ends at a line break, so breaks between the arguments' members must be
  // gone before they are sent.
  EXPECT_THAT(session.call("mcp_s_echo", "{\n  \"text\": \"a\"\n}").text, HasSubstr(R"({\"text\":\"a\"})"));
}

// And starts them again with what they had listed before.
TEST(McpManager, StopsServersThatNobodyNeeds) {
  ::setenv("TARV_TEST_MCP_IDLE_MS", "100", 1);
  {
    // The variable has to be set before the first call, since the watching thread reads it once
    // when it starts. The inner block ends the session before the variable is removed.
    Session session({scripted()});
    session.call("mcp_s_echo");
    const auto state = [&] { return session.manager.status()[0].state; };
    // Looks every 20 ms and gives up after 500 rounds, about 10 seconds.
    for (int i = 0; i < 500 && state() != McpServerState::idle; ++i) clock::sleepMs(20);
    EXPECT_EQ(state(), McpServerState::idle);
    EXPECT_TRUE(session.manager.findTool("mcp_s_echo", {}));
    // The tool was found in the list from before, so looking it up didn't start the server; only
    // the call below does.
    EXPECT_EQ(state(), McpServerState::idle);
    EXPECT_EQ(session.call("mcp_s_echo").kind, Kind::done);
  }
  ::unsetenv("TARV_TEST_MCP_IDLE_MS");
}

TEST(McpManager, EndsServersThatDoNotEndThemselves) {
  const auto began = clock::monotonicMs();
  {
    // Both servers ignore the request to end, so leaving this block takes up the manager's
    // deadline of 3.5 seconds. If each were waited for in turn, that would be 7 seconds and above
    // the limit below.
    Session session({scripted({"deaf"}, "a"), scripted({"deaf"}, "b")});
    session.call("mcp_a_echo");
    session.call("mcp_b_echo");
  }
  EXPECT_LT(clock::monotonicMs() - began, 6000);
}

}  // namespace
}  // namespace tarv
