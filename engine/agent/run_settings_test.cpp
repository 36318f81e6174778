/*
 * Checks which provider, model, credential and options a run ends up with when settings file,
 * environment and flags disagree. The fixture gives each test a home and workspace of its own; a
 * test writes settings or variables, changes the request and loads again. Several tests go through
 * run(), which packs the outcome into one string, and steps within a test build on what the
 * earlier ones have set.
 */
#include "engine/agent/run_settings.h"

#include <gtest/gtest.h>

#include "engine/config/settings/test_home.h"

namespace tarv {
namespace {

class RunSettings : public testing::Test {
 protected:
  // HOME is pointed at the test's own directory, so the settings of whoever runs the tests don't
  // count.
  RunSettings() {
    home.set("HOME", home.path());
    request.workspace = home.workspace();
  }
  // The provider, model and secret of a run, or the error's name.
  std::string run() {
    const auto loaded = run::loadCommandSettings(request);
    if (!loaded) return std::string(errorName(loaded.error()));
    const auto& credential = loaded->credential.credential;
    // A dash means no credential, while '' means one whose secret is empty.
    return std::string(base::providerName(loaded->model.provider)) + " " + loaded->model.model + " " +
           (credential ? "'" + std::string(credential->secret.view()) + "'" : "-");
  }

  TestHome home;
  RunRequest request;
};

TEST_F(RunSettings, EachProtocolGetsItsModelAndCredential) {
  home.writeSettings(
      R"({"provider": "chat", "models": {"chat": "m1", "plain": "m2", "claude": "m3"}, "providers": {
    "chat": {"protocol": "openai-chat-completions", "base_url": "https://example.com",
             "auth": {"type": "bearer", "env": "TEST_CHAT_KEY"}},
    "plain": {"protocol": "openai-responses", "base_url": "https://example.com", "auth": {"type": "none"}},
    "claude": {"protocol": "anthropic-messages", "base_url": "https://example.com",
               "auth": {"type": "command", "command": ["token"]}}}})");
  EXPECT_EQ(run(), "chat m1 -");
  // The blanks around the value are gone in the result.
  home.set("TEST_CHAT_KEY", " secret ");
  EXPECT_EQ(run(), "chat m1 'secret'");
  request.provider = ProviderRef{ProviderKind::custom, "plain", {}};
  // A connection with auth type none still gets a credential, one with an empty secret, so the
  // result is '' and not a dash.
  EXPECT_EQ(run(), "plain m2 ''");
  request.provider->name = "claude";
  // The flag wins over the saved "m3".
  request.model = "other";
  EXPECT_EQ(run(), "claude other ''");
  request.provider->name = "nowhere";
  EXPECT_EQ(run(), "UnknownConfiguredProvider");
}

TEST_F(RunSettings, ModelsComeFromTheNearestPlace) {
  home.writeSettings(R"({"models": {"gateway": "saved"}})");
  EXPECT_EQ(run(), "gateway saved -");
  home.set("AI_GATEWAY_API_KEY", "key");
  home.set("TARV_MODEL", " env ");
  EXPECT_EQ(run(), "gateway env 'key'");
  // The variable is still set, so this shows the flag above the environment.
  request.model = "asked";
  EXPECT_EQ(run(), "gateway asked 'key'");

  request.model.reset();
  home.set("TARV_MODEL", "");
  home.set("TARV_PROVIDER", "codex");
  EXPECT_EQ(run(), "CodexModelNotSelected");
  // Without the need for a model the same state is no error. The id stays empty, which leaves two
  // blanks in the string.
  request.needsModel = false;
  EXPECT_EQ(run(), "codex  -");
  home.set("TARV_PROVIDER", "google");
  home.set("GEMINI_API_KEY", "g");
  EXPECT_EQ(run(), "google gemini-4-hydrogen 'g'");
}

TEST_F(RunSettings, AMistakeInTheSavedProviderLeavesTheOthersUsable) {
  home.writeSettings(R"({"provider": "nowhere", "models": {"codex": "m"}})");
  EXPECT_EQ(run(), "UnknownConfiguredProvider");
  // Naming a provider makes the load ignore the saved selection, and the saved model of that
  // provider still counts.
  request.provider = ProviderRef{ProviderKind::codex, {}, {}};
  EXPECT_EQ(run(), "codex m -");
}

TEST_F(RunSettings, AWorkspacesRulesStandInTheirWhole) {
  const std::string global = R"("permission": {"bash": "allow"})";
  home.writeSettings("{" + global + "}");
  EXPECT_EQ(run::loadCommandSettings(request)->permissionRules,
            (std::vector<PermissionRule>{{"bash", "*", RuleAction::allow}}));
  // The global rule for bash is still in the file, yet the result holds the edit rule alone: the
  // workspace's set replaces it and isn't added to it.
  home.writeSettings("{" + global + R"(, "workspaces": {")" + home.workspace() +
                     R"(": {"permission": {"edit": "deny"}}}})");
  EXPECT_EQ(run::loadCommandSettings(request)->permissionRules,
            (std::vector<PermissionRule>{{"edit", "*", RuleAction::deny}}));
}

TEST_F(RunSettings, TheCommandLineStandsAboveAll) {
  home.writeSettings(
      R"({"permission_mode": "ask", "max_agent_steps": 5, "context_limits": {"skill_file_bytes": 7},
                         "sound": {"max": true}, "fast_mode": true})");
  home.set("TARV_MAX_AGENT_STEPS", "9");
  // Not a valid mode, so it counts as unset and the saved "ask" stands.
  home.set("TARV_PERMISSION_MODE", "nonsense");
  home.set("TARV_SOUND", "on");
  request.contextLimits = {{ContextLimitKind::skillChunk, 3, false}};
  request.fastMode = false;
  const auto loaded = run::loadCommandSettings(request);
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded->permissionMode, PermissionMode::ask);
  // The environment's 9 beats the saved 5.
  EXPECT_EQ(loaded->maxAgentSteps, 9u);
  // Nothing here sets the percentage, so the default remains.
  EXPECT_EQ(loaded->autoCompactPercent, 65);
  EXPECT_FALSE(loaded->fastMode);
  EXPECT_TRUE(loaded->soundTurnEnd);
  // TARV_SOUND=on also switches off the saved max.
  EXPECT_FALSE(loaded->soundMax);
  EXPECT_EQ(loaded->contextLimits[static_cast<int>(ContextLimitKind::skillFile)].source,
            ContextLimitSource::global);
  EXPECT_EQ(loaded->contextLimits[static_cast<int>(ContextLimitKind::skillChunk)].source,
            ContextLimitSource::commandLine);
  EXPECT_EQ(loaded->notices.size(), 1u);
}

}  // namespace
}  // namespace tarv
