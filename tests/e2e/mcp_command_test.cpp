// tarv mcp: servers added, approved, signed in to and removed.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/net/http.h"
#include "tests/e2e/tarv.h"
#include "tests/support/oauth_server.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Runs the tarv mcp commands as separate processes and compares what they print. The fixture's
// Tarv holds one home, one workspace and one environment for a test, so each command finds the
// configuration, approvals and logins that the ones before it left, and their order matters. mcp()
// folds a run into one string: the output of a success, or the status and errors of a failure, as
// in "2: ...". Where a test needs both the output and a failure, it calls tarv.run() itself.
class McpCommand : public testing::Test {
 protected:
  // Keeps a command from opening a browser on the machine that runs the tests. SignsInAndOut takes
  // it away again once its own xdg-open is ready.
  McpCommand() { tarv.environment["TARV_NO_OPEN_BROWSER"] = "1"; }

  // What a successful run writes; else how it failed.
  std::string mcp(std::vector<std::string> arguments) {
    // Callers leave out the leading "mcp", so {"list"} runs tarv mcp list.
    arguments.insert(arguments.begin(), "mcp");
    const Ended ended = tarv.run(std::move(arguments));
    return ended.status == 0 ? ended.output : fmt::format("{}: {}", ended.status, ended.errors);
  }

  Tarv tarv;
};

TEST_F(McpCommand, AddsListsAndRemoves) {
  EXPECT_EQ(mcp({"list"}), "No MCP servers configured. Add one with: tarv mcp add NAME URL\n");
  // The value may hold a second =, and --no-login after -- belongs to npx, so neither counts as a
  // mistake.
  EXPECT_EQ(mcp({"add", "files", "--env", "A=B=C", "--", "npx", "--no-login"}),
            "Added files to ~/.tarv/mcp.json.\n");
  // The same name may stand in both files. The entry in the home folder wins, which the list below
  // shows with its stdio transport.
  EXPECT_EQ(
      mcp({"add", "--project", "files", "https://a.example/"}),
      "Added files to .mcp.json.\nfiles is also in ~/.tarv/mcp.json; the one in ~/.tarv/mcp.json is used.\n");
  EXPECT_EQ(mcp({"list"}),
            "NAME   SOURCE            TRANSPORT  STATUS\n"
            "files  ~/.tarv/mcp.json  stdio      idle · starts on demand\n");
  const json::Value list = parsed(mcp({"list", "--json"}));
  EXPECT_EQ(text(list.find("servers")->array()->front(), "status"), "idle");
  // With the name in two files nothing is removed until one of them is chosen. After the first
  // removal a single entry is left, and the name alone is enough.
  EXPECT_EQ(mcp({"remove", "files"}),
            "2: files is in both ~/.tarv/mcp.json and .mcp.json. Add --global or --project.\n");
  EXPECT_EQ(mcp({"remove", "--global", "files"}), "Removed files from ~/.tarv/mcp.json.\n");
  EXPECT_EQ(mcp({"remove", "files"}), "Removed files from .mcp.json.\n");
  // Here the arguments are right and the file is at fault, so the status is 1 and not the 2 of a
  // wrong command line.
  tarv.home.write(".tarv/mcp.json", "{");
  EXPECT_EQ(mcp({"remove", "files"}),
            "1: Couldn't remove files from ~/.tarv/mcp.json: the file isn't valid JSON, or repeats a key; "
            "fix it by "
            "hand first.\n");
}

TEST_F(McpCommand, MistakesInTheArgumentsAreNamed) {
  // Texts that end in a line break give the whole line, the others just a part that must appear.
  // Each has to follow the status 2.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"lst"}, "'lst' isn't a tarv mcp command; did you mean list?\n"},
      {{"reload"}, "tarv mcp reload is gone"},
      {{"list", "x"}, "tarv mcp list takes no server name.\nusage: tarv mcp list [--json]\n"},
      {{"list", "--", "-h"}, "tarv mcp list takes no command after --.\n"},
      {{"show"}, "tarv mcp show needs one server NAME.\n"},
      {{"approve", "--all", "x"}, "tarv mcp approve takes a NAME or --all, not both.\n"},
      {{"add", "my.server", "https://a"}, "'my.server' can't be a server name"},
      {{"add", "s", "HTTPS://a"}, "'HTTPS://a' isn't a URL. A stdio server's command goes after --.\n"},
      {{"add", "s", "--env", "A=1", "--header", "B=2", "https://a"},
       "--env is for stdio servers and --header"},
      {{"add", "s", "--env", "=1", "--", "a"}, "--env needs KEY=VALUE.\n"},
      {{"add", "s", "--profile", "https://a"}, "tarv mcp add: --profile was removed; use --global\n"},
      {{"call", "search", " "}, "tarv mcp call search needs a QUERY.\n"},
  };
  for (const auto& [arguments, message] : cases) EXPECT_THAT(mcp(arguments), HasSubstr("2: " + message));
  // With --json the error goes to the standard output as JSON. mcp() would give the errors of a
  // failed run and drop that output.
  const Ended json = tarv.run({"mcp", "show", "--json", "--bad"});
  EXPECT_EQ(text(parsed(json.output), "error"), "unknown flag --bad");
  // -h wins over the extra x, which is a mistake without it. In the case above, -h after -- is no
  // longer a flag.
  EXPECT_THAT(mcp({"list", "-h", "x"}), HasSubstr("usage: tarv mcp list"));
}

TEST_F(McpCommand, AProjectsServersWaitForAPerson) {
  // The command is touch, so a file named started would give away that the server ran before
  // anyone approved it.
  tarv.workspace.write(".mcp.json", R"({"mcpServers":{"db":{"command":"touch","args":["started"]}}})");
  // Asked twice because mcp() gives the status but drops the output of a failed run, and the text
  // to check is in the output.
  EXPECT_THAT(mcp({"show", "db"}), HasSubstr("1: "));
  const Ended shown = tarv.run({"mcp", "show", "db"});
  EXPECT_THAT(shown.output,
              AllOf(HasSubstr("  command    touch started\n"), HasSubstr("tarv mcp approve db\n")));
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "started"));

  // With AI_AGENT set, the command counts as run by an agent, which may not approve servers.
  // Without it, the same folder's server can be approved.
  tarv.environment["AI_AGENT"] = "tarv";
  EXPECT_THAT(mcp({"approve", "--all"}), HasSubstr("1: tarv mcp approve needs a person"));
  tarv.environment.erase("AI_AGENT");
  EXPECT_EQ(mcp({"approve", "db"}), "db runs: touch started\nApproved db.\n");
  EXPECT_THAT(mcp({"list"}), HasSubstr("idle"));
  // An approval holds for what the server runs, not for its name: once the argument changes from
  // started to other, db waits again.
  tarv.workspace.write(".mcp.json", R"({"mcpServers":{"db":{"command":"touch","args":["other"]}}})");
  EXPECT_THAT(mcp({"list"}), HasSubstr("waiting for approval"));
  EXPECT_EQ(mcp({"reject", "db"}), "Rejected db. tarv won't start it in this project.\n");
  // A rejected server no longer counts as waiting, so --all finds nothing to approve.
  EXPECT_EQ(mcp({"approve", "--all"}), "1: No project servers are waiting for approval.\n");
  EXPECT_EQ(mcp({"approve", "x"}), "1: No project server named x in .mcp.json.\n");
}

// Neither what a person approves nor what the agent may read shows what variables hold.
TEST_F(McpCommand, ShowsWhichVariablesAServerGetsButNotTheirValues) {
  tarv.environment["TOKEN"] = "s3cret";
  // TOKEN is set and MORE is not, but has a default. Both must be named as variables the server
  // gets, while NODE_OPTIONS is one that the entry itself sets.
  tarv.workspace.write(".mcp.json", R"({"mcpServers":{"db":{"command":"true","args":["--key","${TOKEN}"],)"
                                    R"("env":{"NODE_OPTIONS":"${MORE:-x}"}}}})");
  EXPECT_EQ(mcp({"approve", "db"}),
            "db runs: true --key '${TOKEN}'\n  with its own NODE_OPTIONS\n  and gets your TOKEN, MORE\n"
            "Approved db.\n");
  EXPECT_THAT(tarv.run({"mcp", "show", "db"}).output, AllOf(HasSubstr("${TOKEN}"), Not(HasSubstr("s3cret"))));
  EXPECT_THAT(tarv.run({"mcp", "show", "--json", "db"}).output,
              AllOf(HasSubstr("${TOKEN}"), Not(HasSubstr("s3cret"))));
}

TEST_F(McpCommand, SignsInAndOut) {
  OAuthServer server;
  // The server is found to need a login while it is added, but with the browser turned off tarv
  // just says how to sign in.
  EXPECT_EQ(mcp({"add", "docs", server.mcpUrl()}),
            "Added docs to ~/.tarv/mcp.json.\ndocs needs a login. Sign in with: tarv mcp login docs\n");
  EXPECT_EQ(mcp({"logout", "docs"}), "docs wasn't signed in.\n");

  // Takes the browser's place and stores the address it is given. The address is written under
  // another name and then moved, so that url is complete as soon as it exists.
  tarv.home.write("xdg-open", "#!/bin/sh\nprintf %s \"$1\" > ~/url.new && mv ~/url.new ~/url\n", 0700);
  tarv.environment.erase("TARV_NO_OPEN_BROWSER");
  // No such display has to exist, as the script never opens a window. The home folder comes first
  // in PATH so that this xdg-open is found before a real one.
  tarv.environment["DISPLAY"] = ":none";
  tarv.environment["PATH"] = tarv.home.path() + ":" + tarv.environment["PATH"];
  // Plays the person at the browser. An old url is deleted first, or the wait would end with the
  // address of an earlier login. The command is started and not run to its end, because it goes on
  // waiting until the return address has been requested.
  const auto signIn = [&](std::vector<std::string> arguments) {
    (void)fs::deleteFile(tarv.home.folder(), "url");
    process::Child login = tarv.start(std::move(arguments));
    EXPECT_TRUE(within(20000, [&] { return fs::exists(tarv.home.folder(), "url"); }));
    EXPECT_TRUE(net::requestCancellable({.url = server.returnAddress(tarv.home.read("url"))}, 1 << 20));
    EXPECT_EQ(login.wait().code(), 0);
  };
  signIn({"mcp", "login", "docs"});
  EXPECT_THAT(mcp({"list"}), HasSubstr("idle · saved login\n"));
  EXPECT_EQ(mcp({"logout", "docs"}), "Signed out of docs.\n");
  // Signing out also revokes the login at the server. The removal at the end does it a second
  // time, which makes 2.
  EXPECT_EQ(server.revoked().size(), 1u);
  EXPECT_THAT(mcp({"list"}), Not(HasSubstr("saved login")));

  ASSERT_THAT(mcp({"remove", "docs"}), HasSubstr("Removed docs"));
  tarv.environment["TOKEN"] = "x";
  // Two servers for which login must refuse: one has its token from a variable, the other names a
  // variable for its client secret that isn't set.
  tarv.home.write(
      ".tarv/mcp.json",
      R"({"mcpServers":{"own":{"type":"http","url":"https://a.example/","bearer_token_env":"TOKEN"},)"
      R"("docs":{"type":"http","url":"https://a.example/",)"
      R"("oauth":{"client_id":"a","client_secret_env":"NOT_SET"}}}})");
  EXPECT_EQ(mcp({"login", "own"}), "1: own uses the token in $TOKEN, so a login would have no effect.\n");
  EXPECT_EQ(mcp({"login", "docs"}), "1: docs needs $NOT_SET.\n");
  tarv.home.write(".tarv/mcp.json", "{}");
  // Now that a browser can be opened, add signs in by itself and no separate login is needed.
  signIn({"mcp", "add", "docs", server.mcpUrl()});
  EXPECT_EQ(mcp({"remove", "docs"}), "Removed docs from ~/.tarv/mcp.json, and deleted its login.\n");
  EXPECT_EQ(server.revoked().size(), 2u);
}

}  // namespace
}  // namespace tarv::test::e2e
