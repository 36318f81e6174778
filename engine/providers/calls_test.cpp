// Whole calls against a scripted model: encoder, HTTP, decoder and driver.
#include <gtest/gtest.h>

#include "engine/providers/build_call.h"
#include "engine/providers/configured_backend.h"
#include "tests/support/scripted_model.h"

namespace tarv::providers {
namespace {

using test::ScriptedModel;

ConfiguredProvider connection(const ScriptedModel& model, Protocol protocol) {
  ConfiguredProvider provider{.name = "local", .baseUrl = model.url(), .protocol = protocol};
  provider.auth = ConnectionAuth::bearer;
  provider.authEnv = "LOCAL_KEY";
  ModelSpec spec{.id = "scripted"};
  spec.reasoningEfforts = {{.effort = "high", .fields = {{"effort_field", "\"high\""}}}};
  provider.modelMetadata = {spec};
  return provider;
}

ModelCallRequest question(const std::string& text) {
  ModelCallRequest request;
  request.model.model = "scripted";
  request.credential =
      Credential{.kind = CredentialKind::configured, .secret = SecretString("sk-secret-key")};
  request.messages.push_back({.role = Role::user, .text = text});
  return request;
}

constexpr Protocol protocols[] = {Protocol::openaiChatCompletions, Protocol::openaiResponses,
                                  Protocol::anthropicMessages};

TEST(Calls, AnswerAlikeOverEveryWireForm) {
  for (const Protocol protocol : protocols) {
    SCOPED_TRACE(protocolName(protocol));
    ScriptedModel model({test::think("Hm.")
                             .say("Let me look.")
                             .call("read", R"({"path":"ä"})")
                             .call("list", "{}")
                             .usage(20, 7, 5)});
    const auto backend = configuredBackend(connection(model, protocol), nullptr);
    ModelCallRequest request = question("What is there?");
    request.tools = {{.name = "read", .description = "Reads"}, {.name = "list", .description = "Lists"}};
    std::string text, reasoning;
    request.onEvent = [&](const StreamEvent& event) {
      if (const auto* piece = std::get_if<stream::TextPiece>(&event)) text += piece->text;
      if (const auto* piece = std::get_if<stream::ReasoningPiece>(&event)) reasoning += piece->text;
    };
    CallFailureNote note;
    const auto outcome = buildCallOutcome(*backend, request, note);
    ASSERT_TRUE(outcome) << errorName(outcome.error());
    const auto& reply = std::get<ModelReply>(*outcome);
    EXPECT_EQ(reply.text, "Let me look.");
    EXPECT_EQ(text, reply.text);
    EXPECT_TRUE(reasoning.starts_with("Hm."));
    ASSERT_EQ(reply.calls.size(), 2u);
    EXPECT_EQ(reply.calls[0].name, "read");
    EXPECT_EQ(reply.calls[0].arguments, R"({"path":"ä"})");
    EXPECT_EQ(reply.calls[1].name, "list");
    EXPECT_EQ(reply.finish, FinishReason::toolCalls);
    EXPECT_EQ(reply.usage.input, 20u);
    EXPECT_EQ(reply.usage.output, 7u);
    EXPECT_EQ(reply.usage.cacheRead, 5u);
    EXPECT_FALSE(reply.replay.empty());
    EXPECT_TRUE(note.admitted && note.requestSent);
    EXPECT_EQ(model.request(0).header("authorization"), "Bearer sk-secret-key");
  }
}

}  // namespace
}  // namespace tarv::providers
