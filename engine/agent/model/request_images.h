// Images of a conversation that a request can't carry: the model reads a note in their place that says why,
// and what it can do instead.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/config/model_entry.h"
#include "engine/conversation/message.h"

namespace tarv {

using ImageDigest = std::uint64_t;  // within one process

// What a session has learned about its provider.
struct ProviderMemory {
  std::string model;                     // for which all of it holds: providers::callKey
  std::vector<ImageDigest> accepted;     // in the last request that went well
  std::vector<ImageDigest> refused;      // without them a refused request went well
  std::uint64_t imageBytes = 30u << 20;  // in one request
};

namespace turn {

struct ImageRules {
  ImageSupport support = ImageSupport::native;
  std::vector<ImageDigest> refused;
  std::uint64_t bytes = 30u << 20;
};

// In the order of the request.
std::vector<ImageDigest> imageDigests(const Conversation& messages);
std::uint64_t imageBytes(const Conversation& messages);

void replaceImages(Conversation& messages, const ImageRules& rules);

}  // namespace turn
}  // namespace tarv
