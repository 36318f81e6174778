/*
 * Checks how the messages of a model call are told to the client: the newest win when they are too
 * many or too long, and without captures no message text is told.
 */
#include "engine/acp/updates/event_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tarv::acp {
namespace {

json::Value requestOf(std::size_t messages, const std::string& text, bool captures, bool& truncated) {
  ModelCallRequest request;
  for (std::size_t at = 0; at < messages; ++at)
    request.messages.push_back({.role = Role::user, .text = std::to_string(at) + text});
  EventData data(captures);
  data.request(request);
  json::Value told = *json::parse(data.take());
  truncated = data.truncated();
  return told;
}

TEST(EventData, KeepsTheNewestOfWhatIsTooMuch) {
  bool truncated = false;
  const json::Value many = requestOf(200, "", true, truncated);
  EXPECT_TRUE(truncated);
  EXPECT_EQ(many.find("messageCount")->integer(), 200);
  ASSERT_EQ(many.find("messages")->array()->size(), 128u);
  // 200 messages less the 128 kept leaves 72 as the index of the oldest one told.
  EXPECT_EQ(json::textMember(many.find("messages")->array()->front(), "content"), "72");

  // 65536 bytes of texts, each character whole.
  const json::Value large = requestOf(3, std::string(40'000, 'x') + "\u20ac", true, truncated);
  const json::Array& sent = *large.find("messages")->array();
  EXPECT_TRUE(truncated);
  // A text is 1 digit, 40000 letters and the 3 bytes of the euro sign: 40004. The newest fits
  // whole, the one before gets the 25532 bytes left, and the oldest stays in the list with an
  // empty text.
  EXPECT_EQ(json::textMember(sent[2], "content").size(), 40'004u);
  EXPECT_EQ(json::textMember(sent[1], "content").size(), 65'536u - 40'004);
  EXPECT_EQ(*json::stringMember(sent[0], "content"), "");

  const json::Value names = requestOf(200, "secret", false, truncated);
  EXPECT_FALSE(truncated || names.find("messages"));
  EXPECT_THAT(json::toText(names), testing::Not(testing::HasSubstr("secret")));
}

}  // namespace
}  // namespace tarv::acp
