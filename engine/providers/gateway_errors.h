// Errors that the gateway tells inside a stream that had begun well.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json.h"
#include "engine/providers/failure.h"

namespace tarv::gateway {

enum class StreamErrorClass : std::uint8_t {
  unclassified,
  transient,
  streamTimeout,
  rateLimited,
  notRetryable,
  contentFilter,
};

StreamErrorClass classifyStreamError(const json::Value& part);
// Of several errors in one stream the one of the highest rank counts.
int rankOf(StreamErrorClass error);

// One short line on what went wrong, at most 600 bytes, secrets masked; empty when the part tells nothing.
std::string failureDetail(const json::Value& part, const providers::Secrets& secrets);

}  // namespace tarv::gateway
