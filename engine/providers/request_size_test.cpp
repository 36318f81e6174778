/*
 * Pins measuring, calibration and the answer limits to worked numbers. The bodies with images come
 * from the four encoders themselves, so a wire form whose image parts measure does not recognise
 * fails here. A last test covers the messages about reasoning effort.
 */
#include "engine/providers/request_size.h"

#include <gtest/gtest.h>

#include "engine/providers/chat_completions.h"
#include "engine/providers/effort_check.h"
#include "engine/providers/gateway.h"
#include "engine/providers/messages.h"
#include "engine/providers/responses.h"

namespace tarv {
namespace {

using namespace requestSize;

// Builds a question, a call and its result, tied by the same id and name. The image is in the
// result, where it is found only because `hasToolResult` is set.
ModelCallRequest withImage(const std::string& text, std::string base64) {
  ModelCallRequest request;
  request.model.model = "m";
  request.messages.push_back({.role = Role::user, .text = text});
  ModelMessage asked{.role = Role::assistant};
  asked.calls.push_back({.id = "c", .name = "read", .arguments = "{}"});
  request.messages.push_back(asked);
  ModelMessage result{
      .role = Role::tool, .text = "a picture", .callId = "c", .toolName = "read", .hasToolResult = true};
  result.resultImages.push_back({.base64 = std::move(base64), .mediaType = "image/png"});
  request.messages.push_back(result);
  return request;
}

TEST(RequestSize, CountsWordsAndLeavesImagesOut) {
  EXPECT_EQ(measure("", {})->estimatedTokens, 0u);
  // A word of four letters costs one token, one of five letters two; the spaces add nothing here.
  EXPECT_EQ(measure("four four x", {})->estimatedTokens, 3u);
  EXPECT_EQ(measure("fives", {})->estimatedTokens, 2u);

  const std::string large(1000000, 'A');
  const ModelCallRequest request = withImage("What is it?", large);
  const providers::WireOptions options;
  const Result<std::string> bodies[] = {
      openaiChat::encodeRequest(request, options), openaiResponses::encodeRequest(request, options),
      anthropicMessages::encodeRequest(request, options), gateway::encodeRequest(request)};
  for (const auto& body : bodies) {
    ASSERT_TRUE(body) << errorName(body.error());
    const auto measured = measure(*body, request);
    ASSERT_TRUE(measured);
    // More than a million bytes but under 300 tokens: the payload counts in the size and not in
    // the estimate.
    EXPECT_GT(measured->bodyBytes, large.size());
    EXPECT_LT(measured->estimatedTokens, 300u);
    EXPECT_TRUE(measured->imageDigest);
  }
  const auto other =
      measure(*openaiChat::encodeRequest(withImage("More words now", large), options), request);
  const auto changed =
      measure(*openaiChat::encodeRequest(withImage("What is it?", large + "AAAA"), options), request);
  // Other words around the same picture keep the digest; four more characters of image data change
  // it.
  EXPECT_EQ(other->imageDigest, measure(*bodies[0], request)->imageDigest);
  EXPECT_NE(changed->imageDigest, other->imageDigest);

  // Two lists, broken JSON, an image without data, and an escaped slash, which makes the parsed
  // text differ from the bytes in the body. `request` has an image; without one, measure would not
  // parse these at all.
  for (const auto bad :
       {R"({"input":[],"messages":[]})", "{",
        R"({"input":[{"role":"user","content":[{"type":"input_image"}]}]})",
        R"({"input":[{"role":"user","content":[{"type":"input_image","image_url":"data:\/x"}]}]})"}) {
    EXPECT_EQ(measure(bad, request).error(), Error::InvalidRequestMeasurement) << bad;
  }
}

TEST(RequestSize, LearnsFromWhatTheProviderCounted) {
  const digest::Bytes32 image{1};
  const auto calibrated = [](RequestMeasurement now, RequestMeasurement before, std::uint64_t reported) {
    return calibrate(now, {before, reported}).calibratedTokens;
  };
  EXPECT_EQ(calibrated({.bodyBytes = 6001}, {.bodyBytes = 4000}, 1000), 1501u);
  // One byte is enough: calibrationApplies refuses an earlier request of zero bytes, and with
  // images the byte count is not used further. The estimate moves from 500 to 520 and to 400, so
  // 20 is added to the reported 3000 or 100 taken off.
  const RequestMeasurement before{.bodyBytes = 1, .estimatedTokens = 500, .imageDigest = image};
  EXPECT_EQ(calibrated({.estimatedTokens = 520, .imageDigest = image}, before, 3000), 3020u);
  EXPECT_EQ(calibrated({.estimatedTokens = 400, .imageDigest = image}, before, 3000), 2900u);
  // No image now but one before, so the earlier count is not applied.
  EXPECT_EQ(calibrated({.estimatedTokens = 400, .calibratedTokens = 400}, before, 3000), 400u);
}

TEST(RequestSize, KeepsRoomForTheAnswer) {
  // In the first row 200000 - 64000 leaves 136000, of which 80 percent is 108800, cut to 72000. In
  // the third the output limit equals the window, so an eighth is reserved instead. Percentages of
  // 5 and 99 act as 10 and 80. Without a window the cap remains, but there is no budget.
  const struct {
    std::optional<std::uint32_t> window, output;
    int percent;
    std::optional<std::uint32_t> cap;
    std::optional<std::uint64_t> budget, trigger;
  } cases[] = {
      {200000, 64000, 80, 64000, 136000, 72000},    {32000, {}, 5, {}, 32000, 3200},
      {100000, 100000, 80, 12500, 87500, 70000},    {128000, 200000, 99, 16000, 112000, 72000},
      {1000000, 2000000, 80, 65536, 934464, 72000}, {{}, 8192, 80, 8192, {}, {}},
  };
  for (const auto& c : cases) {
    const ModelCapabilities model{.contextWindow = c.window, .maxOutputTokens = c.output};
    EXPECT_EQ(outputTokenCap(model, {}), c.cap);
    EXPECT_EQ(contextBudget(model, c.percent).inputBudget, c.budget);
    EXPECT_EQ(contextBudget(model, c.percent).compactionTrigger, c.trigger);
  }
}

TEST(ReasoningEffort, IsCheckedAgainstTheModel) {
  // The empty entry appears as "auto" in the message below. No result means no complaint, which is
  // also the outcome when no effort is asked for.
  const ModelCapabilities model{.efforts = {{"low"}, {"high"}, {}}};
  EXPECT_EQ(providers::checkReasoningEffort(model, {"high"}, "m"), std::nullopt);
  EXPECT_EQ(providers::checkReasoningEffort(model, {}, "m"), std::nullopt);
  EXPECT_EQ(providers::checkReasoningEffort(model, {"max"}, "m"),
            "Reasoning effort \"max\" is not available for model \"m\" (available: low, high, auto)");
  EXPECT_EQ(providers::fallbackNotice("No", {}), "No. tarv uses the model's default effort instead.");
}

}  // namespace
}  // namespace tarv
