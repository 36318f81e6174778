// From no account to the first answer, and where things stand.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/system/clock.h"
#include "engine/net/http.h"
#include "tests/e2e/editor.h"
#include "tests/support/oauth_server.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Runs the tarv program as a user would and checks what it prints, what it leaves in the home
// folder and what reaches the servers. Login pairs the program with a scripted model, and SignIn
// adds an authorization server whose settings go into the program's environment. googletest builds
// a new fixture for each test, so nothing passes from one test to another. Within a test the runs
// share one home folder and one environment, so their order matters: a login leaves the credential
// a later ask uses, and a logout takes it away.
constexpr const char* key = "test-key-5f2a";

// A gateway, and a user who has no key for it.
class Login : public testing::Test {
 protected:
  // The key is erased after useModel, so whatever the environment held before, a test begins
  // without one and has to set it or log in.
  Login() {
    tarv.useModel(model, Wire::gateway);
    tarv.environment.erase("AI_GATEWAY_API_KEY");
  }

  // Returns the screen text, in which callers look for messages and for the key itself. The
  // newline after the key enters it.
  std::string pasteKey(const std::string& line = "login --api-key") {
    return tarv.runAtTerminal(line, "hidden", std::string(key) + "\n");
  }

  // Declared before tarv, so it is built first and destroyed last: the model is there for as long
  // as the program's side of the fixture.
  ScriptedModel model{say("hello")};
  Tarv tarv;
};

TEST_F(Login, AKeyLeadsToTheFirstAnswer) {
  EXPECT_THAT(tarv.run({"ask", "hi"}).errors,
              HasSubstr("Run tarv login to sign in, tarv login quorvel --api-key"));
  const std::string screen = pasteKey();
  EXPECT_THAT(screen, HasSubstr("Saved API key to profile file."));
  EXPECT_THAT(screen, Not(HasSubstr(key)));
  // The mask drops the file type bits that a mode also carries, leaving the permissions: 0600 lets
  // the owner read and write, and nobody else.
  EXPECT_EQ(fs::statPath(tarv.home.folder(), ".tarv/api-key")->mode & 0777, 0600u);
  EXPECT_EQ(tarv.run({"ask", "hi"}).output, "hello\n");
  // Request 0 already carries the pasted key, so the ask that failed before the login left no
  // request here.
  EXPECT_EQ(model.request(0).header("Authorization"), std::string("Bearer ") + key);
  const Ended status = tarv.run({"status"});
  EXPECT_THAT(status.output, AllOf(HasSubstr("[status] auth=stored API key (profile file)\n"),
                                   HasSubstr("[status] permission_mode=auto\n")));
  const json::Value report = parsed(tarv.run({"status", "--json"}).output);
  EXPECT_EQ(text(report, "kind"), "status");
  EXPECT_EQ(text(report, "auth"), "stored API key (profile file)");
}

TEST_F(Login, AKeyThatIsNotTakenIsNotKept) {
  // The key is tried against the model list before it is written, so a 401 there must leave no
  // file behind.
  model.serve("/models", R"({"error":"no"})", 401);
  EXPECT_THAT(pasteKey(), HasSubstr("did not accept that API key. Nothing was stored."));
  EXPECT_FALSE(fs::exists(tarv.home.folder(), ".tarv/api-key"));
}

TEST_F(Login, AGeminiKeyLeadsToAnAnswerOfGoogle) {
  tarv.environment["TARV_TEST_GEMINI_BASE_URL"] = model.url();
  // This refusal is a 400 whose body gives the reason, unlike the 401 of the gateway test, and it
  // too must keep the key from being stored.
  model.serve("/v1beta/models", R"({"error":{"details":[{"reason":"API_KEY_INVALID"}]}})", 400);
  EXPECT_THAT(pasteKey("login google --api-key"), HasSubstr("Nothing was stored."));
  // The same path now answers with a list. Its single entry supports generateContent and becomes
  // the model of new chats, with the "models/" prefix dropped: "models/gemini-5" is shown and
  // later sent as "gemini-5".
  model.serve("/v1beta/models",
              R"({"models":[{"name":"models/gemini-5","supportedGenerationMethods":["generateContent"]}]})");
  EXPECT_THAT(pasteKey("login google --api-key"), HasSubstr("New chats now use Google with gemini-5."));
  const Ended ended = tarv.run({"ask", "hi"});
  EXPECT_EQ(ended.output, "hello\n") << ended.errors;
  EXPECT_EQ(model.request(0).header("x-goog-api-key"), key);
  EXPECT_EQ(text(model.request(0).json, "model"), "gemini-5");
}

TEST_F(Login, WhereTheHostAddsTheCredentialNoneIsSent) {
  tarv.environment["TARV_AUTH_MODE"] = "host-managed";
  // A key is present on purpose: the empty Authorization header below then comes from the mode and
  // not from the lack of a key.
  tarv.environment["AI_GATEWAY_API_KEY"] = key;
  const Ended ended = tarv.run({"ask", "hi"});
  EXPECT_EQ(ended.output, "hello\n") << ended.errors;
  EXPECT_EQ(model.request(0).header("Authorization"), "");
}

TEST_F(Login, NobodyIsAskedWithoutATerminal) {
  // The key arrives on plain standard input and is still turned down. The status is 1, while
  // mistakes in the arguments give 2.
  const Ended run = tarv.run({"login", "--api-key"}, std::string(key) + "\n");
  EXPECT_EQ(run.status, 1);
  EXPECT_EQ(run.errors, "tarv login: an interactive terminal is required to paste an API key\n");
}

TEST_F(Login, MistakesInTheArgumentsAreNamed) {
  // Each message is compared whole, so extra output on the error stream fails too. "no such"
  // contains a space and gets the list of expected names, whereas a plain unconfigured name such
  // as "other" is reported as unknown in a later test.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"login", "codex", "--api-key"}, "tarv login: --api-key works only with quorvel or google\n"},
      {{"login", "frob"}, "usage: tarv login [quorvel|google|codex|grok] [--api-key]\n"},
      {{"provider"}, "usage: tarv provider <name>\n"},
      {{"provider", "no such"},
       "tarv provider: expected gateway, google, codex, grok, or a configured name\n"},
  };
  for (const auto& [arguments, message] : cases) {
    const Ended run = tarv.run(arguments);
    EXPECT_EQ(run.status, 2);
    EXPECT_EQ(run.errors, message);
  }
}

TEST_F(Login, ModelsAreListed) {
  EXPECT_THAT(tarv.run({"models"}).output, AllOf(HasSubstr("[models] 1 available\n - scripted\n"),
                                                 HasSubstr("Using the public model catalog")));
  // Without a key the listing came from the public catalog; with one the report must say that no
  // private models are hidden.
  tarv.environment["AI_GATEWAY_API_KEY"] = key;
  const json::Value report = parsed(tarv.run({"models", "ls", "--json"}).output);
  EXPECT_EQ(report.find("count")->integer(), 1);
  EXPECT_EQ(report.find("private_models_hidden")->boolean(), false);
  // Even when the gateway fails, --json puts a parsable report on standard output, and the exit
  // status tells of the failure.
  model.serve("/models", "", 503);
  const Ended failed = tarv.run({"models", "--json"});
  EXPECT_EQ(failed.status, 1);
  EXPECT_EQ(text(parsed(failed.output), "code"), "GatewayUnavailable");
}

TEST_F(Login, AnotherProviderIsChosenOnlyIfItAnswers) {
  // This provider needs no credential, so the ask below works while no key is set. Its metadata
  // names one model, m1, and that is the name the request must carry.
  tarv.set("providers",
           json::Object{{"mine", json::Object{{"protocol", "openai-responses"},
                                              {"base_url", model.url()},
                                              {"auth", json::Object{{"type", "none"}}},
                                              {"model_metadata", json::Object{{"m1", json::Object{}}}}}}});
  EXPECT_THAT(tarv.run({"provider", "google"}).errors, HasSubstr("configure a Google credential first"));
  EXPECT_THAT(tarv.run({"provider", "other"}).errors, HasSubstr("unknown provider other"));
  EXPECT_EQ(tarv.run({"provider", "mine"}).output, "Provider set to mine.\n");
  EXPECT_EQ(tarv.run({"ask", "hi"}).output, "hello\n");
  EXPECT_EQ(text(model.request(0).json, "model"), "m1");
  // Set before the switch so that the gateway has a credential. The second, identical run is a new
  // process, so its answer shows that the choice was stored.
  tarv.environment["AI_GATEWAY_API_KEY"] = key;
  EXPECT_EQ(tarv.run({"provider", "gateway"}).output, "Provider set to Gateway.\n");
  EXPECT_EQ(tarv.run({"provider", "gateway"}).output, "Gateway is already selected.\n");
}

// The same with an authorization server.
class SignIn : public Login {
 protected:
  // Login's constructor has already run, so where both set a variable the server's value wins.
  SignIn() {
    for (const auto& [name, value] : server.environment()) tarv.environment[name] = value;
  }

  // auth.json as it would be after a sign-in whose token has run out.
  void leaveExpiredLogin() {
    // The expiry is a billion seconds after 1970, long past, so the next use has to renew. The
    // refresh token is issued by the server, which lets that renewal succeed, and the access token
    // is the plain word "expired", so a test can tell if it was sent.
    const json::Value login = json::Object{{"version", 1},
                                           {"issuer", server.url()},
                                           {"client_id", "client"},
                                           {"access_token", "expired"},
                                           {"refresh_token", server.issueRefreshToken()},
                                           {"expires_at_ms", std::int64_t{1'000'000'000'000}},
                                           {"scope", "openid"},
                                           {"token_type", "Bearer"},
                                           {"team_id", "team_1"}};
    tarv.home.write(".tarv/auth.json", json::toText(login));
  }

  OAuthServer server;
};

TEST_F(SignIn, ACodeEnteredElsewhereLeadsToTheFirstAnswer) {
  const Ended login = tarv.run({"login"});
  EXPECT_EQ(login.status, 0) << login.errors;
  EXPECT_THAT(login.output, AllOf(HasSubstr("Open " + server.url() + "/enter\nCode: ABCD-1234\n"),
                                  HasSubstr("Signed in to Quorvel.\n")));
  EXPECT_EQ(tarv.run({"ask", "hi"}).output, "hello\n");
  EXPECT_THAT(tarv.run({"status"}).output,
              AllOf(HasSubstr("[status] auth=tarv login\n"), HasSubstr("[status] team=team-1\n")));
  const Ended logout = tarv.run({"logout"});
  EXPECT_THAT(logout.output, HasSubstr("Signed out of tarv.\n"));
  // Logging out has to reach the server, which counts two revocations; deleting the local file
  // alone would not pass.
  EXPECT_EQ(server.revoked().size(), 2u);
  EXPECT_THAT(tarv.run({"logout"}).output, HasSubstr("No tarv login session found."));
  EXPECT_THAT(tarv.run({"ask", "hi"}).errors, HasSubstr("Run tarv login"));
}

TEST_F(SignIn, AnotherTeamIsChosenAtATerminal) {
  EXPECT_EQ(tarv.run({"teams"}).errors, "tarv teams: run tarv login first\n");
  // Set before the login, which then settles on team-1. The 3 typed below picks the third line of
  // the list, and a separate status run shows that the choice lasted.
  server.set({.teams = 3});
  EXPECT_EQ(tarv.run({"login"}).status, 0);
  EXPECT_THAT(tarv.run({"status"}).output, HasSubstr("[status] team=team-1\n"));
  const std::string screen = tarv.runAtTerminal("teams", "Team .1", "3\n");
  EXPECT_THAT(screen, HasSubstr("3. team-3 (team-3)"));
  EXPECT_THAT(tarv.run({"status"}).output, HasSubstr("[status] team=team-3\n"));
}

// Where a secret may stand: nowhere but in the sign-in's own file.
void expectNoSecrets(const std::vector<std::string>& secrets, const std::string& text,
                     const std::string& where) {
  // A substring search, so a secret inside a longer line is found as well. Secrets must not be
  // empty, since an empty string is contained in every text.
  for (const std::string& secret : secrets) EXPECT_FALSE(text.contains(secret)) << secret << " in " << where;
}

// Through the user's browser, which here is a script, to an answer that takes a tool.
TEST_F(SignIn, TheBrowserLeadsToAnAnswerOfEachProvider) {
  // The address is written under another name and then moved, so whoever waits for url never reads
  // half an address.
  tarv.home.write("xdg-open", "#!/bin/sh\nprintf %s \"$1\" > ~/url.new && mv ~/url.new ~/url\n", 0700);
  tarv.environment.erase("TARV_NO_OPEN_BROWSER");
  tarv.environment["DISPLAY"] = ":none";
  tarv.environment["TARV_TRACE"] = "1";
  // The home folder comes first in PATH, so the script above is found before a real xdg-open.
  tarv.environment["PATH"] = tarv.home.path() + ":" + tarv.environment["PATH"];
  tarv.environment["TARV_TEST_OPENAI_CODEX_RESPONSES_URL"] = model.url() + "/codex/responses";
  tarv.environment["TARV_TEST_OPENAI_CODEX_MODELS_URL"] = model.url() + "/codex-list";
  tarv.environment["TARV_TEST_XAI_GROK_RESPONSES_URL"] = model.url() + "/grok/responses";
  tarv.environment["TARV_TEST_XAI_GROK_MODELS_URL"] = model.url() + "/grok-list";
  tarv.environment["TARV_TEST_XAI_GROK_MODALITIES_URL"] = model.url() + "/grok-modalities";
  tarv.environment["TARV_TEST_GEMINI_BASE_URL"] = model.url();
  model.serve("/codex-list", R"({"models":[{"slug":"gpt-9","visibility":"list","supported_in_api":true}]})");
  model.serve("/grok-list",
              R"({"data":[{"model":"grok-9","api_backend":"responses","context_window":256000}]})");
  tarv.workspace.write("a.txt", "tarv's own file");

  std::atomic<bool> withdrawn = false;  // the token: it is renewed, and nobody notices
  ScriptedModel::Step answer = [&withdrawn](const ModelRequest& request) {
    // exchange reads and clears the flag in one step, so one setting refuses exactly one request.
    if (withdrawn.exchange(false)) return failure(401, "{}");
    if (request.toolResult().empty()) return call("read_file", R"({"path":"a.txt"})");
    return say(request.toolResult().contains("tarv's own file") ? "I read it." : "I read nothing.");
  };
  // The fixture's scripted "hello" is still served first, to the ask after the quorvel login; the
  // loop's requests then fall to this function.
  model.otherwise(answer);
  ASSERT_EQ(tarv.run({"login", "quorvel"}).status, 0);
  EXPECT_EQ(tarv.run({"ask", "--no-save", "hi"}).output, "hello\n");
  for (const auto& [name, usedModel] :
       {std::pair{"codex", "gpt-9"}, {"grok", "grok-9"}, {"google", "gemini-4-hydrogen"}}) {
    SCOPED_TRACE(name);
    (void)fs::deleteFile(tarv.home.folder(), "url");
    // Started rather than run, because the login waits while the test plays the browser. The url
    // file of the round before must be gone by now, or the wait below would end at once with an
    // old address.
    process::Child login = tarv.start({"login", name});
    ASSERT_TRUE(within(20000, [&] { return fs::exists(tarv.home.folder(), "url"); }));
    const auto page = net::requestCancellable({.url = server.returnAddress(tarv.home.read("url"))}, 1 << 20);
    EXPECT_TRUE(page && page->head.status < 400);
    EXPECT_EQ(login.wait().code(), 0);
    withdrawn = true;
    // Counted before the ask, so the check below sees the one renewal that the single 401 causes.
    const int renewed = server.count("refresh_token");
    const Ended ended = tarv.run({"ask", "--no-save", "What does a.txt say?"});
    EXPECT_EQ(server.count("refresh_token"), renewed + 1);
    EXPECT_EQ(ended.output, "I read it.\n") << ended.errors;
    EXPECT_EQ(text(model.requests().back().json, "model"), usedModel);
    EXPECT_THAT(tarv.run({"models"}).output, HasSubstr(usedModel));
    EXPECT_EQ(tarv.run({"logout", name}).status, 0);
  }
  ASSERT_EQ(tarv.run({"logout"}).status, 0);
  // The shell takes the first argument after the script as $0, so the two folders are $0 and $1.
  // The login file is not left out of the search, so the logouts must have cleared it; url is left
  // out because it holds the address handed to the browser.
  const std::string files = shell(
      {"find \"$0\" \"$1\" -type f ! -name url -exec cat {} +", tarv.home.path(), tarv.workspace.path()});
  EXPECT_THAT(files, HasSubstr("event=provider_admitted"));  // the trace is among them
  expectNoSecrets(server.secrets(), files, "a file");
}

TEST_F(SignIn, FailuresAreWorded) {
  server.set({.refusal = "access_denied"});
  EXPECT_EQ(tarv.run({"login"}).errors, "tarv login: authorization denied\n");
  // Nothing is expected to listen on this local port, so the connection fails before any answer.
  tarv.environment["TARV_TEST_OAUTH_ISSUER_URL"] = "http://127.0.0.1:1";
  const Ended offline = tarv.run({"login"});
  EXPECT_EQ(offline.status, 1);
  EXPECT_EQ(offline.errors, "tarv login: failed to sign in\n");
}

TEST_F(SignIn, TenAtOnceRenewOneToken) {
  // The slow answer keeps the first renewal under way while the other processes start and find the
  // same expired token.
  server.set({.delay = std::chrono::milliseconds(200)});
  model.otherwise(say("hello"));
  leaveExpiredLogin();
  std::vector<process::Child> running;
  for (int i = 0; i < 10; ++i) running.push_back(tarv.start({"ask", "--no-save", "hi"}));
  for (process::Child& child : running) EXPECT_EQ(child.wait().code(), 0);
  EXPECT_EQ(server.count("refresh_token"), 1);
  // A set folds equal headers together: ten asks with one renewed token leave one entry, and a
  // process that renewed by itself or sent the old token would add another.
  std::set<std::string> tokens;
  for (const ModelRequest& request : model.requests()) tokens.insert(request.header("Authorization"));
  EXPECT_EQ(tokens.size(), 1u);
  EXPECT_FALSE(tokens.contains("Bearer expired"));
}

TEST_F(SignIn, ATitleIsMadeAlthoughTheTokenIsRefused) {
  std::string refused;
  // The variable is captured by reference and is empty during the first prompt, so a request with
  // a token passes. Once it holds the token just used, the title request succeeds only with a
  // different one.
  model.otherwise([&](const ModelRequest& request) {
    return request.header("Authorization") == refused ? failure(401, "{}") : say("The lamp");
  });
  leaveExpiredLogin();
  Editor client(tarv);
  client.open();
  EXPECT_NE(client.ask("session/prompt", client.prompt("Mend the lamp.")).find("result"), nullptr);
  refused = model.requests().back().header("Authorization");
  client.ask("session/prompt", client.prompt("/rename"));
  EXPECT_THAT(client.said(), HasSubstr("Renamed to \"The lamp\"."));
}

TEST_F(SignIn, OneThatIsKilledWhileItRenewsCostsNoSignIn) {
  // The long delay holds the renewal open, so the process can be killed before it has an answer.
  server.set({.brokenAnswers = 1, .delay = std::chrono::seconds(20)});
  leaveExpiredLogin();
  {
    process::Child killed = tarv.start({"ask", "hi"});
    // A filled lock file shows that the process has begun to renew; the short sleep after it
    // leaves time for the request to go out.
    EXPECT_TRUE(within(20000, [&] { return !tarv.home.read(".tarv/auth.lock").empty(); }));
    clock::sleepMs(300);
    killed.terminate(true);
  }
  // Back to prompt answers. The next ask meets the lock file of the killed process and the same
  // stored login, and must still get through.
  server.set({});
  EXPECT_EQ(tarv.run({"ask", "hi"}).output, "hello\n");
}

TEST_F(SignIn, NoSecretIsWrittenAnywhereElse) {
  tarv.environment["TARV_TRACE"] = "1";
  std::string said;
  const auto run = [&](std::vector<std::string> arguments) {
    const Ended ended = tarv.run(std::move(arguments));
    said += ended.output + ended.errors;
  };
  run({"login"});
  run({"ask", "hi"});
  run({"status", "--json"});
  // From here on come the failures, a broken answer, a damaged file and an expired login, since an
  // error message could quote what it failed to read.
  server.set({.brokenAnswers = 1});
  tarv.home.write(".tarv/auth.json", "{damaged", 0600);
  run({"ask", "hi"});
  leaveExpiredLogin();
  run({"ask", "hi"});
  pasteKey();
  run({"logout"});
  std::vector<std::string> secrets = server.secrets();
  // Guards the search itself: with an empty list of secrets the checks below would pass whatever
  // was written.
  EXPECT_GE(secrets.size(), 5u);
  secrets.push_back(key);
  expectNoSecrets(secrets, said, "the output");
  // The api-key file is left out as the pasted key's own place. auth.json is not, so the logout
  // above must have removed its tokens.
  const std::string files = shell(
      {"find \"$0\" \"$1\" -type f ! -name api-key -exec cat {} +", tarv.home.path(), tarv.workspace.path()});
  EXPECT_THAT(files, HasSubstr("tarv login lock stamped"));  // the trace is among them
  expectNoSecrets(secrets, files, "a file");
  // Lists files that give group or others any permission: 0644 shares the bits 044 with 077 and
  // would be printed, 0600 shares none. The implied "and" binds tighter than -o, so the permission
  // test is written once for each name.
  EXPECT_EQ(shell({"find \"$0\" -name '*auth*' -perm /077 -o -name api-key -perm /077", tarv.home.path()}),
            "");
}

}  // namespace
}  // namespace tarv::test::e2e
