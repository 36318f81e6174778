#include "engine/config/settings/settings.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/base/files/io.h"
#include "engine/config/settings/test_home.h"

namespace tarv {
namespace {

using Kind = SettingsNoticeKind;
using testing::ElementsAre;

// The notices of a load as their tags.
std::vector<std::string> tags(const SettingsLoadResult& result) {
  std::vector<std::string> tags;
  for (const SettingsNotice& notice : result.notices) tags.emplace_back(settings::noticeTag(notice.kind));
  return tags;
}

std::vector<std::string> texts(const SettingsLoadResult& result) {
  std::vector<std::string> texts;
  for (const SettingsNotice& notice : result.notices) texts.push_back(settings::noticeText(notice));
  return texts;
}

constexpr std::string_view threeConnections = R"({
  "provider": "chat", "models": {"chat": "m1", "plain": "m2", "claude": "m3"},
  "providers": {
    "chat": {"protocol": "openai-chat-completions", "base_url": "http://localhost:1234/v1",
             "auth": {"type": "bearer", "env": "CHAT_KEY"}},
    "plain": {"protocol": "openai-responses", "base_url": "http://127.0.0.1:1", "auth": {"type": "none"}},
    "claude": {"protocol": "anthropic-messages", "base_url": "https://example.com",
               "auth": {"type": "command", "command": ["get-token", "--quiet"]}}
  }})";

TEST(LoadSettings, AConnectionOfEachProtocol) {
  TestHome home;
  home.writeSettings(threeConnections);
  for (const char* name : {"chat", "plain", "claude"}) {
    home.set("TARV_PROVIDER", name);
    const auto result = home.load();
    ASSERT_TRUE(result) << errorName(result.error());
    EXPECT_THAT(texts(*result), ElementsAre());
    EXPECT_EQ(result->connectionOf(result->provider())->name, name);
    EXPECT_TRUE(result->provider().digest);
    EXPECT_EQ(result->fileProvider->name, "chat");
  }
}

TEST(LoadSettings, TheLayersInTheirOrder) {
  TestHome home;
  home.write("work/.tarv.json",
             R"({"max_agent_steps": 30, "context": false, "provider_strict": true, "model": "theirs",
                 "whatever": 1})",
             0644);
  home.writeSettings(fmt::format(
      R"({{"max_agent_steps": 10, "model": "mine", "workspaces": {{"{}": {{"max_agent_steps": 20, "effort": "low"}},
          "/elsewhere": {{"effort": "high"}}, "{}/": {{"max_agent_steps": 5}}}}}})",
      home.workspace(), home.workspace()));
  home.set("TARV_PROVIDER_ORDER", "a,a");
  home.set("TARV_PERMISSION_MODE", "yes");
  home.set("TARV_ULTRAFAST", "on");
  home.set("TARV_PROVIDER_STRICT", "off");
  home.set("TARV_REVIEW_MODEL", "judge");
  const auto result = home.load();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->settings.providerStrict, false);
  EXPECT_EQ(result->settings.reviewModel, "judge");
  EXPECT_EQ(result->settings.maxAgentSteps, 20u);
  EXPECT_EQ(result->settings.context, true);  // the user's own instructions hold in any project
  EXPECT_FALSE(result->settings.projectContext);
  EXPECT_EQ(*result->settings.modelFor("gateway"), "mine");
  EXPECT_EQ(result->provenance.ofModel("gateway"), ProvenanceLayer::userGlobal);
  EXPECT_EQ(result->ultrafastOverride, true);
  EXPECT_THAT(
      texts(*result),
      ElementsAre(".tarv.json: model is ignored, since only ~/.tarv/settings.json can set it",
                  "unknown setting whatever in .tarv.json",
                  "~/.tarv/settings.json: some preferences stand under workspaces, each for one folder; set "
                  "them again to "
                  "have them everywhere",
                  "TARV_PROVIDER_ORDER has a value tarv can't use; it accepts comma-separated provider slugs "
                  "(letters, digits, '-'), at most 8, with no repeats",
                  "TARV_PERMISSION_MODE has a value tarv can't use; it accepts ask, auto, or full-access"));
}

TEST(LoadSettings, BadFilesAreToldAndDoWithout) {
  const std::string large = R"({"theme": ")" + std::string(65524, 'x') + "\"}";
  ASSERT_EQ(large.size(), 65537u);
  const std::string unread = "~/.tarv/settings.json is ignored: tarv can't read it as settings; ";
  const std::string partly = "~/.tarv/settings.json is ignored in part: ";
  const std::string asks = "; until that is mended, tarv asks before it acts";
  const std::pair<std::string, std::string> cases[] = {
      {large, "~/.tarv/settings.json is ignored: it is too large to read"},
      {"[]", unread + "it must hold one JSON object" + asks},
      {"{\"theme\": \"dark\",\n \"effort\" \"low\"}",
       unread + "its JSON has a mistake at line 2, column 11" + asks},
      {R"({"theme": "dark")", unread + "its JSON has a mistake at line 1, column 17" + asks},
      {"{\"theme\": \"\xff\"}", unread + "it is not UTF-8 text" + asks},
      {std::string(100000 / 2, '['), unread + "its JSON is nested too deep" + asks},
      {R"({"theme": "dark", "permission_mode": "yes"})",
       partly + "check permission_mode, which accepts ask, auto, full-access"},
      {R"({"sound": {"max": 1}})", partly + "check sound, which accepts true or false for each of its keys"},
  };
  for (const auto& [text, notice] : cases) {
    TestHome home;
    home.write("work/.tarv.json", R"({"max_agent_steps": 3})");
    home.writeSettings(text);
    const auto result = home.load();
    ASSERT_TRUE(result);
    EXPECT_THAT(texts(*result), ElementsAre(notice));
    EXPECT_EQ(result->settings.maxAgentSteps, 3u);
  }
  TestHome home;
  home.writeSettings(large.substr(0, 11) + large.substr(12));
  EXPECT_THAT(texts(*home.load()), ElementsAre());
}

TEST(LoadSettings, LinksAndOpenFiles) {
  TestHome home;
  home.write("elsewhere.json", R"({"theme": "dark"})");
  std::filesystem::create_symlink(home.path("elsewhere.json"), home.path(".tarv/settings.json"));
  EXPECT_THAT(tags(*home.load()), ElementsAre("durable_path_unsafe"));
  std::filesystem::remove(home.path(".tarv/settings.json"));
  std::filesystem::create_hard_link(home.path("elsewhere.json"), home.path(".tarv/settings.json"));
  EXPECT_EQ(home.load()->settings.theme, "dark");  // as a backup by hard links leaves it
  std::filesystem::remove(home.path(".tarv/settings.json"));

  home.write(".tarv/settings.json", R"({"theme": "dark"})", 0666);
  std::filesystem::permissions(home.path(".tarv/settings.json"), std::filesystem::perms(0666));
  const auto result = home.load();
  EXPECT_THAT(texts(*result),
              ElementsAre("~/.tarv/settings.json: other users could write to ~/.tarv, so tarv took "
                          "that access away"));
  EXPECT_EQ(result->settings.theme, "dark");
  EXPECT_THAT(tags(*home.load()), ElementsAre());

  std::filesystem::rename(home.path(".tarv"), home.path("elsewhere"));
  std::filesystem::create_symlink(home.path("elsewhere"), home.path(".tarv"));
  EXPECT_THAT(texts(*home.load()),
              ElementsAre("~/.tarv/settings.json is ignored: it is not a regular file; ~/.tarv must be a "
                          "folder, not a link"));
}

// A container's home, mounted so that nobody can change it.
class ReadOnlyIo : public Io {
  Result<> setMode(const native::Handle&, std::uint32_t) override { return fail(Error::ReadOnlyFileSystem); }
};

TEST(LoadSettings, AReadOnlyFileSystemNeedsNoPrivacy) {
  TestHome home;
  home.write(".tarv/settings.json", R"({"theme": "dark"})", 0644);
  std::filesystem::permissions(home.path(".tarv"), std::filesystem::perms(0755));
  ReadOnlyIo io;
  const runtime::UseIo use(io);
  EXPECT_EQ(home.load()->settings.theme, "dark");
  std::filesystem::permissions(home.path(".tarv/settings.json"), std::filesystem::perms(0666));
  EXPECT_THAT(tags(*home.load()), ElementsAre("private_state_permissions_unsupported"));
}

TEST(LoadSettings, AMistakeCostsNeitherTheProviderNorARule) {
  TestHome home;
  home.writeSettings(R"({"theme": 5, "fast_mode": true, "provider": "codex", "permission_mode": "ask",
                         "permission": {"bash": "deny"}, "models": {"codex": "m"}})");
  const auto result = home.load();
  ASSERT_TRUE(result);
  EXPECT_THAT(tags(*result), ElementsAre("malformed_settings"));
  EXPECT_EQ(result->provider().kind, ProviderKind::codex);
  EXPECT_EQ(*result->settings.modelFor("codex"), "m");
  EXPECT_EQ(result->settings.permissionMode, PermissionMode::ask);
  EXPECT_EQ(result->globalRules.size(), 1u);
  EXPECT_FALSE(result->settings.fastMode);
}

// Whoever wrote a rule or a mode wanted to be asked.
TEST(LoadSettings, PermissionsThatCannotBeReadMeanAsk) {
  const auto modeWith = [](const std::string& text, const char* variable = nullptr) {
    TestHome home;
    home.writeSettings(text);
    if (variable) home.set("TARV_PERMISSION_MODE", variable);
    const auto result = home.load();
    return result ? result->settings.permissionMode : std::nullopt;
  };
  for (const char* text :
       {R"({"permission_mode": "full-access",})", R"({"permission_mode": "readonly"})",
        R"({"permissions": {"edit": {"*": "deny"}}})", R"({"permission": {"edit": "never"}})"}) {
    EXPECT_EQ(modeWith(text), PermissionMode::ask) << text;
  }
  EXPECT_EQ(modeWith(R"({"permission_mode": "auto"})", "readonly"), PermissionMode::ask);
  EXPECT_EQ(modeWith(R"({"permission_mode": "auto", "colour": 1, "theme": 5})"), PermissionMode::automatic);
}

TEST(LoadSettings, TakesFilesAsPeopleWriteThem) {
  TestHome home;
  home.writeSettings(
      "\xef\xbb\xbf"
      R"({"models": {"codex": "m", "grok": ""},
                                         "workspaces": {"~/work/": {"permission_mode": "ask"}}})");
  const auto result = home.load();
  EXPECT_EQ(result->settings.permissionMode, PermissionMode::ask);
  ASSERT_TRUE(result->settings.modelFor("codex"));  // though the other one is unusable
  EXPECT_EQ(*result->settings.modelFor("codex"), "m");
}

// What the user's own file keeps after a mistake is not for a checked-out project to set.
TEST(LoadSettings, AMistakeGivesAProjectNoMoreSay) {
  TestHome home;
  home.write("work/.tarv.json", R"({"context": 5, "max_agent_steps": 3, "provider": "codex",
                                    "permission_mode": "full-access", "permission": "allow"})");
  const auto result = home.load();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->provider().kind, ProviderKind::gateway);
  EXPECT_FALSE(result->settings.permissionMode || result->settings.permission);
  EXPECT_FALSE(result->settings.maxAgentSteps);
}

// A session goes on with the very connection that it was told of.
TEST(LoadSettings, AConnectionUnderTheSameNameMayBeAnother) {
  TestHome home;
  home.writeSettings(threeConnections);
  const ProviderRef chosen = home.load()->provider();
  EXPECT_TRUE(home.load()->resolveProvider(chosen));
  std::string changed(threeConnections);
  changed.replace(changed.find("localhost:1234"), 14, "localhost:4321");
  home.writeSettings(changed);
  EXPECT_EQ(home.load()->resolveProvider(chosen).error(), Error::ConfiguredProviderChanged);
  home.writeSettings("{}");
  EXPECT_EQ(home.load()->resolveProvider(chosen).error(), Error::ConfiguredProviderRemoved);
}

TEST(LoadSettings, ABrokenRuleLeavesTheOthersThatHoldBack) {
  TestHome home;
  home.writeSettings(R"({"permission": {"read_file": "allow", "web_fetch": "ask",
                         "shell": {"*": "allow", "rm *": "deny", "sudo *": "dney"}}})");
  const std::vector<PermissionRule> kept = {{"web_fetch", "*", RuleAction::ask},
                                            {"shell", "rm *", RuleAction::deny}};
  EXPECT_EQ(home.load()->globalRules, kept);
}

TEST(LoadSettings, ABrokenConnectionStopsOnlyItsOwnRuns) {
  const std::string broken =
      R"("providers": {"local": {"protocol": "openai-responses", "auth": {"type": "none"},
                                                        "base_url": "http://example.com"}}})";
  TestHome home;
  home.writeSettings(R"({"provider": "codex", )" + broken);
  const auto result = home.load();
  ASSERT_TRUE(result);
  EXPECT_THAT(texts(*result),
              ElementsAre("~/.tarv/settings.json is ignored in part: providers.local.base_url: "
                          "base_url uses https, or http only for localhost, 127.0.0.1, or [::1]"));
  EXPECT_EQ(result->provider().kind, ProviderKind::codex);

  home.writeSettings(R"({"provider": "local", )" + broken);
  EXPECT_EQ(home.load().error(), Error::InsecureBaseUrl);
  home.writeSettings(R"({"provider": "sound", "providers": {"sound": {"protocol": "openai-responses",
                         "auth": {"type": "none"}, "base_url": "https://example.com"}, "broken": {}}})");
  EXPECT_EQ(home.load()->provider().name, "sound");
  home.writeSettings(R"({"provider": "nowhere"})");
  EXPECT_EQ(home.load().error(), Error::UnknownConfiguredProvider);
  home.set("TARV_PROVIDER", "a b");
  EXPECT_EQ(home.load().error(), Error::InvalidProviderValue);
}

TEST(LoadSettings, OlderPlacementWords) {
  TestHome home;
  home.writeSettings(fmt::format(R"({{"tool_placement": {{"read_file": "direct"}}, "workspaces": {{"{}":
                                     {{"tool_placement": {{"web_fetch": "toolbox"}}}}}}}})",
                                 home.workspace()));
  const auto result = home.load();
  ASSERT_EQ(result->notices.size(), 1u);
  EXPECT_EQ(
      result->notices[0].message,
      "In ~/.tarv/settings.json, tool_placement uses older words: read_file is direct, now called always; "
      "web_fetch in this folder's entry is toolbox, now called on_demand. They work the same, and keep "
      "working");
}

TEST(LoadSettings, VariablesThatLeadNowhere) {
  TestHome home;
  home.set("https_proxy", " ");
  home.set("HTTPS_PROXY", "socks5://proxy:1");
  home.set("http_proxy", "http://proxy:1");
  home.set("TARV_GATEWAY_BASE_URL", "http://me:secret@127.0.0.1:80/" + std::string(300, 'x'));
  const auto notices = texts(*home.load());
  ASSERT_EQ(notices.size(), 2u);
  EXPECT_EQ(notices[0],
            "HTTPS_PROXY names a socks5 proxy, which tarv does not support. Use an http:// proxy URL.");
  EXPECT_THAT(notices[1], testing::HasSubstr("x… can't be used: it has a user name or password."));
  EXPECT_THAT(notices[1], testing::Not(testing::HasSubstr("secret")));
}

TEST(LoadSettings, ModsAddConnections) {
  const auto mod = [](const char* name, const std::string& connection) {
    return fmt::format(
        R"({{"name": "{}", "version": "1", "providers": {{"{}": {{"protocol": "openai-responses",
                           "base_url": "https://example.com", "auth": {{"type": "none"}}}}}}}})",
        name, connection);
  };
  TestHome home;
  std::filesystem::create_directories(home.path(".tarv/mods"));
  const auto install = [&](const std::string& name, const std::string& manifest) {
    std::filesystem::create_directories(home.path("src/" + name));
    home.write("src/" + name + "/mod.json", manifest);
    std::filesystem::create_symlink(home.path("src/" + name), home.path(".tarv/mods/" + name));
  };
  install("one", mod("one", "alpha"));
  install("two", mod("two", "beta"));
  install("three", mod("three", "beta"));
  install("four", mod("four", "a b"));
  install("five", mod("six", "gamma"));
  install("seven", mod("seven", "delta"));
  home.write(".tarv/mods/seven.off", "");
  home.write(".tarv/mods/plain", "");

  for (const char* without : {"{}", R"({"experimental": {"mods": false}})"}) {
    home.writeSettings(without);
    EXPECT_FALSE(home.load()->settings.providers);
  }
  home.writeSettings(R"({"experimental": {"mods": true}})");
  const auto result = home.load();
  ASSERT_EQ(result->settings.providers->providers.size(), 1u);
  EXPECT_EQ(result->settings.providers->providers[0].modName, "one");
  std::vector<std::string> problems;
  for (const SettingsNotice& notice : result->notices) problems.push_back(*notice.message);
  EXPECT_THAT(
      problems,
      ElementsAre("mod five: mod.json names a different mod.",
                  "mod four: providers.\"a b\": a connection's name starts with a letter and uses letters, "
                  "digits, _, and -.",
                  "mod plain: mod entry is not a symbolic link.",
                  "mod seven: has both enabled and disabled links; skipped.",
                  "provider beta is defined by both mod three and mod two; neither loaded."));
}

}  // namespace
}  // namespace tarv
