/*
 * Drives the vision tool from its JSON arguments to its output, with a scripted service in place
 * of the model. Each test fills eyes.answers, calls run, and then looks at the text, the requests
 * that were kept and what the tool left in the context. Answers are used up in order, so their
 * sequence must match the calls that batches and second attempts bring about.
 */
#include <gmock/gmock.h>

#include "engine/base/digest/digest.h"
#include "engine/base/files/test_folder.h"
#include "engine/conversation/tool_context.h"
#include "engine/vision/vision_tool.h"

namespace tarv::vision {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Just the eight bytes that open a PNG file, with no picture data behind them.
constexpr std::string_view dot = "\x89PNG\r\n\x1a\n";

// Answers with the given texts, then with nothing but refusals.
struct Eyes : VisionService {
  const std::vector<ImageEntry>& images() const override { return attached; }
  // Keeps the request first, so a refused call can be examined as well. Each scripted reply
  // reports 10 input tokens, which lets a test count the replies by the total.
  ModelCallOutcome ask(ModelCallRequest request) override {
    requests.push_back(std::move(request));
    if (answers.empty()) return ProviderFailure{};
    ModelReply reply{.text = answers.front(), .usage = {.input = 10}, .completed = true};
    answers.erase(answers.begin());
    return reply;
  }

  std::uint64_t answerLimit() const override { return limit; }

  std::uint64_t limit = 20480;
  std::vector<ImageEntry> attached;
  std::vector<std::string> answers;
  std::vector<ModelCallRequest> requests;
};

// Builds an answer that readAnswer accepts. The brackets around the second part matter: they make
// a std::string first, as two character pointers can't be added.
std::string seen(std::initializer_list<int> images) {
  std::string records;
  for (const int image : images) {
    records += (records.empty() ? "" : ",") + ("{\"image_id\":" + std::to_string(image)) +
               R"(,"status":"ok","summary":"A dot","visible_text":["hi"],"details":[]})";
  }
  return R"({"images":[)" + records + "]}";
}

class VisionTest : public testing::Test {
 protected:
  VisionTest() {
    // The numbers start at 1, so the image with number n sits at index n - 1.
    for (std::uint64_t id = 1; id <= 10; ++id)
      eyes.attached.push_back({.id = id,
                               .mediaType = "image/png",
                               .snapshotSha256 = digest::sha256Hex(dot),
                               .data = std::string(dot)});
    context.vision = &eyes;
    context.workspaceRoot = folder.path();
  }
  // A refusal by the parser and the output of a run come back in the same form, so tests can check
  // either through text.
  ToolOutput run(std::string_view arguments) {
    auto request = toolRow.parse(context, arguments);
    return request ? (*request)->run(context).value() : request.error();
  }

  TestFolder folder;
  Eyes eyes;
  ToolContext context;
};

TEST_F(VisionTest, TellsWhatIsOnEachImage) {
  // Index 1 is image 2. Its digest no longer fits its data, so it fails to load and the first
  // batch goes out with seven images.
  eyes.attached[1].snapshotSha256 = std::string(64, '0');  // the file has changed since
  // The first answer serves images 1 to 8 but tells only of 1, which is allowed. The second is for
  // 9 and 10 and can't be read, so the third goes to the repeated call.
  eyes.answers = {"```json\n" + seen({1}) + "\n```", "I see a dot.", seen({9, 10})};
  // An empty paths list beside image_ids counts as not given.
  const ToolOutput output = run(R"({"image_ids":[1,2,3,4,5,6,7,8,9,10],"focus":"the dot","paths":[]})");
  EXPECT_FALSE(output.failed);
  EXPECT_THAT(
      output.text,
      StartsWith(R"({"images":[{"image_id":1,"status":"ok","summary":"A dot","visible_text":["hi"],)"
                 R"("details":[]},{"image_id":2,"status":"failed","error":{"code":"image_unavailable")"));
  EXPECT_THAT(output.text,
              HasSubstr(R"({"image_id":8,"status":"failed","error":{"code":"missing_provider_record")"));
  ASSERT_EQ(eyes.requests.size(), 3u);  // the second answer was no JSON
  EXPECT_EQ(eyes.requests[0].verifiedImages.size(), 7u);
  EXPECT_THAT(
      eyes.requests[1].messages[0].text,
      HasSubstr("Focus:\nthe dot\n\nRequested images:\n- image_id=9 media_type=image/png\n- image_id=10"));
  // Three replies of 10 each: the unreadable one is counted as well.
  EXPECT_EQ(context.usage.input, 30u);
}

TEST_F(VisionTest, LooksAtFiles) {
  folder.write("a.png", dot);
  folder.write("b.txt", "text");
  // Files are numbered by their place in paths, so a.png is 1 and b.txt, which fails to load, is
  // 2.
  eyes.answers = {seen({1})};
  const ToolOutput output = run(R"({"paths":["a.png","b.txt"],"focus":"all"})");
  EXPECT_THAT(output.text,
              HasSubstr(R"("image_id":2,"status":"failed","error":{"code":"image_unavailable","message":)"
                        R"("Vision could not load this image file: UnsupportedImageType.")"));
  EXPECT_THAT(run(R"({"paths":["none.png"],"focus":"all"})").text, HasSubstr(R"("error":"FileNotFound")"));
  // Two spellings of one file count as the same path.
  EXPECT_THAT(run(R"({"paths":["a.png","./a.png"],"focus":"all"})").text, HasSubstr("DuplicateVisionPath"));
}

TEST_F(VisionTest, AFailureOfTheModelIsTold) {
  std::string told;
  context.notice = [&](std::string_view text) { told = text; };
  // No answers are set, so the service refuses the call and no image is read.
  const ToolOutput output = run(R"({"image_ids":[1],"focus":"all"})");
  EXPECT_TRUE(output.failed);
  EXPECT_THAT(told, HasSubstr("Try switching to a vision-capable model"));
  EXPECT_THAT(context.modelNote, HasSubstr("None of the requested images were read"));

  // The answer itself is in order but longer than 50 bytes, so only the limit makes it fail.
  eyes.limit = 50;
  eyes.answers = {seen({1})};
  EXPECT_THAT(run(R"({"image_ids":[1],"focus":"all"})").text, HasSubstr("the configured budget is 50 bytes"));
}

TEST_F(VisionTest, WrongArgumentsSayHowToMendThem) {
  // Each expected text is looked for as a part of the output, so it may stop early. The last case
  // uses 11 because only 1 to 10 are attached.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"{", "InvalidVisionJson. Send focus and exactly one of paths or image_ids, each a list."},
      {R"({"image_ids":[1],"paths":["a"],"focus":"x"})", "InvalidVisionRequest. Send focus"},
      {R"({"image_ids":[1],"focus":" "})", "EmptyFocus. Say what to look for in focus."},
      {R"({"image_ids":[0],"focus":"x"})", "InvalidImageId. Image ids are positive integers."},
      {R"({"image_ids":[1,1],"focus":"x"})", "DuplicateImageId. List each image once."},
      {R"({"paths":[" "],"focus":"x"})", "InvalidImagePath. Each path must be a non-empty file path."},
      {R"({"image_ids":[11],"focus":"x"})", "UnauthorizedImageId"},
  };
  for (const auto& [arguments, answer] : cases)
    EXPECT_THAT(run(arguments).text, HasSubstr(answer)) << arguments;
}

}  // namespace
}  // namespace tarv::vision
