/*
 * Runs ask() against a loopback server and checks both sides of the exchange: the path, key and
 * body that go out, and the outcome made of what comes back. The server's handler shares head,
 * body, status and answer with the test by reference, so status and answer must be set before each
 * call, while head and body hold the latest request. Targets are chosen through environment
 * variables, which the tests remove again.
 */
#include "engine/providers/review_service.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "engine/base/json/json.h"
#include "tests/support/loopback_server.h"

namespace tarv::reviewService {
namespace {

using testing::HasSubstr;

TEST(ReviewService, AnswersLikeAReviewerModelOrNotAtAll) {
  std::string head, body, status = "200 OK", answer;
  test::LoopbackServer server([&](test::Connection& connection) {
    head = connection.readUntil("\r\n\r\n");
    // 16 is the length of "Content-Length: ", so strtoul starts at the digits and stops at the
    // line end.
    const std::size_t size = head.find("Content-Length: ");
    body = connection.readExactly(std::strtoul(head.c_str() + size + 16, nullptr, 10));
    connection.send("HTTP/1.1 " + status + "\r\nConnection: close\r\nContent-Length: " +
                    std::to_string(answer.size()) + "\r\n\r\n" + answer);
  });
  ModelCallRequest review;
  review.instructions = {{.role = Role::system, .text = "the policy"}};
  review.messages.push_back({.text = "the evidence"});
  const ToolCall action{.id = "7", .name = "shell", .arguments = R"({"command":"ls"})"};
  const auto asked = [&](const Target& target) { return ask(target, review, action); };

  setenv("TARV_TEST_GATEWAY_CHAT_URL", (server.url() + "/v4/ai/language-model").c_str(), 1);
  const auto target =
      throughGateway(Credential{.secret = SecretString("key-of-the-gateway"), .teamId = "t1"});
  // The first target already holds its address, so this change can't move it. The variable is
  // removed before ASSERT_TRUE, which would leave the test at once and let it leak into later
  // ones.
  setenv("TARV_TEST_GATEWAY_CHAT_URL", (server.url() + "/chat").c_str(), 1);
  EXPECT_FALSE(throughGateway(std::nullopt));
  unsetenv("TARV_TEST_GATEWAY_CHAT_URL");
  ASSERT_TRUE(target);

  answer = R"({"answers":{"decision":{"choice":"caution","probabilities":{"clear":0.25}}}})";
  auto outcome = asked(*target);
  ASSERT_TRUE(outcome);
  const auto& reply = std::get<ModelReply>(*outcome);
  ASSERT_EQ(reply.calls.size(), 1u);
  EXPECT_EQ(reply.calls[0].name, "permission_decision");
  EXPECT_THAT(reply.calls[0].arguments,
              HasSubstr(R"("decision":"caution","rationale":"jev choice=caution p_clear=0.25)"));
  EXPECT_THAT(head, testing::StartsWith("POST /v4/ai/evaluation-model "));
  EXPECT_THAT(head, HasSubstr("Bearer key-of-the-gateway\r\n"));
  const auto sent = json::parse(body);
  ASSERT_TRUE(sent);
  EXPECT_EQ(json::textMember(*sent->find("state"), "review_context"), "the evidence");
  EXPECT_EQ(json::textMember(*sent->find("state"), "pending_action_arguments"), action.arguments);

  // No JSON, no answers, and a choice spelled with a capital: each comes back as a reply that
  // isn't completed, not as an error.
  for (const char* wrong : {"clear", "{}", R"({"answers":{"decision":{"choice":"Clear"}}})"}) {
    answer = wrong;
    outcome = asked(*target);
    ASSERT_TRUE(outcome);
    EXPECT_FALSE(std::get<ModelReply>(*outcome).completed) << wrong;
  }
  status = "429 Too Many Requests";
  outcome = asked(*target);
  ASSERT_TRUE(outcome);
  EXPECT_EQ(std::get<ProviderFailure>(*outcome).kind, ProviderErrorKind::rateLimited);
}

TEST(ReviewService, IsReachedWithAKeyOfItsOwnFirst) {
  EXPECT_TRUE(isNamed(" typesafe-ai/jev ") && isNamed("typesafeai/jev") && !isNamed("jev"));
  setenv("TYPESAFE_BASE_URL", "http://127.0.0.1:1/v1/systemone", 1);
  // A key of blanks counts as none.
  setenv("TYPESAFE_API_KEY", "  ", 1);
  EXPECT_FALSE(direct());
  setenv("TYPESAFE_API_KEY", " k ", 1);
  EXPECT_EQ(direct().value().key.view(), "k");
  unsetenv("TYPESAFE_API_KEY");
  unsetenv("TYPESAFE_BASE_URL");
}

}  // namespace
}  // namespace tarv::reviewService
