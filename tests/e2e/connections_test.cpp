// Custom connections, as users describe them in their settings.
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

// Points the connection at the scripted model and has its token come from a helper: sh -c runs the
// script and its output is read as the answer. useModel goes first, so that the providers written
// here are the ones that stand.
void useHelper(Tarv& tarv, const ScriptedModel& model, const char* script) {
  tarv.useModel(model);
  tarv.set(
      "providers",
      json::Object{
          {"scripted", json::Object{{"protocol", "openai-responses"},
                                    {"base_url", model.url()},
                                    {"auth", json::Object{{"type", "command"},
                                                          {"command", json::Array{"sh", "-c", script}}}}}}});
}

// The first request is refused with 401, which must lead to a second run of the helper and a
// second request, not to an error.
TEST(Connections, GetTheirTokenFromAHelperAndAnotherWhenItIsRefused) {
  ScriptedModel model({failure(401, "{}"), say("Hello.")});
  Tarv tarv;
  // Each run appends an x to a file and puts the file's content into the token. So the first token
  // is tx and the second txx, and a reused token would be noticed.
  useHelper(tarv, model,
            R"(printf x >> runs; echo "{\"token\":\"t$(cat runs)\",\"headers\":{\"X-Team\":\"blue\"}}")");
  EXPECT_EQ(tarv.run({"ask", "hi"}).output, "Hello.\n");
  EXPECT_EQ(model.request(0).header("authorization"), "Bearer tx");
  EXPECT_EQ(model.request(1).header("authorization"), "Bearer txx");
  EXPECT_EQ(model.request(1).header("x-team"), "blue");
}

TEST(Connections, SayWhyTheirHelperFailed) {
  ScriptedModel model({});
  Tarv tarv;
  // The message must carry both the exit status and what the helper wrote to its error output.
  useHelper(tarv, model, "echo 'sign in first' >&2; exit 3");
  const Ended ended = tarv.run({"ask", "hi"});
  EXPECT_EQ(ended.status, 1);
  EXPECT_TRUE(ended.errors.contains("scripted (sh) failed: the helper exited with status 3: sign in first"))
      << ended.errors;
  // Without a token no request may go out.
  EXPECT_TRUE(model.requests().empty());
}

// What listens there is not the maker's gateway.
TEST(Connections, ATestAddressGetsNoRealKey) {
  ScriptedModel model({});
  // The first address has the accepted form and is turned down by this build all the same; the
  // second fails on its form. Hence two different messages.
  const std::pair<std::string, std::string_view> addresses[] = {
      {model.url(), "Gateway endpoint is not supported in this build."},
      {"http://example.com:80", "gateway_endpoint.base_url must be http://127.0.0.1:<port>"}};
  for (const auto& [address, answer] : addresses) {
    // A new home for each address, so that no setting of the first round reaches the second.
    Tarv tarv;
    tarv.useModel(model, Wire::gateway);
    tarv.environment["QUORVEL_OIDC_TOKEN"] = "real-token";
    tarv.set("gateway_endpoint", json::Object{{"base_url", address}, {"key_file", "test.key"}});
    const Ended ended = tarv.run({"ask", "hi"});
    EXPECT_EQ(ended.status, 1);
    EXPECT_TRUE(ended.errors.contains(answer)) << ended.errors;
  }
  EXPECT_TRUE(model.requests().empty());
  // Requests of other kinds may have arrived, but none may carry the token from the environment.
  for (const ModelRequest& request : model.otherRequests()) EXPECT_EQ(request.header("authorization"), "");
}

// The message has to lead to the place: file, path of the key, and what is wrong with it.
TEST(Connections, NameTheMistakeInTheirDefinition) {
  Tarv tarv;
  tarv.set("provider", "mine");
  tarv.set("providers", json::Object{{"mine", json::Object{{"protocol", "http"}}}});
  const std::string_view mistake = "~/.tarv/settings.json: providers.mine.protocol: the protocol is openai-";
  EXPECT_TRUE(tarv.run({"ask", "hi"}).errors.contains(mistake));
  // With --json the same message is expected on the normal output instead of the error output.
  EXPECT_TRUE(tarv.run({"ask", "--json", "hi"}).output.contains(mistake));
}

}  // namespace
}  // namespace tarv::test::e2e
