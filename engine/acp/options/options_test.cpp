/*
 * Runs the session functions against a temporary home and a scripted gateway. The fixture sets up
 * the environment, the model list and the settings, and then opens a session on the connection
 * "local" with the model "small". Most tests change an option through `set`, which gives "ok" or
 * the words of the refusal, and compare what `stored` reads back from the session store or what
 * the server wrote to `out`. The last ones cover listing and renaming sessions and steering a
 * running turn.
 */
#include "engine/acp/options/options.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/acp/options/session_settings.h"
#include "engine/acp/options/sessions.h"
#include "engine/acp/options/steer.h"
#include "engine/config/settings/test_home.h"
#include "engine/sessions/open.h"
#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

using test::ScriptedModel;
using testing::HasSubstr;

// Keeps all that the server writes and never fails, so a test can search the notifications as
// text.
struct Written final : output::Sink {
  Result<> write(std::string_view bytes) override {
    text += bytes;
    return {};
  }
  std::string text;
};

// A server with a session on a connection of the user's own; the gateway lists two models.
class SessionOptions : public testing::Test {
 protected:
  // The order matters: `open` loads the settings, so the environment and the settings file must be
  // there before it.
  SessionOptions() {
    home.set("HOME", home.path());
    home.set("AI_GATEWAY_API_KEY", "key");
    home.set("TARV_TEST_GATEWAY_MODELS_URL", gateway.url() + "/list");
    // Of the two models just "openai/quick" has a fast option. In the settings below, "small" has
    // the efforts low and high and "big" has none.
    gateway.serve("/list",
                  R"({"data":[{"id":"openai/quick","type":"language","fast_options":[{"type":"toggle"}]},)"
                  R"({"id":"maker/plain","type":"language"}]})");
    home.writeSettings(R"({"provider":"local","models":{"local":"small"},"providers":{"local":{
        "protocol":"openai-responses","base_url":"http://127.0.0.1:1","auth":{"type":"none"},
        "model_metadata":{"small":{"reasoning_efforts":{"low":{},"high":{}}},"big":{}}}}})");
    server.store = std::make_shared<sessions::SessionStore>(home.path());
    open();
  }

  // A function of its own because `ASSERT_TRUE` returns from the function and so can't stand in a
  // constructor. Called again by a test, it replaces the session; a stored binding then decides
  // the settings in place of the defaults.
  void open(std::optional<SessionBinding> stored = {}) {
    auto settings = acp::settingsFor(server, home.workspace(), stored);
    ASSERT_TRUE(settings) << settings.error().message << errorName(settings.error().error);
    auto session = std::make_unique<AcpSession>();
    session->settings = std::move(*settings);
    session->store = std::move(
        *sessions::Session::create(server.store, {.workspace = home.workspace(), .host = SessionHost::acp},
                                   {.binding = session->binding()}));
    // Gives the stored session one answered turn, so it isn't empty.
    ASSERT_TRUE(session->store->commitTurn(AnsweredTurn{.user = {.text = "Mend it."}, .assistant = "Done."}));
    ASSERT_TRUE(session->openProvider());
    server.session = std::move(session);
  }

  std::string set(std::string_view option, std::string_view value) {
    json::Value params(json::Object{});
    params.set("sessionId", server.session->id());
    params.set("configId", option);
    params.set("value", value);
    const RpcAnswer answer = acp::setConfigOption(server, params);
    return answer ? "ok" : answer.error().message;
  }
  // Reads the binding from the store, not from the session in memory, and so shows that a change
  // was really kept.
  SessionBinding stored() { return *server.session->store->load()->settings.binding; }

  TestHome home;
  ScriptedModel gateway{};
  Written out;
  // Declared after `out`, which it refers to, so it is also destroyed first.
  AcpServer server{out, {}};
};

// Turns each picker into a line "id=current: values". The client hasn't said that it takes
// updates, so the call waits for the gateway's list and its models are expected too. "small" has
// no fast option, hence four pickers and no switch.
TEST_F(SessionOptions, ListWhatTheUserCanChoose) {
  std::string answer;
  json::JsonWriter writer(answer);
  writer.beginObject();
  acp::writeSessionOptions(writer, server);
  writer.endObject();
  const json::Value options = *json::parse(answer);
  std::vector<std::string> lines;
  for (const json::Value& option : *options.find("configOptions")->array()) {
    std::string line =
        fmt::format("{}={}:", json::textMember(option, "id"), json::textMember(option, "currentValue"));
    for (const json::Value& choice : *option.find("options")->array()) {
      // Choices of the model picker are groups with options of their own; any other choice is
      // wrapped in an array so that one loop serves both.
      const json::Value* models = choice.find("options");
      for (const json::Value& value : models ? *models->array() : json::Array{choice})
        line += fmt::format(" {}", json::textMember(value, "value"));
    }
    lines.push_back(line);
  }
  EXPECT_THAT(lines, testing::ElementsAre(
                         "provider=local: gateway google codex grok local",
                         "model=local/small: gateway/openai/quick gateway/maker/plain local/small local/big",
                         "mode=auto: ask auto full-access", "effort=auto: auto low high"));
  EXPECT_THAT(answer, HasSubstr(R"({"value":"local/small","name":"small","_meta":{"tarv":{"efforts":[)"
                                R"({"value":"low","name":"low"},{"value":"high","name":"high"}]}}})"));
  EXPECT_THAT(answer, HasSubstr(R"("modes":{"currentModeId":"auto","availableModes":[{"id":"ask",)"));
}

TEST_F(SessionOptions, FollowTheListsThatComeLate) {
  server.client.configOptionUpdates = true;
  std::string answer;
  json::JsonWriter writer(answer);
  // The object is left open on purpose of brevity: the text is searched, not parsed.
  acp::writeSessionOptions(writer.beginObject(), server);
  EXPECT_THAT(answer, testing::Not(HasSubstr("gateway/openai/quick"))) << "nobody waits for them";
  while (server.pickers.awaited) acp::deliverConfigUpdate(server);
  // The loop above ends when no list is awaited any more, so by now the update must have been
  // written.
  EXPECT_THAT(out.text, HasSubstr(R"("sessionUpdate":"config_option_update","configOptions":[{)"));
  EXPECT_THAT(out.text, HasSubstr("gateway/openai/quick"));
}

TEST_F(SessionOptions, AChoiceIsKeptWithTheSession) {
  // "local/big" names the provider too; the bare "small" in the next line stays with the session's
  // provider.
  EXPECT_EQ(set("model", "local/big"), "ok");
  EXPECT_EQ(set("model", "small"), "ok");
  EXPECT_EQ(set("effort", "high"), "ok");
  // "small" doesn't list xhigh, yet under this option id it is accepted and stored. Under "effort"
  // the same value is refused, as the next test shows.
  EXPECT_EQ(set("tarv_effort", "xhigh"), "ok");
  EXPECT_EQ(set("mode", "ask"), "ok");
  EXPECT_EQ(stored().model.model, "small");
  EXPECT_EQ(stored().effort.name, "xhigh");
  EXPECT_EQ(server.session->permissionMode, PermissionMode::ask);
  // The mode also goes to the user's settings, where later sessions find it.
  EXPECT_THAT(home.readSettings(), HasSubstr(R"("permission_mode": "ask")"));
  EXPECT_THAT(server.pickers.told, HasSubstr(R"("id":"effort")"));
}

TEST_F(SessionOptions, RefuseWhatCannotBe) {
  // Option, value and the exact words of the refusal. " small" fails for its leading space, "True"
  // for its capital.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"model", " small", "Invalid session model"},
      {"model", "codex/gpt", "tarv needs a Codex subscription login for this model. Run tarv login codex."},
      {"provider", "no provider", "Invalid provider"},
      {"provider", "elsewhere", "Unknown or changed configured provider"},
      {"mode", "yolo", "Unknown mode"},
      {"fast", "True", "Fast mode must be true or false"},
      {"fast", "true", "Fast mode is not available for model \"small\""},
      {"ultrafast", "true", "Ultrafast mode is not available for model \"small\""},
      {"effort", "very high", "Invalid reasoning effort"},
      {"effort", "xhigh", "Reasoning effort is not available for the active model"},
      {"colour", "red", "Unknown config option"},
  };
  const SessionBinding before = stored();
  for (const auto& [option, value, message] : cases) EXPECT_EQ(set(option, value), message) << option;
  // None of the refusals may leave a trace in the store.
  EXPECT_EQ(stored(), before);
  EXPECT_EQ(acp::setConfigOption(server, {}).error().message, "Missing params");
  EXPECT_EQ(acp::setConfigOption(server, json::Object{}).error().message, "Missing sessionId");
  // The params also lack a mode, but the session is checked first.
  EXPECT_EQ(acp::setMode(server, *json::parse(R"({"sessionId":"other"})")).error().message,
            "Session is not active");
}

TEST_F(SessionOptions, AnotherProviderMustShowItsModelsFirst) {
  // The gateway lists "openai/quick" and "maker/plain", so this name is refused and the session
  // stays on "local".
  EXPECT_EQ(set("model", "gateway/maker/none"), "Model is not available for the selected provider");
  EXPECT_EQ(server.session->settings.model.provider.name, "local");
  EXPECT_EQ(set("model", "gateway/openai/quick"), "ok");
  // A default `ProviderRef` stands for the gateway.
  EXPECT_EQ(stored().model, (ModelRef{{}, "openai/quick"}));
  EXPECT_EQ(server.session->settings.credential.credential->secret.view(), "key");
  EXPECT_EQ(set("model", "openai/quick"), "ok") << "the slash is part of its name";
  EXPECT_EQ(set("provider", "local"), "ok");
  // With no model asked for, the switch takes the one saved for "local" in the settings.
  EXPECT_EQ(stored().model.model, "small");
  EXPECT_EQ(set("provider", "gateway"), "ok");
  EXPECT_EQ(stored().model.model, "openai/quick") << "the first of the list";
}

TEST_F(SessionOptions, ASpeedThatTheModelHasNotIsLeft) {
  // Reopens the session with a speed that "small" lacks. Opening takes the binding as it is;
  // `writeSessionOptions` then drops the speed and queues the notice.
  open(SessionBinding{.model = server.session->settings.model, .fast = true});
  std::string answer;
  json::JsonWriter writer(answer);
  acp::writeSessionOptions(writer.beginObject(), server);
  EXPECT_FALSE(server.session->binding().fast);
  EXPECT_THAT(
      server.session->pendingNotices,
      testing::ElementsAre("Fast mode is not available for model \"small\". This session works without it."));
}

TEST_F(SessionOptions, AStoredSessionGoesOnWithItsModel) {
  // "big" lists no efforts, but the stored "low" must come back unchanged.
  SessionBinding last{.model = {server.session->settings.model.provider, "big"}, .effort = {"low"}};
  open(last);
  EXPECT_EQ(server.session->binding(), last);
  // One flipped bit in the digest makes the connection look different from the one the session was
  // stored with.
  last.model.provider.digest->front() ^= 1;
  EXPECT_THAT(acp::settingsFor(server, home.workspace(), last).error().message,
              HasSubstr("custom connection changed"));
}

TEST_F(SessionOptions, SessionsAreListedByFolderAndRenamed) {
  const auto list = [&](std::string_view params) {
    const RpcAnswer answer = acp::listSessions(server, *json::parse(params));
    return answer ? *answer : answer.error().message;
  };
  const std::string rename =
      fmt::format(R"({{"sessionId":"{}","title":" The lamp "}})", server.session->id());
  EXPECT_EQ(acp::renameSession(server, *json::parse(rename)), "{}");
  EXPECT_EQ(acp::renameSession(server, *json::parse(R"({"sessionId":"a","title":"b"})")).error().message,
            "Session is not loaded");
  // The slash at the end of the folder doesn't keep it from matching, and the title has lost its
  // outer spaces.
  EXPECT_THAT(list(fmt::format(R"({{"cwd":"{}/"}})", home.workspace())), HasSubstr(R"("title":"The lamp")"));
  EXPECT_EQ(list(R"({"cwd":"/elsewhere"})"), R"({"sessions":[]})");
  // In turn: no object, a relative folder, a malformed cursor and a cursor that is no string.
  for (const char* bad : {"[]", R"({"cwd":"work"})", R"({"cursor":"v1:017:abc"})", R"({"cursor":5})"})
    EXPECT_EQ(list(bad), "Invalid params");
}

TEST_F(SessionOptions, ATurnIsSteeredWhileItTakesTexts) {
  // `mark` goes into the JSON without quotes, so "true" becomes a boolean and "\"true\"" a string.
  // `out` is cleared so that each check sees the answer to its own request.
  const auto steer = [&](std::string_view blocks, const char* mark = "true") {
    RpcRequest request{.id = 7, .method = "session/prompt"};
    request.params =
        *json::parse(fmt::format(R"({{"sessionId":"{}","prompt":[{}],"_meta":{{"tarv":{{"steer":{}}}}}}})",
                                 server.session->id(), blocks, mark));
    out.text.clear();
    return acp::steer(server, request);
  };
  constexpr std::string_view twice =
      R"({"type":"text","text":""},{"type":"text","text":"a"},{"type":"text","text":"b"})";
  // Before `steering.open()` no turn takes texts, so the request is left to run as a prompt of its
  // own.
  EXPECT_EQ(steer(twice), acp::SteerFate::ownPrompt);
  server.steering.open();
  EXPECT_EQ(steer(twice), acp::SteerFate::settled);
  EXPECT_EQ(out.text, "") << "answered when the turn has taken it";
  // The empty block is dropped and the other two are joined by a line break.
  EXPECT_EQ(server.steering.take().at(0).text, "a\nb");
  // A string is no valid mark, so the request counts as a second prompt and is refused.
  steer(twice, "\"true\"");
  EXPECT_THAT(out.text, HasSubstr("Prompt already in progress"));
  steer(R"({"type":"text","text":" /compact "})");
  EXPECT_THAT(out.text, HasSubstr("Compaction cannot steer a running turn"));
  steer(R"({"type":"image"})");
  EXPECT_THAT(out.text, HasSubstr("text content blocks only"));
  steer(R"({"type":"text","text":""})");
  EXPECT_THAT(out.text, HasSubstr("text cannot be empty"));
}

}  // namespace
}  // namespace tarv
