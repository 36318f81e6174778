// How large a request is, before the provider says so, and how much room the model has left.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/digest/digest.h"
#include "engine/config/connections/model_entry.h"
#include "engine/providers/call.h"

namespace tarv {

struct RequestMeasurement {
  std::uint64_t bodyBytes = 0;
  std::uint64_t estimatedTokens = 0;           // images count nothing
  std::uint64_t calibratedTokens = 0;          // the same until calibrated
  std::optional<digest::Bytes32> imageDigest;  // of all images in the body

  bool operator==(const RequestMeasurement&) const = default;
};

// An earlier request, and what the provider counted for it.
struct RequestCalibration {
  RequestMeasurement request;
  std::uint64_t reportedInputTokens = 0;
};

// Tells whether the part of a request that a provider may have cached is still the same. Within one process.
struct RequestFingerprint {
  std::uint64_t model = 0;
  std::uint64_t instructions = 0;
  std::uint64_t toolCount = 0;

  bool operator==(const RequestFingerprint&) const = default;
};

// Absent where the model's context window is not known.
struct ContextBudget {
  std::optional<std::uint64_t> inputBudget;        // tokens, room for the answer taken off
  std::optional<std::uint64_t> compactionTrigger;  // from here on the conversation is compacted
};

namespace requestSize {

// `body` as it will be sent, in any wire form. Error: InvalidRequestMeasurement.
Result<RequestMeasurement> measure(std::string_view body, const ModelCallRequest& request);

// Whether the earlier request tells anything about this one: the same images, or none in both.
bool calibrationApplies(const RequestCalibration& calibration, const RequestMeasurement& measurement);
RequestMeasurement calibrate(RequestMeasurement measurement, const RequestCalibration& calibration);

RequestFingerprint fingerprint(const ModelCallRequest& request);

// The encoded size of every image, message by message; 0 for one that can't be read.
std::vector<std::uint64_t> imagePayloadSizes(const Conversation& messages);

// The limit on the answer: as asked for, else by what the model can do.
std::optional<std::uint32_t> outputTokenCap(const ModelCapabilities& model,
                                            std::optional<std::uint32_t> asked);
// The most that a request of that size may ask for: an answer must fit into the window beside it.
std::optional<std::uint32_t> fittingOutput(const ModelCapabilities& model, std::uint64_t requestTokens);
ContextBudget contextBudget(const ModelCapabilities& model, int autoCompactPercent);

}  // namespace requestSize

}  // namespace tarv
