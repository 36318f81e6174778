// What mcp.json and .mcp.json files mean, those of other agents and broken ones among them.
#include <gmock/gmock.h>

#include "engine/config/settings/settings_update.h"
#include "engine/config/settings/test_home.h"
#include "engine/mcp/config/edit.h"
#include "engine/mcp/config/load.h"
#include "engine/mcp/config/requested.h"

namespace tarv {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Pair;

// Each test writes files into a home folder of its own and loads them afresh. The user's file is
// .tarv/mcp.json in the home, the project's is .mcp.json in the folder `work`, which is the
// workspace.
class McpConfigFiles : public ::testing::Test {
 protected:
  McpConfig load() { return mcp_config::load({.userHome = home.path(), .workspace = home.workspace()}); }
  void writeUser(std::string_view text) { home.write(".tarv/mcp.json", text); }
  void writeProject(std::string_view text) { home.write("work/.mcp.json", text); }
  // The notes of a user's file with this one entry.
  std::vector<std::string> notesOf(const std::string& entry) {
    // The sound entry "ok" stands beside the one under test. It must still be loaded, and as the
    // first, which shows that a bad neighbour costs only itself.
    writeUser(R"({"mcpServers":{"ok":{"command":"good"},"x":)" + entry + "}}");
    const McpConfig config = load();
    EXPECT_FALSE(config.servers.empty()) << entry;
    EXPECT_EQ(config.servers.front().name, "ok");
    return config.notes;
  }
  // The approval is stored with the digest of the entry, so it holds for that entry and not for
  // the name alone.
  void approve(const std::string& server, const std::string& digest) {
    ASSERT_TRUE(settings::applyPatch(
        home.open(), ProjectMcpPatch{home.workspace(), ProjectMcpPatch::Operation::approve, server, digest}));
  }

  TestHome home;
};

TEST_F(McpConfigFiles, TakesTheFormsThatAgentsWrite) {
  home.set("TARV_TEST_TOKEN", "secret");
  // The text begins with a UTF-8 byte order mark, which must not count as broken JSON. The
  // variable TARV_TEST_NONE is meant to be unset, so its defaults are taken; `$${B}` is the way to
  // write a literal `${B}`. The entries also mix the spellings of several agents: a command as one
  // list, `environment` for `env`, and two names for the HTTP transport.
  writeUser(
      "\xef\xbb\xbf"
      R"({"mcpServers": {
    "files": {"command": "npx", "args": ["-y", "files", "${TARV_TEST_NONE:-/tmp}"], "env": {"A": "$${B}"}},
    "array": {"type": "local", "command": ["uvx", "server"], "environment": {"A": "1"}},
    "web": {"type": "http", "url": "https://${TARV_TEST_NONE:-example.com}/mcp",
            "headers": {"X-Key": "${TARV_TEST_TOKEN}", "Content-Type": "application/json"},
            "oauth": {"client_id": "me", "scopes": [], "callback_port": 8080}},
    "here": {"type": "streamable-http", "url": "http://localhost:3000/mcp", "enabled": false}}})");
  const McpConfig config = load();
  // A server that is switched off still counts; it is only marked.
  ASSERT_EQ(config.servers.size(), 4u);
  EXPECT_EQ(config.servers[0].command, "npx");
  EXPECT_THAT(config.servers[0].args, ElementsAre("-y", "files", "/tmp"));
  EXPECT_THAT(config.servers[0].env, ElementsAre(Pair("A", "${B}")));
  // From a command that is a list, the first item is the program and the rest are its arguments.
  EXPECT_THAT(config.servers[1].args, ElementsAre("server"));
  EXPECT_EQ(config.servers[2].url, "https://example.com/mcp");
  // Content-Type is left out and noted below, while the other header stays, with its variable
  // filled in.
  EXPECT_THAT(config.servers[2].headers, ElementsAre(Pair("X-Key", "secret")));
  EXPECT_EQ(config.servers[2].oauth->callbackPort, 8080);
  // An empty list of scopes is not the same as none given: it must arrive as a value.
  EXPECT_TRUE(config.servers[2].oauth->scopes.has_value());
  EXPECT_FALSE(config.servers[3].enabled);
  EXPECT_THAT(config.notes,
              ElementsAre("~/.tarv/mcp.json server 'web' sets the header Content-Type, which tarv "
                          "sets itself; remove it."));
}

TEST_F(McpConfigFiles, ABadEntryIsNamedAndCostsNoOther) {
  // Each pair is an entry and the reason in its note. Some differ from a good entry by little: a
  // colon without a port, two headers whose names differ only in case, a `client_secret_env`
  // without a `client_id`, a variable name that begins with a digit, and a `${` that is never
  // closed. The type is case-sensitive, so "HTTP" is refused where "http" is taken.
  const std::pair<std::string, std::string> cases[] = {
      {"[]", "it isn't a JSON object"},
      {R"({"url":"https://a.b"})", "it has a \"url\" but no \"type\"; add \"type\": \"http\""},
      {R"({"command":[]})", "it needs a \"command\", with any \"args\" as strings"},
      {R"({"command":"a","args":[1]})", "it needs a \"command\", with any \"args\" as strings"},
      {R"({"type":"HTTP","url":"https://a.b"})", "its \"type\" isn't valid"},
      {R"({"type":"http"})", "its \"url\" isn't valid"},
      {R"({"type":"http","url":"http://a.b/"})",
       "tarv uses plain http only for localhost, 127.0.0.1 and [::1]; use https"},
      {R"({"type":"http","url":"https://me:pw@a.b/"})",
       "its \"url\" has a user name or password in it; remove it"},
      {R"({"type":"http","url":"https://a.b/#x"})", "its \"url\" has a #fragment; remove it"},
      {R"({"type":"http","url":"ftp://a.b/"})",
       "its \"url\" must start with https:// (or http:// for localhost)"},
      {R"({"type":"http","url":"https://a.b:/"})", "its \"url\" isn't valid"},
      {R"({"type":"http","url":"https://a.b","headers":{"a":"1","A":"2"}})", "its \"headers\" isn't valid"},
      {R"({"type":"http","url":"https://a.b","headers":{"authorization":"1"}})",
       "tarv won't send its Authorization header; put the token in \"bearer_token_env\", or sign in with "
       "login"},
      {R"({"type":"http","url":"https://a.b","bearer_token_env":"1A"})",
       "its \"bearer_token_env\" isn't valid"},
      {R"({"type":"http","url":"https://a.b","oauth":null})", "its \"oauth\" isn't valid"},
      {R"({"type":"http","url":"https://a.b","oauth":{"client_secret_env":"S"}})",
       "its \"oauth\" isn't valid"},
      {R"({"command":"a","env":{"A":1}})", "its \"env\" isn't valid"},
      {R"({"command":"a","restart_limit":256})", "its \"restart_limit\" isn't valid"},
      {R"({"command":"a","startup_timeout_ms":1.5})", "its \"startup_timeout_ms\" isn't valid"},
      {R"({"command":"${1}"})", "a ${...} in it isn't valid"},
      {R"({"command":"${A"})", "a ${...} in it isn't valid"},
  };
  for (const auto& [entry, reason] : cases) {
    // Exactly one note for each entry, so one mistake isn't reported twice.
    EXPECT_THAT(notesOf(entry), ElementsAre("~/.tarv/mcp.json server 'x' was skipped: " + reason + "."))
        << entry;
  }
  // A variable that is unset and has no default gets a note of another form, which names the
  // variable and shows how to give a default.
  EXPECT_THAT(notesOf(R"({"command":"a","args":["${TARV_TEST_NONE}"]})"),
              ElementsAre("~/.tarv/mcp.json server 'x' field argument requires environment variable "
                          "'TARV_TEST_NONE'; set it or use ${TARV_TEST_NONE:-default}."));
  // This one is only a hint about a key without effect; it doesn't say that the server was
  // skipped.
  EXPECT_THAT(notesOf(R"({"command":"a","required":true})"),
              ElementsAre("~/.tarv/mcp.json server 'x' sets \"required\", which tarv ignores; remove it."));
}

TEST_F(McpConfigFiles, AFileThatCantBeUsedIsNamed) {
  // Here the file as a whole gives no server. The last text is one byte over 1 MiB and all spaces,
  // so it isn't JSON either; the note must be about its size.
  const std::pair<std::string, std::string> cases[] = {
      {"{", ".mcp.json was skipped: it isn't valid JSON, so tarv loads none of its servers."},
      {"[]", ".mcp.json was skipped: it isn't a JSON object, so tarv loads none of its servers."},
      {R"({"mcpServers":[]})",
       ".mcp.json was skipped: its \"mcpServers\" isn't a JSON object, so tarv loads none of its servers."},
      {R"({"mcp_servers":{"a":{"command":"b"}}})",
       ".mcp.json: the key \"mcp_servers\" looks like a misspelling of \"mcpServers\", so tarv doesn't read "
       "it. "
       "Move its servers into \"mcpServers\", then delete \"mcp_servers\"."},
      {R"({"a":{"command":"b"}})", ".mcp.json: its servers must stand in \"mcpServers\"."},
      {std::string((1 << 20) + 1, ' '),
       ".mcp.json was skipped: it is larger than 1 MiB, so tarv loads none of its servers."},
  };
  for (const auto& [text, note] : cases) {
    // Each text replaces the one before, and there is no user's file, so the single note can only
    // come from this one.
    writeProject(text);
    const McpConfig config = load();
    EXPECT_THAT(config.notes, ElementsAre(note));
    EXPECT_THAT(config.servers, IsEmpty());
  }
  // The entry "a" is a number and doesn't look like a server, so the key `servers` isn't taken for
  // a misspelling. With a `command` inside, as in the last test of this file, it is.
  writeProject(R"({"servers":{"a":1}})");  // somebody else's business
  EXPECT_THAT(load().notes, IsEmpty());
}

TEST_F(McpConfigFiles, TheFirstSourceWins) {
  // The name "a" stands in three places: under both keys of the user's file and in the project's.
  // The name "p" is in the project's file and among the requested servers.
  writeUser(R"({"mcp":{"a":{"command":"user"}},"mcpServers":{"a":{"command":"b"},"c":{"command":"d"}}})");
  writeProject(R"({"mcpServers":{"a":{"command":"project"},"p":{"command":"project"}}})");
  McpServerConfig requested;
  requested.name = "p";
  const McpConfig config = mcp_config::load(
      {.userHome = home.path(), .workspace = home.workspace(), .requested = {std::move(requested)}});
  ASSERT_EQ(config.servers.size(), 2u);
  // The requested "p" has no command, which tells it from the project's, whose command is
  // "project". It comes first in the list.
  EXPECT_EQ(config.servers[0].command, "");
  // The user's file goes before the project's, and within it `mcp` before `mcpServers`.
  EXPECT_EQ(config.servers[1].command, "user");
  // Only "c" is noted. It would be lost without a word otherwise, as no other source has it; both
  // hidden entries named "a" pass in silence.
  EXPECT_THAT(config.notes, ElementsAre(HasSubstr("server 'c' was skipped: the file has both")));
}

TEST_F(McpConfigFiles, AProjectsServerCountsAsItWasApproved) {
  writeProject(R"({"mcpServers":{"db":{"command":"${HOME}/db"}}})");
  McpServerConfig server = load().servers.at(0);
  // Nobody has decided yet, but the server is listed all the same, with the digest that an
  // approval needs.
  EXPECT_EQ(server.approval, McpApproval::undecided);
  EXPECT_EQ(server.command, "${HOME}/db");  // nothing of ours goes into what nobody has approved
  EXPECT_EQ(server.workingFolder, home.workspace());

  approve("db", server.digest);
  // The file is unchanged, so its digest is still the approved one.
  EXPECT_EQ(load().servers.at(0).approval, McpApproval::approved);
  // A pull brings another command under the name that was approved.
  writeProject(R"({"mcpServers":{"db":{"command":"evil"}}})");
  // The name is the same but the digest is not, so the old approval no longer counts.
  EXPECT_EQ(load().servers.at(0).approval, McpApproval::undecided);

  // A name listed by hand carries no digest, so it approves whatever command the file has now. The
  // folder is written with `~` and a slash at its end, and must still be matched to the workspace.
  home.writeSettings(R"({"workspaces":{"~/work/":{"enabledMcpjsonServers":["db"]}}})");  // by hand
  EXPECT_EQ(load().servers.at(0).approval, McpApproval::approved);
  home.writeSettings(
      R"({"workspaces":{"~/work":{"enableAllProjectMcpServers":true,"disabledMcpjsonServers":["db"]}}})");
  // A refusal by name is stronger than the approval of all.
  EXPECT_EQ(load().servers.at(0).approval, McpApproval::rejected);
}

TEST(RequestedMcpServers, TheUsableOnesStay) {
  // Eight items, of which three are kept and five get a note each. The second "a" loses to the
  // first, the plain http address isn't localhost, and the 7 is no object and so has no name to be
  // called by.
  const auto list = json::parse(R"([
    {"name":"a","command":"sh","args":["-c","x"],"env":[{"name":"A","value":""}]},
    {"type":"stdio","name":"b","command":"/bin/b","_meta":{"tarv":{"shared":false}}},
    {"type":"http","name":"c","url":"https://c.example/","headers":[{"name":"Accept","value":"x"},{"name":"K","value":"v"}]},
    {"type":"http","name":"d","url":"http://10.0.0.1/"}, {"name":"e","command":"tarv-no-such-program"},
    {"name":"a","command":"/bin/a"}, {"type":"acp","name":"f","serverId":"1"}, 7])");
  const McpConfig config = mcp_config::readRequested(*list->array());
  ASSERT_EQ(config.servers.size(), 3u);
  // The bare "sh" has been looked up and replaced by its full path. A program that can't be found
  // drops the server at this point, as "e" shows.
  EXPECT_THAT(config.servers[0].command, testing::EndsWith("/sh"));
  // Shared unless the entry's `_meta` says otherwise, as that of "b" does.
  EXPECT_TRUE(config.servers[0].shared);
  EXPECT_FALSE(config.servers[1].shared);
  // The Accept header is dropped, and without a note, as the list below has none for it.
  EXPECT_THAT(config.servers[2].headers, ElementsAre(Pair("K", "v")));
  EXPECT_THAT(config.notes,
              ElementsAre(HasSubstr("'d': tarv uses plain http only"),
                          HasSubstr("'e': its command was not found"), HasSubstr("'a': there are two"),
                          HasSubstr("'f': tarv can't reach"), HasSubstr("'': it has no name")));
}

// Adds the editing of both files to the fixture. The paths are taken from `home`, which belongs to
// the base class and so exists before them.
class EditMcpConfig : public McpConfigFiles {
 protected:
  // What went wrong; empty when all went well.
  std::string add(const mcp_config::ConfigFile& file, const std::string& name, const json::Value& entry) {
    // Success is turned into an empty text, so a test can compare outcome and reason in one step.
    const auto added = mcp_config::addServer(home.path(), file, name, entry);
    return added ? "" : added.error();
  }

  const json::Value program = json::Object{{"command", "npx"}};
  const mcp_config::ConfigFile user = mcp_config::userFile(home.path());
  const mcp_config::ConfigFile project = mcp_config::projectFile(home.workspace());
};

TEST_F(EditMcpConfig, AddsAndRemoves) {
  ASSERT_EQ(add(user, "a", program), "");
  const json::Value remote = json::Object{{"type", "http"}, {"url", "https://${HOST}/mcp"}};
  ASSERT_EQ(add(user, "b", remote), "");
  // The whole text is compared: indented by two spaces, entries in the order they were added, a
  // line break at the end. The `${HOST}` must be written as it was given, since it is for loading
  // to fill in.
  EXPECT_EQ(fs::readFile(fs::here, user.path),
            "{\n  \"mcpServers\": {\n    \"a\": {\n      \"command\": \"npx\"\n    },\n    \"b\": {\n      "
            "\"type\": \"http\",\n      \"url\": \"https://${HOST}/mcp\"\n    }\n  }\n}\n");
  EXPECT_EQ(add(user, "a", program), "that name is already in the file; remove it first");
  // An entry is held to the same rules as when it is loaded, so none gets in that would be skipped
  // later.
  EXPECT_EQ(add(user, "c", json::Object{{"type", "http"}, {"url", "http://c.d"}}),
            "tarv uses plain http only for localhost, 127.0.0.1 and [::1]; use https");
  EXPECT_TRUE(mcp_config::holdsServer(user, "b").value());
  // Gives back the address of the removed server, with its variable unfilled. The second time
  // nothing is there to remove, which is an empty text and no error.
  EXPECT_EQ(mcp_config::removeServer(home.path(), user, "b"), "https://${HOST}/mcp");
  EXPECT_EQ(mcp_config::removeServer(home.path(), user, "b"), "");
  EXPECT_FALSE(mcp_config::holdsServer(user, "b").value());

  // In a user's file the two keys together would be refused, as the next test shows.
  writeProject(R"({"mcp":1,"mcpServers":{}})");  // "mcp" means nothing here
  ASSERT_EQ(add(project, "a", program), "");
  // The user's file still has its own "a", so both files name it now, and it counts once.
  EXPECT_EQ(load().servers.size(), 1u);
}

TEST_F(EditMcpConfig, NeverTouchesAFileThatItWouldSpoil) {
  // Texts that can't be rewritten without loss or doubt. Of a repeated key, for instance, only one
  // value would survive. The brackets go 70 deep, past the limit of 64, though they are valid
  // JSON.
  const std::pair<std::string, std::string> cases[] = {
      {"{", "the file isn't valid JSON, or repeats a key; fix it by hand first"},
      {R"({"a":1,"a":2})", "the file isn't valid JSON, or repeats a key; fix it by hand first"},
      {R"({"mcp":{},"mcpServers":{}})", "the file has both \"mcp\" and \"mcpServers\"; merge them into one"},
      {R"({"mcpServers":[]})", "the file's servers aren't a JSON object; fix it by hand first"},
      {std::string(70, '[') + std::string(70, ']'),
       "the file is nested more than 64 levels deep; flatten it by hand first"},
      {std::string((1 << 20) + 1, ' '), "it is over 1 MB, the most tarv reads; make it smaller"},
  };
  for (const auto& [text, reason] : cases) {
    writeUser(text);
    EXPECT_EQ(add(user, "a", program), reason);
    // Looking gives the same reason as changing, instead of a plain no that would pass for "not in
    // the file".
    EXPECT_EQ(mcp_config::holdsServer(user, "a").error(), reason);
    // Byte for byte as before.
    EXPECT_EQ(home.read(".tarv/mcp.json"), text);
  }
  // Valid JSON, but adding `mcpServers` beside the misspelled key would leave "a" unread, so the
  // edit is refused.
  writeUser(R"({"servers":{"a":{"command":"b"}}})");
  EXPECT_THAT(add(user, "c", program), HasSubstr("misspelling of \"mcpServers\""));
  EXPECT_THAT(mcp_config::misspelledKeyWith(user, "a"), HasSubstr("\"servers\""));
  // The key is named only for a server that it holds, and it holds no "b".
  EXPECT_EQ(mcp_config::misspelledKeyWith(user, "b"), "");

  home.write("elsewhere.json", "{}");
  // Works because this test has not written the project's file, so the path is free for the link.
  ASSERT_EQ(symlink(home.path("elsewhere.json").c_str(), project.path.c_str()), 0);
  EXPECT_EQ(add(project, "a", program), "it's a link to " + home.path("elsewhere.json") +
                                            ", and tarv edits only a plain file; edit " +
                                            home.path("elsewhere.json") + " by hand");
  // The refusal must come before anything is written through the link.
  EXPECT_EQ(home.read("elsewhere.json"), "{}");
}

}  // namespace
}  // namespace tarv
