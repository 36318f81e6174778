/*
 * Estimates a request's tokens from its encoded body, corrects the estimate by what a provider
 * counted earlier, and works out the room for an answer. Measuring leaves image data out of the
 * token count and hashes it instead; that digest then decides whether an earlier count applies and
 * which formula calibrate uses. The limits on the answer are computed apart from this, from the
 * model's window and output limit. Nothing is remembered between calls: the caller keeps the
 * calibration and passes it in.
 */
#include "engine/providers/request_size.h"

#include "engine/base/files/files.h"
#include "engine/base/json/json_document.h"
#include "engine/base/text/tokens.h"

namespace tarv {
namespace {

using json::Field;

constexpr std::uint64_t most = std::numeric_limits<std::uint64_t>::max();

bool hasImages(const ModelCallRequest& request) {
  return !request.verifiedImages.empty() || std::ranges::any_of(request.messages, [](const ModelMessage& m) {
    return !m.images.empty() || (m.hasToolResult && !m.resultImages.empty());
  });
}

// The length goes first, as eight bytes from the lowest up, so that "ab", "c" and "a", "bc" give
// different digests.
void addField(digest::Sha256& digest, std::string_view text) {
  std::array<char, 8> length;
  for (std::size_t i = 0; i < length.size(); ++i)
    length[i] = static_cast<char>(std::uint64_t{text.size()} >> (8 * i));
  digest.update({length.data(), length.size()}).update(text);
}

// The image in one part of a message; absent when the part holds none.
struct Payload {
  // True with `text` absent means an image part without its data, which addParts refuses.
  bool image = false;
  std::optional<std::string_view> text;
};

// Recognises the image parts of the several wire forms. A file of another media type is no image,
// so its data counts as text.
Payload payloadOf(Field part) {
  const std::string_view type = part["type"].text().value_or("");
  if (type == "input_image") return {true, part["image_url"].text()};
  if (type == "image_url") {
    const Field url = part["image_url"];
    return {true, url.text() ? url.text() : url["url"].text()};
  }
  if (type == "image") {
    const Field source = part["source"];  // Anthropic's form
    return {true, source.exists() ? source["data"].text() : part["data"].text()};
  }
  const std::string_view mediaType = part["mediaType"].text().value_or("");
  if (type == "file" && mediaType.starts_with("image/")) return {true, part["data"]["data"].text()};
  return {};
}

// Goes through the body once, left to right. `done_` is the end of the last image payload; the
// text between payloads goes to `tokens_`, the payloads to `digest_`. Both accumulate, so one
// object measures one body.
class Measurer {
 public:
  explicit Measurer(std::string_view body) : body_(body) {}

  Result<RequestMeasurement> measure() {
    json::Document json;
    const auto root = json.parse(body_);
    if (!root) return fail(Error::InvalidRequestMeasurement);
    Field items;
    for (const std::string_view name : {"prompt", "input", "messages"}) {
      const Field member = (*root)[name];
      if (!member.exists()) continue;
      // Two lists are refused even when both are empty, as it would be unclear which one holds the
      // conversation.
      if (items.exists()) return fail(Error::InvalidRequestMeasurement);
      items = member;
    }
    for (const Field item : items.elements()) {
      const auto type = item["type"].text();
      TRY(addParts(item[type == "function_call_output" ? "output" : "content"]));
    }
    // The rest after the last payload. With a payload at bytes 40 to 70 of 100, the counted ranges
    // are 0 to 40 and 70 to 100.
    tokens_.add(body_.substr(done_));
    RequestMeasurement result{.bodyBytes = body_.size(), .estimatedTokens = tokens_.total()};
    result.calibratedTokens = result.estimatedTokens;
    // Stays absent when the body holds no image, even if the request had some.
    if (images_ > 0) result.imageDigest = digest_.finish();
    return result;
  }

 private:
  Result<> addParts(Field parts) {
    for (const Field part : parts.elements()) {
      // Tool results of Anthropic's form hold parts of their own.
      if (part["type"].text() == "tool_result") TRY(addParts(part["content"]));
      const Payload payload = payloadOf(part);
      if (!payload.image) continue;
      if (!payload.text) return fail(Error::InvalidRequestMeasurement);
      // Only a text without escapes stands in the body itself.
      const std::size_t start = reinterpret_cast<std::uintptr_t>(payload.text->data()) -
                                reinterpret_cast<std::uintptr_t>(body_.data());
      // `start` is unsigned, so a text in front of the body wraps to a huge value and fails like
      // one behind it. The second test demands body order; otherwise the length in the next line
      // would wrap.
      if (start > body_.size() || start < done_) return fail(Error::InvalidRequestMeasurement);
      tokens_.add(body_.substr(done_, start - done_));
      done_ = start + payload.text->size();
      ++images_;
      // Type, media type and detail are hashed with the data, so the same picture at another
      // detail counts as a different image.
      addField(digest_, part["type"].text().value_or(""));
      addField(digest_, part["mediaType"].text().value_or(part["mime_type"].text().value_or("")));
      addField(digest_, part["detail"].text().value_or(""));
      addField(digest_, *payload.text);
    }
    return {};
  }

  const std::string_view body_;
  std::size_t done_ = 0;
  std::size_t images_ = 0;
  text::TokenCounter tokens_;
  digest::Sha256 digest_;
};

// Base64 makes 4 characters of every 3 bytes begun: 1 and 3 bytes give 4, 4 bytes give 8.
std::uint64_t encodedSize(std::uint64_t bytes) {
  return (bytes + 2) / 3 * 4;
}

// Data in memory comes first, then the blob, then the snapshot. A snapshot counts only while its
// file has a single link. What can't be read gives 0, so the list still has an entry for it.
std::uint64_t encodedSize(const ImageEntry& image) {
  if (image.data) return encodedSize(image.data->size());
  const bool stored = !image.blobPath.empty();
  const std::string& path = stored ? image.blobPath : image.snapshotPath;
  const auto info = path.empty() ? fail(Error::FileNotFound) : fs::statPath(fs::here, path);
  const bool readable = info && info->isFile() && (stored || info->links == 1);
  return readable ? encodedSize(info->size) : 0;
}

// What the model keeps for its answer when its own limit leaves no room for a question.
std::uint32_t outputReserve(std::uint32_t window) {
  // 100000 gives 12500; from a window of 524288 on, the upper limit holds.
  return std::min(window / 8, 65536u);
}

}  // namespace

Result<RequestMeasurement> requestSize::measure(std::string_view body, const ModelCallRequest& request) {
  // Without images the body is not parsed, so it need not even be JSON.
  if (hasImages(request)) return Measurer(body).measure();
  const std::uint64_t tokens = text::estimateTokens(body);
  return RequestMeasurement{.bodyBytes = body.size(), .estimatedTokens = tokens, .calibratedTokens = tokens};
}

bool requestSize::calibrationApplies(const RequestCalibration& calibration,
                                     const RequestMeasurement& measurement) {
  // The test for zero bytes also protects the division in calibrate.
  return calibration.request.bodyBytes > 0 && calibration.reportedInputTokens > 0 &&
         calibration.request.imageDigest == measurement.imageDigest;
}

RequestMeasurement requestSize::calibrate(RequestMeasurement measurement,
                                          const RequestCalibration& calibration) {
  // Returned as it came, with `calibratedTokens` untouched.
  if (!calibrationApplies(calibration, measurement)) return measurement;
  const std::uint64_t reported = calibration.reportedInputTokens;
  if (!measurement.imageDigest) {  // tokens grow with the bytes
    // Rounded up, in 128 bits because the product can exceed 64: 6001 bytes now, after 4000 bytes
    // counted as 1000 tokens, give 1500.25 and so 1501.
    const auto scaled = (static_cast<unsigned __int128>(measurement.bodyBytes) * reported +
                         calibration.request.bodyBytes - 1) /
                        calibration.request.bodyBytes;
    measurement.calibratedTokens =
        scaled > most ? most : std::max<std::uint64_t>(1, static_cast<std::uint64_t>(scaled));
    return measurement;
  }
  // The images cost what they did; only the text has changed.
  const std::uint64_t before = calibration.request.estimatedTokens;
  // The difference is split in two because unsigned values can't hold a negative one.
  const std::uint64_t now = measurement.estimatedTokens;
  const std::uint64_t grown = now >= before ? now - before : 0;
  const std::uint64_t shrunk = now >= before ? 0 : before - now;
  const std::uint64_t total = reported > most - grown ? most : reported + grown;
  // Never less than the text alone: with 100 reported and the estimate down from 500 to 450, the
  // sum gives 50, and 450 is returned.
  measurement.calibratedTokens = std::max(total - std::min(total, shrunk), now);
  return measurement;
}

RequestFingerprint requestSize::fingerprint(const ModelCallRequest& request) {
  std::string instructions;
  // The byte 0xff does not occur in UTF-8, so it marks where each text ends.
  for (const ModelMessage& message : request.instructions) instructions.append(message.text) += '\xff';
  const std::hash<std::string> hash;
  return {hash(base::callKey(request.model.provider, request.model.model)), hash(instructions),
          request.tools.size()};
}

std::vector<std::uint64_t> requestSize::imagePayloadSizes(const Conversation& messages) {
  std::vector<std::uint64_t> sizes;
  for (const ModelMessage& message : messages) {
    for (const ImageEntry& image : message.images) sizes.push_back(encodedSize(image));
    if (!message.hasToolResult) continue;
    // These are base64 already, so their length is taken as it is.
    for (const ToolImage& image : message.resultImages)
      sizes.push_back(image.base64 ? image.base64->size() : 0);
  }
  return sizes;
}

std::optional<std::uint32_t> requestSize::outputTokenCap(const ModelCapabilities& model,
                                                         std::optional<std::uint32_t> asked) {
  // A limit that was asked for is passed on unchanged, even above the model's own.
  if (asked || !model.maxOutputTokens) return asked;
  const bool leavesRoom = !model.contextWindow || *model.maxOutputTokens < *model.contextWindow;
  return leavesRoom ? *model.maxOutputTokens : outputReserve(*model.contextWindow);
}

std::optional<std::uint32_t> requestSize::fittingOutput(const ModelCapabilities& model,
                                                        std::uint64_t requestTokens) {
  if (!model.contextWindow) return std::nullopt;
  const std::uint64_t window = *model.contextWindow;
  // For a window of 32000, a request of 16000 counts as 17000 and leaves 15000. One of 40000
  // leaves nothing, so the answer still gets a 32nd of the window, 1000.
  const std::uint64_t taken = requestTokens + requestTokens / 16;  // the count may be a little off
  const std::uint64_t least = std::max<std::uint64_t>(window / 32, 1);
  return static_cast<std::uint32_t>(std::max(window - std::min(window, taken), least));
}

ContextBudget requestSize::contextBudget(const ModelCapabilities& model, int autoCompactPercent) {
  if (!model.contextWindow) return {};
  const std::uint64_t reserve = outputTokenCap(model, std::nullopt).value_or(0);
  // Can't wrap: the reserve is either below the window or at most an eighth of it.
  const std::uint64_t budget = *model.contextWindow - reserve;
  const auto percent = static_cast<std::uint64_t>(std::clamp(autoCompactPercent, 10, 80));
  // At 80 percent the ceiling of 72000 is reached with a budget of 90000.
  return {.inputBudget = budget, .compactionTrigger = std::min<std::uint64_t>(budget * percent / 100, 72000)};
}

}  // namespace tarv
