// Has a model with eyes say what is on pictures.
#pragma once

#include "engine/base/system/trace.h"
#include "engine/providers/call.h"
#include "engine/vision/evidence.h"

namespace tarv::vision {

struct Picture {
  std::uint64_t id = 0;                       // its number in the answer
  std::function<Result<LoadedImage>()> load;  // called when its turn comes
  bool file = false;                          // that the model has named
};

struct Request {
  std::vector<Picture> pictures;                          // each with a number of its own
  std::string focus;                                      // what to look for
  std::uint64_t answerLimit = 0;                          // bytes
  std::function<ModelCallOutcome(ModelCallRequest)> ask;  // adds the model and how it is reached
  CancelToken cancel;
};

struct Answer {
  std::vector<Evidence> evidence;  // one for each picture, in their order
  TokenUsage usage;
};

// A picture that was not seen says why. Errors: Cancelled, OutOfMemory.
Result<Answer> look(const Request& request);

}  // namespace tarv::vision
