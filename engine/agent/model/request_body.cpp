/*
 * Turns a request into a body that its provider should take, and learns from what the provider
 * answers. `encode` swaps images that can't go for notes, encodes, withholds the oldest images
 * while the body is over the limit, and then estimates the tokens. `sendAgain` and `accepted` work
 * from `sent_` and `measured_`, so they belong after an `encode`. What they learn for later
 * requests goes into `turn.memory`, while `withheld_`, `blamed_` and `tooMany_` live and end with
 * this object. When `sendAgain` answers true, the next `encode` applies the lower limit or leaves
 * out the images in `withheld_`.
 */
#include "engine/agent/model/request_body.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "engine/agent/model/request.h"
#include "engine/base/text/text.h"
#include "engine/providers/failure.h"

namespace tarv {
namespace {

constexpr std::uint64_t usualLimit = 30u << 20;  // bytes of a request with images
constexpr std::size_t mostImages = 100;
// An estimate is enough, since `withholdImages` encodes again after each cut and checks the real
// size.
constexpr std::uint64_t noteBytes = 320;  // that stands for an image
constexpr std::size_t mostRefused = 64;
constexpr std::size_t largestBlock = 25;

using Sizes = std::vector<std::uint64_t>;

// How many images, the oldest first, have to go so that the rest fits.
std::size_t tooManyImages(const Sizes& sizes, std::uint64_t total, std::uint64_t most) {
  // Three images of 1000 bytes in a total of 3000, with 2000 allowed: 3000 - 1000 + 320 = 2320 is
  // still too much, 1640 fits, so the answer is 2. The `min` keeps the unsigned total from
  // wrapping below zero. When nothing fits, the count ends at the number of images.
  std::size_t gone = 0;
  for (; gone < sizes.size() && (sizes.size() - gone > mostImages || total > most); ++gone)
    total = total - std::min(total, sizes[gone]) + noteBytes;
  return gone;
}

// Images go in blocks: the beginning of the conversation then stays the same for some requests, and the
// provider finds it in its cache. Answers the end of the block that `withheld` falls into; the last block
// stays.
std::size_t blockEnd(const Sizes& sizes, std::size_t withheld, std::uint64_t most) {
  // A block ends at 25 images or at a quarter of the limit, whichever comes first. With 40 images
  // of 4000 bytes and a limit of 150000, a quarter is 37500, so the tenth image ends the first
  // block, and a `withheld` of 3 becomes 10.
  const std::uint64_t blockBytes = std::max<std::uint64_t>(1, most / 4);
  std::size_t begin = 0;
  std::uint64_t bytes = 0;
  for (std::size_t at = 0; at < sizes.size(); ++at) {
    bytes += sizes[at];
    if (at + 1 - begin < largestBlock && bytes < blockBytes) continue;
    // Rounding up to the very end would leave the model without an image, so there the smaller
    // count stands.
    if (at + 1 >= withheld) return at + 1 == sizes.size() ? withheld : at + 1;
    begin = at + 1;
    bytes = 0;
  }
  return withheld;
}

// The latest request to the model that the session has a count of.
std::optional<RequestCalibration> lastCounted(std::span<const ConversationFrame> history,
                                              const ModelRef& model) {
  // Goes back from the newest frame and gives up at the first one without a turn record: counts
  // from before it are not used.
  for (const ConversationFrame& frame : history | std::views::reverse) {
    const TurnRecord* turn = recordOf(frame);
    if (!turn) return std::nullopt;
    for (const ModelCallRecord& call : turn->modelCalls | std::views::reverse) {
      if (!call.estimate || call.estimate->imageIdentity || call.model != model.model ||
          call.provider != base::providerName(model.provider))
        continue;
      const RequestEstimate& known = *call.estimate;
      return RequestCalibration{{.bodyBytes = known.serializedBytes,
                                 .estimatedTokens = known.textTokens,
                                 .calibratedTokens = known.inputTokens},
                                known.inputTokens};
    }
  }
  return std::nullopt;
}

}  // namespace

RequestBody::RequestBody(TurnState& turn) : turn_(turn) {
  if (!turn.memory.lastRequest) turn.memory.lastRequest = lastCounted(turn.history, turn.options.model);
}

std::optional<RequestEstimate> RequestBody::estimate(std::optional<std::uint64_t> inputTokens) const {
  // `measured_` must still describe the request that `inputTokens` was counted for, so this is to
  // be asked before the next `encode`.
  if (!inputTokens || measured_.imageDigest) return std::nullopt;
  return RequestEstimate{.serializedBytes = measured_.bodyBytes,
                         .textTokens = measured_.estimatedTokens,
                         .inputTokens = *inputTokens};
}

Result<> RequestBody::encode(ModelCallRequest& request) {
  const ProviderBackend& provider = *turn_.options.provider;
  model::ImageRules rules{.support = turn_.capabilities.images,
                          .visionTool = model::seesByTool(turn_),
                          .refused = turn_.memory.refused};
  // The images under suspicion join those known to be refused for this request alone; `accepted`
  // makes that lasting.
  rules.refused.insert(rules.refused.end(), withheld_.begin(), withheld_.end());
  model::replaceImages(request.messages, rules);
  // `measure` reads `sent_`, so it has to be settled before: empty for a text, filled by
  // `withholdImages` otherwise.
  sent_.clear();
  if (model::hasImages(request.messages))
    TRY(withholdImages(request));
  else
    request.readyBody = TRY(provider.encode(request));

  measured_ = measure(request);
  // Strict servers refuse a request whose answer might not fit beside it.
  const auto limit = requestSize::fittingOutput(turn_.capabilities, measured_.calibratedTokens);
  if (limit && request.options.maxOutputTokens && *request.options.maxOutputTokens > *limit) {
    // The limit is part of the encoded body, so the body is made anew. `measured_` stays that of
    // the first encoding.
    request.options.maxOutputTokens = limit;
    request.readyBody = TRY(provider.encode(request));
  }
  return {};
}

RequestMeasurement RequestBody::measure(const ModelCallRequest& request) const {
  const std::string& body = *request.readyBody;
  const auto& last = turn_.memory.lastRequest;
  RequestMeasurement measured{.bodyBytes = body.size()};
  // Of a mere text the provider's own count tells more than a new one here, which takes its time.
  const bool counted = last && sent_.empty() && requestSize::calibrationApplies(*last, measured);
  // If measuring fails, the size in bytes is what remains to calibrate from.
  if (!counted) measured = requestSize::measure(body, request).value_or(measured);
  return last ? requestSize::calibrate(measured, *last) : measured;
}

Result<> RequestBody::withholdImages(ModelCallRequest& request) {
  const ProviderBackend& provider = *turn_.options.provider;
  const std::uint64_t learned = turn_.memory.requestBytes.value_or(usualLimit);
  Sizes sizes = requestSize::imagePayloadSizes(request.messages);
  std::uint64_t total = 0;
  for (const std::uint64_t size : sizes) total += size;
  // A first cut by the images' own sizes, before any encoding, so that a far too large
  // conversation is not encoded in full. It goes by the usual limit or a higher learned one; a
  // lower learned limit is left to the loop below.
  if (const std::size_t gone = tooManyImages(sizes, total, std::max(learned, usualLimit)))
    model::withholdOldestImages(request.messages, gone);

  // Kept so that `withholdWholeBlock` can start over from here with a larger count. Images that
  // went in the first cut are no longer in it.
  const Conversation before = request.messages;
  std::size_t withheld = 0;
  while (true) {
    request.readyBody = TRY(provider.encode(request));
    sizes = requestSize::imagePayloadSizes(request.messages);
    const std::size_t gone = tooManyImages(sizes, request.readyBody->size(), learned);
    // The loop ends because each round takes at least one image, and without images the answer is
    // 0, even if the text alone is over the limit.
    if (gone == 0) break;
    model::withholdOldestImages(request.messages, gone);
    withheld += gone;
  }
  if (withheld > 0) {
    log::event(turn_.trace(), "agent", "request_images_withheld", "images={} bytes={} limit={}", withheld,
               request.readyBody->size(), learned);
    if (!sizes.empty()) TRY(withholdWholeBlock(request, before, withheld, learned));
  }
  sent_ = model::imageDigests(request.messages);
  return {};
}

Result<> RequestBody::withholdWholeBlock(ModelCallRequest& request, const Conversation& before,
                                         std::size_t withheld, std::uint64_t most) {
  const std::size_t end = blockEnd(requestSize::imagePayloadSizes(before), withheld, most);
  if (end == withheld) return {};
  ModelCallRequest smaller = request;
  smaller.readyBody.reset();
  smaller.messages = before;
  model::withholdOldestImages(smaller.messages, end);
  smaller.readyBody = TRY(turn_.options.provider->encode(smaller));
  // The notes can weigh more than small images did, so the larger cut counts only if its body fits
  // too. Otherwise the request stays as the loop left it, which is a valid request already.
  if (smaller.readyBody->size() <= most) request = std::move(smaller);
  return {};
}

bool RequestBody::sendAgain(const ProviderFailure& failure, bool lasting) {
  if (failure.kind == ProviderErrorKind::requestTooLarge) return learnLimit();
  if (providers::wantsRequestAnew(failure)) return false;
  // A busy server has said nothing about the request; llama.cpp refuses images with status 500.
  const bool aboutRequest =
      lasting || failure.kind == ProviderErrorKind::invalidRequest ||
      failure.kind == ProviderErrorKind::providerError ||
      (failure.kind == ProviderErrorKind::serverError && text::containsIgnoreCase(failure.message, "image"));
  if (!aboutRequest) return false;
  // The request was refused even without these images, so they are cleared of suspicion, and the
  // next `encode` sends them again.
  if (!withheld_.empty()) {
    log::event(turn_.trace(), "agent", "refused_images_not_the_cause", "images={} status={}",
               withheld_.size(), providers::statusCode(failure));
    withheld_.clear();
    return false;
  }
  if (sent_.empty() || !blamesNewImages(failure)) return false;
  const std::size_t count = withheld_.size();
  log::event(turn_.trace(), "agent", "refused_request_resent_without_images", "images={} status={}", count,
             providers::statusCode(failure));
  turn::sayOperational(
      turn_,
      count == 1
          ? "The provider refused a request with 1 new image, so tarv sent it again without the image."
          : fmt::format(
                "The provider refused a request with {} new images, so tarv sent it again without them.",
                count));
  return true;
}

bool RequestBody::learnLimit() {
  // Without images there is nothing to take away. The count must also fall from one refusal for
  // size to the next, or the same request could go back and forth without end.
  if (sent_.empty() || (tooMany_ && sent_.size() >= *tooMany_)) return false;
  // Three quarters of what was refused: 40000 bytes give a limit of 30000. A limit learned earlier
  // stays if it is lower.
  const std::uint64_t limit = measured_.bodyBytes / 4 * 3;
  std::optional<std::uint64_t>& learned = turn_.memory.requestBytes;
  learned = std::min(limit, learned.value_or(limit));
  tooMany_ = sent_.size();
  log::event(turn_.trace(), "agent", "request_size_retry", "bytes={} images={} limit={}", measured_.bodyBytes,
             sent_.size(), *learned);
  return true;
}

// Images that the provider has taken before are not the cause.
bool RequestBody::blamesNewImages(const ProviderFailure& failure) {
  const bool otherCause =
      failure.allowanceExhausted || failure.needsAnotherKey || providers::isContextOverflow(failure);
  // `blamed_` is set only when no other cause is found, so an overflow or an exhausted allowance
  // doesn't use up the one attempt.
  if (otherCause || std::exchange(blamed_, true)) return false;
  withheld_ = sent_;
  std::erase_if(withheld_, [&](ImageDigest image) {
    return std::ranges::find(turn_.memory.accepted, image) != turn_.memory.accepted.end();
  });
  return !withheld_.empty();
}

void RequestBody::accepted(std::optional<std::uint64_t> inputTokens) {
  ProviderMemory& memory = turn_.memory;
  // The request went well without these images after failing with them, so later requests leave
  // them out from the start.
  for (const ImageDigest image : withheld_) {
    if (std::ranges::find(memory.refused, image) == memory.refused.end()) memory.refused.push_back(image);
  }
  // The newest stay: of 70 digests the first 6 go.
  if (memory.refused.size() > mostRefused)
    memory.refused.erase(memory.refused.begin(), memory.refused.end() - mostRefused);
  withheld_.clear();
  tooMany_.reset();
  memory.accepted = sent_;
  memory.accepted.resize(std::min(memory.accepted.size(), mostImages));
  // Body size and count are of the same request, which gives later estimates their ratio.
  if (inputTokens) memory.lastRequest = {measured_, *inputTokens};
}

}  // namespace tarv
