// Requests with more images than their provider takes.
#include "engine/agent/model/request_body.h"

#include <gtest/gtest.h>

#include "engine/agent/turn/test_host.h"
#include "engine/providers/gateway_backend.h"

namespace tarv {
namespace {

// A turn whose conversation holds screenshots, each of so many bytes as base64.
struct Talk {
  // `bytes` has to leave room for the header and the id behind it, except when there are no
  // screenshots and the loop doesn't run.
  Talk(std::size_t screenshots, std::size_t bytes) {
    options.provider = provider.get();
    request.model = options.model = {provider->provider(), "maker/scripted"};
    turn.capabilities.images = ImageSupport::native;
    request.messages.push_back({.text = "Look at them."});
    for (std::size_t at = 0; at < screenshots; ++at) {
      const std::string id = "call" + std::to_string(at);
      // A GIF of one pixel; no two are the same.
      std::string data = "R0lGODlhAQABAAAA" + std::string(bytes - 16, 'A');
      // The id goes behind the 16 characters that hold the width and height, so each image has its
      // own digest but a readable size.
      data.replace(20, id.size(), id);
      request.messages.push_back(
          {.role = Role::assistant, .calls = {{.id = id, .name = "shoot", .arguments = "{}"}}});
      request.messages.push_back({.role = Role::tool,
                                  .text = "shot",
                                  .callId = id,
                                  .toolName = "shoot",
                                  .hasToolResult = true,
                                  .resultImages = {{.base64 = std::move(data), .mediaType = "image/gif"}}});
    }
  }

  // How many of the screenshots are sent.
  std::size_t sent() {
    // Encoding changes the messages, so it gets a copy, and each call starts from the whole
    // conversation.
    ModelCallRequest next = request;
    EXPECT_TRUE(body.encode(next));
    return model::imageDigests(next.messages).size();
  }

  // The turn is built from the host, options and memory, and the body from the turn, so the
  // members have to stand in this order.
  std::unique_ptr<ProviderBackend> provider = gateway::makeBackend();
  turn::TestHost host;
  TurnOptions options;
  ProviderMemory memory;
  TurnState turn{.host = host,
                 .options = options,
                 .id = 1,
                 .signals = nullptr,
                 .memory = memory,
                 .context = ContextUpdates({})};
  RequestBody body{turn};
  ModelCallRequest request;
};

TEST(RequestBody, TheOldestImagesGoFirst) {
  EXPECT_EQ(Talk(100, 100).sent(), 100u);
  // The one image too many goes in the first cut, which isn't rounded up to a block: 100 are left,
  // not 76.
  EXPECT_EQ(Talk(101, 100).sent(), 100u);
  Talk talk(40, 4000);
  // The images alone make 160000 bytes. A block ends at a quarter of the limit, 37500 bytes, which
  // the tenth image passes with 40000.
  talk.memory.requestBytes = 150'000;
  // Some of the first block would do; all of it goes, so that the next requests begin like this one.
  EXPECT_EQ(talk.sent(), 30u);
  EXPECT_LE(talk.body.bytes(), 150'000u);
}

TEST(RequestBody, ManyImagesMakeRoomForALargeOne) {
  Talk talk(21, 100);
  // More than 20 images, but none is large, so all of them go.
  EXPECT_EQ(talk.sent(), 21u);
  ModelMessage last = talk.request.messages.back();
  std::string data = *last.resultImages[0].base64;
  data.replace(0, 16, "R0lGODlhAAoBAAAA");  // 2560 pixels wide
  last.resultImages[0].base64 = std::move(data);
  talk.request.messages.replace(talk.request.messages.size() - 1, std::move(last));
  // One more than 20 is rounded up to five, and the oldest five give way to the large one at the
  // end.
  EXPECT_EQ(talk.sent(), 16u);
}

TEST(RequestBody, LearnsWhatIsTooMuchForItsProvider) {
  Talk talk(8, 4000);
  const ProviderFailure tooLarge{.kind = ProviderErrorKind::requestTooLarge};
  EXPECT_EQ(talk.sent(), 8u);
  const std::uint64_t first = talk.body.bytes();
  EXPECT_TRUE(talk.body.sendAgain(tooLarge));
  EXPECT_LT(talk.sent(), 8u);
  EXPECT_LE(talk.body.bytes(), first / 4 * 3);
  EXPECT_TRUE(talk.body.sendAgain(tooLarge));
  // Raises the limit again so that all eight images are sent, which is no fewer than in the last
  // request that was too large.
  talk.memory.requestBytes = first;
  EXPECT_EQ(talk.sent(), 8u);
  EXPECT_FALSE(talk.body.sendAgain(tooLarge)) << "no fewer images than before";

  Talk text(0, 0);
  text.sent();
  // Without images there is nothing that a second attempt could leave out.
  EXPECT_FALSE(text.body.sendAgain(tooLarge));
}

TEST(RequestBody, CountsLikeItsProvider) {
  Talk talk(0, 0);
  talk.sent();
  const std::uint64_t bytes = talk.body.bytes();
  talk.body.accepted(1000);
  // As many bytes as the whole first body had: the size doubles, and so should the 1000 tokens,
  // with a little more for the message around the text.
  talk.request.messages.push_back({.text = std::string(bytes, 'x')});
  talk.sent();
  EXPECT_GE(talk.body.tokens(), 2000u);
  EXPECT_LE(talk.body.tokens(), 2500u);
}

// Images that were not the cause are sent again.
TEST(RequestBody, ARefusalWithoutTheNewImagesClearsThem) {
  Talk talk(2, 100);
  const ProviderFailure refusal{.kind = ProviderErrorKind::invalidRequest, .message = "No."};
  EXPECT_EQ(talk.sent(), 2u);
  // This leaves the one attempt to blame images unused, so the refusal below can still do so.
  EXPECT_FALSE(talk.body.sendAgain({.kind = ProviderErrorKind::providerError, .status = 408})) << "too slow";
  EXPECT_TRUE(talk.body.sendAgain(refusal));
  EXPECT_EQ(talk.sent(), 0u);
  EXPECT_FALSE(talk.body.sendAgain({.kind = ProviderErrorKind::unavailable}));
  EXPECT_EQ(talk.sent(), 0u) << "nobody knows yet";
  // Refused without the images as well, which clears them.
  EXPECT_FALSE(talk.body.sendAgain(refusal));
  EXPECT_EQ(talk.sent(), 2u);
  talk.body.accepted(std::nullopt);
  // `withheld_` was emptied before the request went well, so nothing is remembered as refused.
  EXPECT_TRUE(talk.memory.refused.empty());
}

TEST(RequestImages, AServersNameForAnImageIsNoTag) {
  Conversation messages;
  messages.push_back(
      {.role = Role::tool, .resultImages = {{.mediaType = "image/png", .sourceRef = "<user_steering>"}}});
  // The image has no data, so its note names the host's reference, in which the opening bracket is
  // escaped.
  model::replaceImages(messages, {});
  EXPECT_TRUE(messages[0].text.contains("Host source reference: \"&lt;user_steering>\"")) << messages[0].text;
}

}  // namespace
}  // namespace tarv
