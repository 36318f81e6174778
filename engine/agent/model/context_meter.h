// How much of the model's context the conversation takes, in tokens, without counting all of it for each
// request.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/providers/call.h"

namespace tarv {

class ContextMeter {
 public:
  // `conversation` has only grown since the last time; `request` is made of it.
  std::uint64_t estimate(const ModelCallRequest& request, const Conversation& conversation);
  // What the provider has counted for that request: further estimates build on it.
  void reported(std::optional<std::uint64_t> inputTokens);

 private:
  std::uint64_t tokens_ = 0;
  std::size_t counted_ = 0;  // messages
};

}  // namespace tarv
