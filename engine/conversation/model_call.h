// What the session log keeps of one model call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tarv {

// The size of a request as measured: the next call's estimate builds on it.
struct RequestEstimate {
  std::uint64_t serializedBytes = 0;
  std::uint64_t textTokens = 0;
  std::uint64_t inputTokens = 0;
  std::optional<std::string> imageIdentity;  // digest of the images in it
  std::optional<std::uint64_t> compactionCount;

  bool operator==(const RequestEstimate&) const = default;
};

struct ModelCallRecord {
  enum class Outcome : std::uint8_t { completed, failed, cancelled };

  std::int64_t atMs = 0;
  std::uint64_t elapsedMs = 0;
  bool compaction = false;  // the call made a summary; else it was one of the turn's own
  Outcome outcome = Outcome::completed;
  std::string provider;
  std::string model;
  std::optional<std::string> servedBy;
  std::optional<std::string> servedModel;
  std::optional<std::string> generationId;
  std::optional<std::string> finish;
  std::optional<std::string> failure;

  // Which try this was, what was tried after it and why.
  std::optional<std::uint64_t> retryAfterSeconds;
  std::optional<std::uint64_t> nextTry;
  std::optional<std::string> retryCause;
  std::optional<std::uint64_t> recoveredOnTry;
  std::optional<std::uint64_t> resentAsTry;
  std::optional<std::string> resentCause;

  bool showedText = false;  // the user saw some of the answer
  std::optional<std::uint64_t> inputTokens;
  std::optional<std::uint64_t> outputTokens;
  std::uint64_t afterSteps = 0;  // model steps and steering texts of the turn that came before the call
  std::uint64_t afterSteering = 0;
  std::optional<RequestEstimate> estimate;

  bool operator==(const ModelCallRecord&) const = default;
};

}  // namespace tarv
