// What a session has learned about its provider, from one turn to the next. Kept in memory only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/providers/request_size.h"

namespace tarv {

using ImageDigest = std::uint64_t;  // within one process

struct ProviderMemory {
  std::string model;                          // for which the rest holds: base::callKey
  std::vector<ImageDigest> refused;           // without them a refused request went well; at most 64
  std::vector<ImageDigest> accepted;          // in the last request that went well; at most 100
  std::optional<std::uint64_t> requestBytes;  // more was too much for a request with images
  std::optional<RequestCalibration> lastRequest;
  std::uint64_t compactFrom = 0;      // tokens; below them a compaction had nothing to gain
  bool refusesEffortChanges = false;  // within the conversation
  bool wantsReasoning = false;        // in every answer that it gets back

  void use(std::string callKey) {
    if (model != callKey) *this = {.model = std::move(callKey)};
  }
};

}  // namespace tarv
