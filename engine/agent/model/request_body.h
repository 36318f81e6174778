// Encodes the requests of a turn, each no larger than its provider takes it. Images go first: one that is too
// much, or that the provider refuses, would make every later request of the session fail.
#pragma once

#include "engine/agent/model/request_images.h"
#include "engine/agent/turn/turn_state.h"

namespace tarv {

class RequestBody {
 public:
  // What an earlier run of the session has learned of the provider's count holds still.
  explicit RequestBody(TurnState& turn);

  // Makes the request ready to be sent. Errors: those of the provider's encoder.
  Result<> encode(ModelCallRequest& request);
  // How many tokens it will cost, by what the provider has counted before.
  std::uint64_t tokens() const { return measured_.calibratedTokens; }
  std::uint64_t bytes() const { return measured_.bodyBytes; }
  // For the session's record of a call that the provider has counted. Images count differently each time.
  std::optional<RequestEstimate> estimate(std::optional<std::uint64_t> inputTokens) const;

  // After a refusal before any answer: whether the request is worth sending again without some of its images.
  // `lasting`: a server error that has come again and again.
  bool sendAgain(const ProviderFailure& failure, bool lasting = false);
  // The request went well.
  void accepted(std::optional<std::uint64_t> inputTokens);

 private:
  RequestMeasurement measure(const ModelCallRequest& request) const;
  Result<> withholdImages(ModelCallRequest& request);
  Result<> withholdWholeBlock(ModelCallRequest& request, const Conversation& before, std::size_t withheld,
                              std::uint64_t most);
  bool learnLimit();
  bool blamesNewImages(const ProviderFailure& failure);

  TurnState& turn_;
  RequestMeasurement measured_;  // of the request at hand
  std::vector<ImageDigest> sent_;
  std::vector<ImageDigest> withheld_;   // a request with them was refused
  bool blamed_ = false;                 // once in a turn
  std::optional<std::size_t> tooMany_;  // images of the last request that was too large
};

}  // namespace tarv
