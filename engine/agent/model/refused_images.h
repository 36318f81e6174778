// Keeps the images of a turn's requests to what its provider takes: one that it refuses would make every
// later request of the session fail.
#pragma once

#include "engine/agent/model/request_images.h"
#include "engine/agent/turn/turn_state.h"

namespace tarv {

class RefusedImages {
 public:
  explicit RefusedImages(TurnState& turn) : turn_(turn) {}

  // Before each request.
  void fit(Conversation& messages);
  // After a refusal: whether the request is worth sending again without some of its images.
  bool sendAgain(const ProviderFailure& failure);
  // The request went well.
  void accepted();

 private:
  bool blamesNewImages(const ProviderFailure& failure);

  TurnState& turn_;
  std::vector<ImageDigest> sent_;  // with the request at hand
  std::uint64_t sentBytes_ = 0;
  std::vector<ImageDigest> withheld_;  // a request with them was refused
  bool blamed_ = false;                // once in a turn
};

}  // namespace tarv
