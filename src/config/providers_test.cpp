/*
 * Runs the provider settings against real files in a temporary home folder, and against a scripted
 * server on this machine where models must be listed. The tests call the same functions as the
 * program and then read the result back from settings.json, the key store or the raw files. Each
 * test gets its own fixture and so starts with an empty home, without providers or keys.
 */
#include "src/config/providers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "src/config/connections.h"
#include "src/config/engine_command.h"
#include "src/config/model_lists.h"
#include "src/store/db.h"
#include "tests/support/scripted_model.h"

namespace tarv::config {
namespace {

using testing::HasSubstr;

// Points the home folder at a fresh temporary one for the length of a test, so that the user's own
// settings stay untouched.
class Config : public testing::Test {
 protected:
  Config() { home::setOverride(folder_.path()); }
  ~Config() override {
    // The database is closed while the home still points at the test folder. folder_ is a member
    // and goes only after this body has run.
    db::close();
    home::setOverride("");
  }

  // A value of settings.json by its keys, compact; "-" when missing.
  std::string setting(std::initializer_list<std::string_view> keys) {
    const json::Value settings = read_settings();
    const json::Value* value = &settings;
    // Once a key is missing, the value stays null for the remaining keys.
    for (const auto key : keys) value = value ? value->find(key) : nullptr;
    return value ? json::toText(*value) : "-";
  }
  std::optional<ProviderEntry> entry(std::string_view name) {
    for (ProviderEntry& entry : load_providers().entries) {
      // Hands out a copy, as the list lives only as long as this loop.
      if (entry.name == name) return entry;
    }
    return {};
  }

  TestFolder folder_;
};

// Follows one provider through its stages: added without a key, given a key, and kept in use when
// another is added.
TEST_F(Config, AddsAPresetAndItsKey) {
  EXPECT_FALSE(has_configured_provider());
  ASSERT_EQ(problem_of(add_preset_provider("anthropic")), "");
  // Without a stored key the connection names the variable that is made from the provider's name.
  EXPECT_EQ(setting({"providers", "anthropic", "auth"}), R"({"type":"bearer","env":"ANTHROPIC_API_KEY"})");
  EXPECT_EQ(setting({"models", "anthropic"}), R"("claude-sonnet-5-6")");
  EXPECT_EQ(setting({"provider"}), "-") << "not usable without its key";
  // The blanks and the newline around the key must be gone afterwards; the hint below would end in
  // them otherwise.
  ASSERT_EQ(problem_of(save_provider_key("anthropic", " sk-secret-1234 \n")), "");
  // Saving the key also rewrites the connection, from the variable to a command that fetches the
  // key.
  EXPECT_THAT(setting({"providers", "anthropic", "auth"}), HasSubstr(R"("provider-key","anthropic"]})"));
  EXPECT_EQ(setting({"provider"}), R"("anthropic")");
  EXPECT_EQ(entry("anthropic")->key_hint, "…1234");
  EXPECT_TRUE(entry("anthropic")->ready);
  // The key itself must not end up in the settings, which only refer to it.
  EXPECT_THAT(folder_.read("settings.json"), testing::Not(HasSubstr("secret")));
  // Only the owner may read or write the file with the keys.
  EXPECT_EQ(fs::statPath(folder_.folder(), "keys.json")->mode & 0777, 0600u);

  ASSERT_EQ(problem_of(add_preset_provider("lmstudio")), "");
  // A newly added provider doesn't push out one that is still usable.
  EXPECT_EQ(setting({"provider"}), R"("anthropic")");
  ASSERT_EQ(problem_of(remove_provider("anthropic")), "");
  EXPECT_EQ(setting({"provider"}), R"("lmstudio")");
  EXPECT_EQ(setting({"models"}), "-");
  EXPECT_TRUE(read_keys().empty());
}

// Else the engine would not start.
TEST_F(Config, AProviderWithoutAModelGetsTheFirstThatItLists) {
  // This server lists a model called "scripted", the id expected below.
  test::ScriptedModel server({});
  // No default model and no key: the provider is ready at once, so saving it already asks the
  // server for a first model.
  ASSERT_EQ(problem_of(save_custom_provider("mine", server.url(), "openai-chat-completions", "", false)), "");
  EXPECT_EQ(setting({"provider"}), R"("mine")");
  EXPECT_EQ(setting({"models", "mine"}), R"("scripted")");
  EXPECT_EQ(problem_of(check_connection("mine")), "");
  // Stands for an address where no server listens. Saving still succeeds, since "mine" is usable
  // and "gone" isn't asked for a model; the trouble shows only in the check.
  const std::string nobody = "http://127.0.0.1:9";
  ASSERT_EQ(problem_of(save_custom_provider("gone", nobody, "openai-chat-completions", "", false)), "");
  EXPECT_EQ(problem_of(check_connection("gone")),
            "Saved, but gone can't be used yet: the server could not be reached.");
}

TEST_F(Config, ListsTheModelsOfTheCloudAsTheLocalServerCallsThem) {
  test::ScriptedModel server({});
  // One name with a tag, one without, and an entry with no name, which must be skipped.
  server.serve("/api/tags", R"({"models":[{"name":"gpt-oss:120b"},{"name":"glm-5"},{"size":1}]})");
  std::string names;
  for (const ModelEntry& model : ollama_cloud_models(server.url(), {})) names += model.id + " ";
  EXPECT_EQ(names, "gpt-oss:120b-cloud glm-5:cloud ");
}

// What the engine refuses must not be called added.
TEST_F(Config, EveryPresetIsOneThatTheEngineTakes) {
  for (const ProviderPreset& preset : provider_presets()) {
    if (preset.name == "apple") continue;
    EXPECT_EQ(problem_of(add_preset_provider(preset.name)), "") << preset.name;
    // Removed again, so that each preset is tried without the connections of those before it.
    EXPECT_EQ(problem_of(remove_provider(preset.name)), "") << preset.name;
  }
}

TEST_F(Config, RefusesWhatCantWork) {
  // Gives the message of the refusal, or an empty text when the provider was saved.
  const auto add = [](std::string_view name, std::string_view url) {
    return problem_of(save_custom_provider(name, url, "openai-chat-completions", "", true));
  };
  // Must succeed, blanks and all: the last case below needs "my-llm" to exist with another
  // address.
  ASSERT_EQ(add(" my-llm ", " https://one.example/v1 "), "");
  EXPECT_EQ(setting({"providers", "my-llm", "base_url"}), R"("https://one.example/v1")");
  // The first four are refused by the checks at the start of save_custom_provider. The plain http
  // address and the name "gateway" pass those and are refused when the connection is stored, hence
  // reasons that name the settings.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"-x", "https://a.example", "Use letters"},
      {"a b", "https://a.example", "Use letters"},
      {"grok", "https://a.example", "taken by a built-in"},
      {"b", "ftp://a.example", "must start with http"},
      {"b", "http://192.168.1.5:8000/v1", "providers.b.base_url"},
      {"gateway", "https://a.example", "providers"},
      {"my-llm", "https://two.example/v1", "in use"},
  };
  for (const auto& [name, url, reason] : cases) EXPECT_THAT(add(name, url), HasSubstr(reason)) << name << url;
}

TEST_F(Config, AKeyNeverGoesToAnotherAddress) {
  // The key is there before any connection, so only the preset tells which address it belongs to.
  ASSERT_TRUE(save_provider_key("groq", "for-groq"));
  // This isn't the preset's address, so the key has to be dropped and not used for the new one.
  ASSERT_TRUE(save_custom_provider("groq", "https://else.example/v1", "openai-chat-completions", "", true));
  EXPECT_TRUE(read_keys().empty());
}

TEST_F(Config, GivesConnectionsWrittenByHandTheirThinkingLevels) {
  // Three states of a file written by hand: a protocol under another name and no efforts, efforts
  // of the user's own, and a model whose efforts use a token budget.
  folder_.write("settings.json", R"({"providers": {
    "openai": {"auth": {"type": "none"}, "protocol": "openai-compatible", "base_url": "https://api.openai.com/v1"},
    "xai": {"auth": {"type": "none"}, "base_url": "https://api.x.ai/v1", "protocol": "openai-chat-completions",
      "model_defaults": {"context_window": 5000, "reasoning_efforts": {"high": {"a": 1}}}},
    "anthropic": {"auth": {"type": "none"}, "base_url": "https://api.anthropic.com/v1", "protocol": "anthropic-messages",
      "model_metadata": {"claude-opus-5": {"context_window": 7000,
        "reasoning_efforts": {"high": {"thinking": {"type": "enabled", "budget_tokens": 9}}}}}}}})");
  repair_connections();
  EXPECT_EQ(setting({"providers", "openai", "protocol"}), R"("openai-chat-completions")");
  EXPECT_THAT(setting({"providers", "openai", "model_defaults", "reasoning_efforts"}), HasSubstr("xhigh"));
  // Defaults that already have efforts stay exactly as written, even the window of 5000.
  EXPECT_EQ(setting({"providers", "xai", "model_defaults"}),
            R"({"context_window":5000,"reasoning_efforts":{"high":{"a":1}}})");
  EXPECT_THAT(setting({"providers", "anthropic", "model_metadata", "claude-opus-5", "reasoning_efforts"}),
              testing::Not(HasSubstr("budget_tokens")));
  const std::string repaired = folder_.read("settings.json");
  // A second run must change nothing, or the file would be rewritten with each repair.
  repair_connections();
  EXPECT_EQ(folder_.read("settings.json"), repaired);
}

TEST_F(Config, LeavesDamagedFilesAlone) {
  // Both files break off in the middle, so neither can be parsed.
  folder_.write("keys.json", R"({"groq":"one",)");
  folder_.write("settings.json", "{ \"provider\": ");
  EXPECT_THAT(problem_of(save_provider_key("xai", "two")), HasSubstr("keys.json is damaged"));
  EXPECT_THAT(problem_of(add_preset_provider("xai")), HasSubstr("mended first"));
  // Compared as raw text: a refused change must not replace what the user might still mend.
  EXPECT_EQ(folder_.read("keys.json"), R"({"groq":"one",)");
  EXPECT_EQ(folder_.read("settings.json"), "{ \"provider\": ");
}

TEST_F(Config, SelectsModelsByTheirProvider) {
  // The provider isn't connected yet, so selecting its model also adds it from its preset. The
  // model id keeps its own slash.
  ASSERT_EQ(problem_of(select_model("openrouter/openai/gpt-4.1")), "");
  EXPECT_EQ(setting({"provider"}), R"("openrouter")");
  EXPECT_EQ(setting({"models", "openrouter"}), R"("openai/gpt-4.1")");
  // The choice is kept by provider under "models", not in a single "model" value.
  EXPECT_EQ(setting({"model"}), "-");
  // Neither connected nor a preset, so there is nothing to add.
  EXPECT_EQ(problem_of(select_model("nobody/x")), "unknown provider");
}

TEST_F(Config, TellsTheEngineWhatTheUserChose) {
  // Holds a value above the 80 expected below and a provider "b" that is no object, which must not
  // get in the way of "a".
  folder_.write("settings.json", R"({"auto_compact_percent": 95,
    "providers": {"a": {"auth": {"type": "bearer", "env": "A_KEY"}}, "b": 5}})");
  folder_.write("keys.json", R"({"a": "secret", "b": "unused"})");
  folder_.write("desktop.json", R"({"proxy": {"url": "http://p.example", "noProxy": ""}})");
  ASSERT_TRUE(db::set_pref("run_budget", "quick"));
  ASSERT_TRUE(db::set_pref("prompt_caching", false));
  // Set in the process itself, to see that the engine is still given a value from there.
  setenv("TARV_TURN_INPUT_LIMIT", "7", 1);
  const env::Map variables = *engine_command().environment;
  // Taken back before the checks, so that it doesn't reach other tests in this process.
  unsetenv("TARV_TURN_INPUT_LIMIT");
  // The stored key of "a" arrives under the variable that its connection names, A_KEY. The caching
  // preference of false arrives as "0".
  const std::pair<const char*, const char*> expected[] = {{"TARV_TURN_INPUT_LIMIT", "7"},
                                                          {"TARV_MAX_AGENT_STEPS", "6"},
                                                          {"A_KEY", "secret"},
                                                          {"HTTPS_PROXY", "http://p.example"},
                                                          {"TARV_PROMPT_CACHING", "0"},
                                                          {"TARV_TRIVIAL_FAST_PATH", "1"},
                                                          {"TARV_CACHE_WARMING", "0"},
                                                          {"TARV_AUTO_COMPACT_PERCENT", "80"}};
  for (const auto& [name, value] : expected) {
    const auto found = variables.find(name);
    // A variable that is absent shows up as "(none)" in the failure, apart from one that is set
    // but empty.
    EXPECT_EQ(found == variables.end() ? "(none)" : found->second, value) << name;
  }
  // The empty "noProxy" must not be passed on as an empty variable; being absent or having a value
  // are both fine.
  EXPECT_FALSE(variables.contains("NO_PROXY") && variables.at("NO_PROXY").empty());
}

}  // namespace
}  // namespace tarv::config
