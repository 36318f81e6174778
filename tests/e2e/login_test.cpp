// From no account to the first answer, and where things stand.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr const char* key = "test-key-5f2a";

// A gateway, and a user who has no key for it.
class Login : public testing::Test {
 protected:
  Login() {
    tarv.useModel(model, Wire::gateway);
    tarv.environment.erase("AI_GATEWAY_API_KEY");
  }

  std::string pasteKey(const std::string& line = "login --api-key") {
    return tarv.runAtTerminal(line, "hidden", std::string(key) + "\n");
  }

  ScriptedModel model{say("hello")};
  Tarv tarv;
};

TEST_F(Login, AKeyLeadsToTheFirstAnswer) {
  EXPECT_THAT(tarv.run({"ask", "hi"}).errors,
              HasSubstr("Run tarv login to sign in, tarv login quorvel --api-key"));
  const std::string screen = pasteKey();
  EXPECT_THAT(screen, HasSubstr("Saved API key to profile file."));
  EXPECT_THAT(screen, Not(HasSubstr(key)));
  EXPECT_EQ(fs::statPath(tarv.home.folder(), ".tarv/api-key")->mode & 0777, 0600u);
  EXPECT_EQ(tarv.run({"ask", "hi"}).output, "hello\n");
  EXPECT_EQ(model.request(0).header("Authorization"), std::string("Bearer ") + key);
  const Ended status = tarv.run({"status"});
  EXPECT_THAT(status.output, AllOf(HasSubstr("[status] auth=stored API key (profile file)\n"),
                                   HasSubstr("[status] permission_mode=auto\n")));
  const json::Value report = parsed(tarv.run({"status", "--json"}).output);
  EXPECT_EQ(text(report, "kind"), "status");
  EXPECT_EQ(text(report, "auth"), "stored API key (profile file)");
}

TEST_F(Login, AKeyThatIsNotTakenIsNotKept) {
  model.serve("/models", R"({"error":"no"})", 401);
  EXPECT_THAT(pasteKey(), HasSubstr("did not accept that API key. Nothing was stored."));
  EXPECT_FALSE(fs::exists(tarv.home.folder(), ".tarv/api-key"));
}

TEST_F(Login, NobodyIsAskedWithoutATerminal) {
  const Ended run = tarv.run({"login", "--api-key"}, std::string(key) + "\n");
  EXPECT_EQ(run.status, 1);
  EXPECT_EQ(run.errors, "tarv login: an interactive terminal is required to paste an API key\n");
}

TEST_F(Login, MistakesInTheArgumentsAreNamed) {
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
  tarv.environment["AI_GATEWAY_API_KEY"] = key;
  const json::Value report = parsed(tarv.run({"models", "ls", "--json"}).output);
  EXPECT_EQ(report.find("count")->integer(), 1);
  EXPECT_EQ(report.find("private_models_hidden")->boolean(), false);
  model.serve("/models", "", 503);
  const Ended failed = tarv.run({"models", "--json"});
  EXPECT_EQ(failed.status, 1);
  EXPECT_EQ(text(parsed(failed.output), "code"), "GatewayUnavailable");
}

TEST_F(Login, AnotherProviderIsChosenOnlyIfItAnswers) {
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
  tarv.environment["AI_GATEWAY_API_KEY"] = key;
  EXPECT_EQ(tarv.run({"provider", "gateway"}).output, "Provider set to Gateway.\n");
  EXPECT_EQ(tarv.run({"provider", "gateway"}).output, "Gateway is already selected.\n");
}

}  // namespace
}  // namespace tarv::test
