#include "engine/config/connections/provider_definition.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/base/digest/digest.h"
#include "engine/config/connections/base_url.h"

namespace tarv {
namespace {

struct Refusal {
  Error error;
  std::string path;
  bool operator==(const Refusal&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Refusal& refusal) {
  return out << errorName(refusal.error) << " at " << refusal.path;
}

// What the reader says of a `providers` object; Error::None when it takes it.
Refusal refusalOf(const std::string& text, const ModSource* mod = nullptr) {
  const auto value = json::parse(text);
  EXPECT_TRUE(value) << text;
  ConfigPath path;
  const auto set = connections::parseObject(value.value_or(json::Value()), mod, path);
  return {set ? Error::None : set.error(), path.text()};
}

// A sound connection "a" with more members, or with others in their place.
std::string connection(const std::string& more) {
  return R"({"a": {"protocol": "openai-chat-completions", "base_url": "https://example.com/v1",)"
         R"("auth": {"type": "none"})" +
         (more.empty() ? "" : ", " + more) + "}}";
}

TEST(ProviderDefinition, ReadsAFullConnection) {
  const auto value = json::parse(R"({
    "local": {
      "protocol": "anthropic-messages", "base_url": "http://localhost:8080/v1/", "tool_choice_mode": "send",
      "auth": {"type": "bearer", "env": "MY_KEY"}, "fetch_models": true, "title_model": "small one",
      "headers": {"X-Team": {"env": "TEAM"}}, "timeouts": {"stall_ms": 86400000},
      "model_defaults": {"request": {"top_k": 5.0, "meta": {"a": [1]}}},
      "model_metadata": {"big": {"context_window": 200000, "max_output_tokens": 4096, "supports_vision": true,
                                 "reasoning_efforts": {"low": {"budget": 1}, "v1.high": {}}}}
    },
    "Google": {"anything": 1}
  })");
  ASSERT_TRUE(value);
  ConfigPath path;
  const auto set = connections::parseObject(*value, nullptr, path);
  ASSERT_TRUE(set) << errorName(set.error()) << path.text();
  ASSERT_EQ(set->providers.size(), 1u);
  const ConfiguredProvider& local = set->providers[0];
  EXPECT_EQ(local.baseUrl, "http://localhost:8080/v1");
  EXPECT_EQ(local.protocol, Protocol::anthropicMessages);
  EXPECT_EQ(local.authEnv, "MY_KEY");
  EXPECT_TRUE(local.sendToolChoice && local.fetchModels);
  EXPECT_EQ(local.titleModel, "small one");
  EXPECT_EQ(local.headers.at(0).env, "TEAM");
  EXPECT_EQ(local.timeouts.stallMs, 86400000u);
  EXPECT_EQ(local.modelDefaults->request->at(0).valueJson, "5.0");
  EXPECT_EQ(local.modelDefaults->request->at(1).valueJson, R"({"a":[1]})");
  EXPECT_EQ(local.modelMetadata.at(0).reasoningEfforts.at(1).effort, "v1.high");
  ASSERT_EQ(set->warnings.size(), 1u);
  EXPECT_EQ(set->warnings[0],
            "providers.Google: google is now tarv's own provider; rename this connection to keep using it");
}

TEST(ProviderDefinition, NamesTheBrokenRuleAndItsPlace) {
  using E = Error;
  const std::string long65(65, 'a');
  const struct {
    std::string text;
    Refusal refusal;
  } cases[] = {
      {"[]", {E::InvalidObject, ""}},
      {R"({"1a": {}})", {E::InvalidProviderId, "1a"}},
      {R"({"a b": {}})", {E::InvalidProviderId, "\"a b\""}},
      {R"({"GROK": {}})", {E::ReservedProviderId, "GROK"}},
      {fmt::format(R"({{"{}": {{}}}})", long65), {E::LimitExceeded, std::string(48, 'a') + "…"}},
      {R"({"a": []})", {E::InvalidObject, "a"}},
      {R"({"a": {}})", {E::MissingField, "a.protocol"}},
      {R"({"a": {"protocol": "OpenAI-Responses"}})", {E::InvalidProtocol, "a.protocol"}},
      {connection(R"("colour": 1)"), {E::UnknownField, "a.colour"}},
      {connection(R"("base_url": "http://example.com")"), {E::InsecureBaseUrl, "a.base_url"}},
      {connection(R"("auth": {"type": "bearer"})"), {E::MissingField, "a.auth.env"}},
      {connection(R"("auth": {"type": "bearer", "env": "1A"})"), {E::InvalidEnvironmentName, "a.auth.env"}},
      {connection(R"("auth": {"type": "none", "env": "A"})"), {E::InvalidAuth, "a.auth"}},
      {connection(R"("auth": {"type": "command", "command": ["bin/x"]})"),
       {E::InvalidAuth, "a.auth.command"}},
      {connection(R"("auth": {"type": "command", "command": ["x", ""]})"),
       {E::InvalidAuth, "a.auth.command"}},
      {connection(R"("auth": {"type": "command", "command": ["x", "a\u0000b"]})"),
       {E::InvalidAuth, "a.auth.command"}},
      {connection(R"("auth": {"type": "command", "command": ["/bin/x", "a b"]})"), {}},
      {connection(R"("tool_choice_mode": "Send")"), {E::InvalidToolChoiceMode, "a.tool_choice_mode"}},
      {connection(R"("fetch_models": 1)"), {E::InvalidConnectionOption, "a.fetch_models"}},
      {connection(R"("vision_model": " x")"), {E::InvalidModelId, "a.vision_model"}},
      {connection(R"("headers": {"X Y": {"env": "A"}})"), {E::InvalidHeaderName, "a.headers.\"X Y\""}},
      {connection(R"("headers": {"Authorization": {"env": "A"}})"),
       {E::ReservedHeader, "a.headers.Authorization"}},
      {connection(R"("headers": {"X": {"env": "A"}, "x": {"env": "A"}})"),
       {E::DuplicateField, "a.headers.x"}},
      {connection(R"("headers": {"X": "two\nlines"})"), {E::InvalidHeader, "a.headers.X"}},
      {connection(R"("timeouts": {"stall_ms": 0})"), {E::InvalidTimeout, "a.timeouts.stall_ms"}},
      {connection(R"("timeouts": {"stall_ms": 86400001})"), {E::InvalidTimeout, "a.timeouts.stall_ms"}},
      {connection(R"("model_defaults": {"request": {"stream": 1}})"),
       {E::ReservedRequestField, "a.model_defaults.request.stream"}},
      {connection(R"("model_defaults": {"request": {"system": 1}})"), {}},
      {connection(R"("model_defaults": {"context_window": 5, "max_output_tokens": 6})"),
       {E::InvalidModelMetadata, "a.model_defaults.max_output_tokens"}},
      {connection(
           R"("protocol": "openai-responses", "model_defaults": {"output_limit_field": "max_tokens"})"),
       {E::InvalidModelMetadata, "a.model_defaults.output_limit_field"}},
      {connection(R"("model_metadata": {"m": {"reasoning_efforts": {"Default": {}}}})"),
       {E::InvalidEffortLevel, "a.model_metadata.m.reasoning_efforts.Default"}},
      {connection(R"("model_metadata": {"m": {"request": {"x": )" + std::string(17, '[') +
                  std::string(17, ']') + "}}}"),
       {E::InvalidRequestFields, "a.model_metadata.m.request.x"}},
      {connection(R"("model_metadata": {"m": {"request": {"x": ")" + std::string(16384, 'x') + "\"}}}"),
       {E::LimitExceeded, "a.model_metadata.m.request.x"}},
  };
  for (const auto& c : cases) EXPECT_EQ(refusalOf(c.text), c.refusal) << c.text.substr(0, 200);
}

TEST(ProviderDefinition, AModsProgramStaysInsideTheMod) {
  const ModSource mod{"tools", "/home/u/.tarv/mods/tools"};
  const auto program = [&](const std::string& text) {
    const auto value =
        json::parse(connection(R"("auth": {"type": "command", "command": [")" + text + "\"]}"));
    ConfigPath path;
    const auto set = connections::parseObject(*value, &mod, path);
    return set ? set->providers[0].authCommand[0] : std::string(errorName(set.error()));
  };
  EXPECT_EQ(program("./bin/login"), "/home/u/.tarv/mods/tools/bin/login");
  EXPECT_EQ(program("login"), "login");
  EXPECT_EQ(program("bin/../../x"), "InvalidAuth");
  EXPECT_EQ(program("bin/"), "InvalidAuth");
  EXPECT_EQ(program(".."), "InvalidAuth");
  EXPECT_EQ(refusalOf(R"({"google": {}})", &mod), (Refusal{Error::ReservedProviderId, "google"}));
}

TEST(BaseUrl, TakesAndRefuses) {
  const struct {
    std::string_view url;
    Error error;
  } cases[] = {
      {"https://example.com", Error::None},
      {"HTTPS://example.com:65535/a%20b/", Error::None},
      {"https://[2001:db8::1]:8443/v1", Error::None},
      {"http://[::1]:80", Error::None},
      {"http://127.0.0.1", Error::None},
      {"http://127.0.0.2", Error::InsecureBaseUrl},
      {"ftp://example.com", Error::InsecureBaseUrl},
      {"", Error::InvalidBaseUrl},
      {"https:/example.com", Error::InvalidBaseUrl},
      {"https://", Error::InvalidBaseUrl},
      {"https://[", Error::InvalidBaseUrl},
      {"https://[::1", Error::InvalidBaseUrl},
      {"https://[1::2::3]", Error::InvalidBaseUrl},
      {"https://[::1]x", Error::InvalidBaseUrl},
      {"https://user@example.com", Error::InvalidBaseUrl},
      {"https://user:pass@example.com", Error::InvalidBaseUrl},
      {"https://example.com/?a", Error::InvalidBaseUrl},
      {"https://example.com/#a", Error::InvalidBaseUrl},
      {"https://example.com:0", Error::InvalidBaseUrl},
      {"https://example.com:", Error::InvalidBaseUrl},
      {"https://example.com:123456", Error::InvalidBaseUrl},
      {"https://-example.com", Error::InvalidBaseUrl},
      {"https://example.com/a%0a", Error::InvalidBaseUrl},
      {"https://example.com/a%2", Error::InvalidBaseUrl},
      {"https://example.com/a%", Error::InvalidBaseUrl},
      {"https://example.com\\@127.0.0.1", Error::InvalidBaseUrl},
      {"http://localhost%2e:80", Error::InvalidBaseUrl},
      {"https://exa mple.com", Error::InvalidBaseUrl},
  };
  for (const auto& c : cases) {
    const auto result = connections::checkBaseUrl(c.url);
    EXPECT_EQ(result ? Error::None : result.error(), c.error) << c.url;
  }
  EXPECT_EQ(connections::checkBaseUrl("https://e.com/" + std::string(2048, 'a')).error(),
            Error::LimitExceeded);
}

TEST(ConfiguredProviderDigest, ChangesWithTheEndpointOnly) {
  ConfiguredProvider provider{.name = "a", .baseUrl = "https://example.com", .auth = ConnectionAuth::bearer};
  provider.authEnv = "KEY";
  const auto digest = connections::configuredProviderDigest(provider);
  provider.headers = {{"X", "Y"}};
  provider.timeouts.stallMs = 5;
  provider.modName = "mod";
  EXPECT_EQ(connections::configuredProviderDigest(provider), digest);
  provider.modFolder = "/mods/a";
  EXPECT_NE(connections::configuredProviderDigest(provider), digest);
}

TEST(ConfiguredProviderDigest, StaysWhenTheKeyIsKeptElsewhere) {
  ConfiguredProvider provider{.name = "a", .baseUrl = "https://example.com", .auth = ConnectionAuth::bearer};
  provider.authEnv = "KEY";
  const auto digest = connections::configuredProviderDigest(provider);
  provider.auth = ConnectionAuth::command;
  for (const char* program : {"/apps/Tarv-1.AppImage", "/apps/Tarv-2.AppImage"}) {
    provider.authCommand = {program, "provider-key", "a"};
    EXPECT_EQ(connections::configuredProviderDigest(provider), digest);
  }
  provider.authCommand = {"/bin/other", "token"};
  EXPECT_NE(connections::configuredProviderDigest(provider), digest);

  // As earlier versions pinned a session of {"type": "bearer", "env": "KEY"}.
  provider.auth = ConnectionAuth::bearer;
  std::string before = "tarv-configured-provider-v1";
  for (const std::string field : {"a", "openai-chat-completions", "https://example.com", "bearer", "KEY"})
    before += std::string(7, '\0') + static_cast<char>(field.size()) + field;
  EXPECT_TRUE(connections::isConnectionOf(provider, digest::sha256(before)));
  provider.authEnv = "OTHER";
  EXPECT_FALSE(connections::isConnectionOf(provider, digest::sha256(before)));
}

}  // namespace
}  // namespace tarv
