/*
 * Swaps out images that a provider refuses and learns from the outcome which ones to leave out
 * later. Before a request, fit applies what turn_.memory knows and notes what is really sent;
 * afterwards sendAgain or accepted judges by those notes, so fit has to run first. A suspicion
 * stays in withheld_ until a request without these images succeeds, and then moves to
 * turn_.memory.
 */
#include "engine/agent/model/refused_images.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/providers/failure.h"

namespace tarv {

void RefusedImages::fit(Conversation& messages) {
  turn::ImageRules rules{.support = turn_.capabilities.images,
                         .refused = turn_.memory.refused,
                         .bytes = turn_.memory.imageBytes};
  rules.refused.insert(rules.refused.end(), withheld_.begin(), withheld_.end());
  turn::replaceImages(messages, rules);
  sent_ = turn::imageDigests(messages);
  sentBytes_ = sent_.empty() ? 0 : turn::imageBytes(messages);
}

bool RefusedImages::sendAgain(const ProviderFailure& failure) {
  if (sent_.empty()) return false;
  if (failure.kind == ProviderErrorKind::requestTooLarge) {
    // Each such refusal lowers the limit to three quarters of the smaller of limit and bytes sent:
    // 8,000,000 sent under a higher limit leave 6,000,000 for the next fit.
    turn_.memory.imageBytes = std::min(turn_.memory.imageBytes, sentBytes_) / 4 * 3;
    return true;
  }
  if (!blamesNewImages(failure)) return false;
  const std::size_t count = withheld_.size();
  turn::sayOperational(
      turn_,
      count == 1
          ? "The provider refused a request with 1 new image, so tarv sent it again without the image."
          : fmt::format("The provider refused a request with {} new images, so tarv sent it again without "
                        "them.",
                        count));
  return true;
}

// Images that the provider has taken before are not the cause.
bool RefusedImages::blamesNewImages(const ProviderFailure& failure) {
  const bool refused =
      failure.kind == ProviderErrorKind::invalidRequest || failure.kind == ProviderErrorKind::providerError;
  const bool otherCause = failure.allowanceExhausted || failure.needsAnotherKey ||
                          providers::isQuotaBody(failure.message) || providers::isContextOverflow(failure);
  // The exchange comes last, so a refusal with another cause doesn't use up the turn's one
  // attempt.
  if (!refused || otherCause || std::exchange(blamed_, true)) return false;
  withheld_ = sent_;
  std::erase_if(withheld_, [&](ImageDigest image) {
    return std::ranges::find(turn_.memory.accepted, image) != turn_.memory.accepted.end();
  });
  return !withheld_.empty();
}

void RefusedImages::accepted() {
  std::ranges::move(withheld_, std::back_inserter(turn_.memory.refused));
  withheld_.clear();
  turn_.memory.accepted = sent_;
}

}  // namespace tarv
