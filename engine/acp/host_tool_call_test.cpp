/*
 * Checks the round trip of a tool call with a second thread in the client's place. `call` starts
 * that thread, which waits for the request line, keeps it in `asked` and settles it by its id,
 * while the test thread waits in `callHostTool`. The tests then look at both the request and the
 * output made from the answer.
 */
#include "engine/acp/host_tool_call.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/acp/testing.h"

namespace tarv::acp {
namespace {

struct HostToolCall : testing::Test {
  // Has the client answer as soon as it is asked.
  Result<ToolOutput> call(std::optional<std::string_view> answer) {
    // Joined when `call` returns, so `asked` is complete before a test reads it. A request that is
    // never written would leave this thread spinning.
    std::jthread client([&] {
      while ((asked = lines.lines()).empty()) std::this_thread::yield();
      const auto request = json::parse(asked);
      // No answer settles the request without a result, which is not the same as a result that
      // can't be read.
      server.requests.settle(*request->find("id")->integer(),
                             answer ? std::optional(*json::parse(*answer)) : std::nullopt);
    });
    return callHostTool(server, {.id = "c1", .name = "notify", .arguments = R"({"times":"2"})"},
                        cancel.token());
  }

  test::ClientLines lines;
  AcpServer server{lines, {}};
  CancelSource cancel;
  std::string asked;
};

TEST_F(HostToolCall, GivesTheModelWhatTheClientAnswers) {
  const json::Value tools = *json::parse(
      R"([{"name":"notify","description":"","inputSchema":{"properties":{"times":{"type":"integer"}}}}])");
  // The declared schema is what turns the "2" of the fixture's call into the number 2. The other
  // tests declare no tools, so there the arguments go out unchanged.
  server.hostTools = *HostTools::read(&tools);
  EXPECT_EQ(call(R"({"content":"told"})")->text, "told");
  EXPECT_TRUE(asked.contains(
      R"("method":"libtarv/tool_call","params":{"sessionId":"","name":"notify","toolCallId":"c1","input":{"times":2}})"))
      << asked;
  const auto failed = call(R"({"content":"no","isError":true})");
  EXPECT_TRUE(failed->failed);
  EXPECT_EQ(failed->text, "no");
}

TEST_F(HostToolCall, TakesImages) {
  // The quotes are escaped because the rich content is itself a string of JSON. The 7 beside the
  // image is no image and has to be left out with a note.
  const std::string image = R"({\"type\":\"image\",\"mimeType\":\"image/png\",\"data\":\"iVBORw0KGgo=\"})";
  const auto output = call(
      fmt::format(R"({{"contentType":"rich","content":"{{\"text\":\"seen\",\"images\":[{},7]}}"}})", image));
  EXPECT_EQ(output->text, "[Unsupported tool images were omitted.]\nseen");
  EXPECT_EQ(output->images.size(), 1u);
}

TEST_F(HostToolCall, TellsTheModelWhatWentWrong) {
  // The last two cases show the order of the checks: an empty text is still a text, so it gets as
  // far as the missing images.
  const std::pair<std::optional<std::string_view>, std::string_view> cases[] = {
      {std::nullopt, "Host tool failed"},
      {"7", "Host tool returned an invalid result"},
      {R"({"contentType":"rich","content":"x"})", "Host tool returned invalid image content"},
      {R"({"contentType":"rich","content":"{}"})", "Host image result requires text"},
      {R"({"contentType":"rich","content":"{\"text\":\"\"}"})", "Host image result requires images"},
  };
  for (const auto& [answer, text] : cases) {
    const auto output = call(answer);
    EXPECT_TRUE(output->failed);
    EXPECT_EQ(output->text, text);
  }
  // Has to come last, as `call` uses the same token. Nobody answers this request; the cancel alone
  // ends it.
  cancel.cancel();
  EXPECT_EQ(callHostTool(server, {.name = "notify", .arguments = "{}"}, cancel.token()).error(),
            Error::Cancelled);
}

}  // namespace
}  // namespace tarv::acp
