// Errors that the gateway tells inside a stream that had begun well.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"
#include "engine/providers/failure.h"
#include "engine/providers/reply.h"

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

// What the end of the stream and the error told in it mean for the reply; nothing when it is sound.
std::optional<StreamFailure> streamFailure(std::optional<FinishReason> finish,
                                           std::optional<StreamErrorClass> error, bool timedOut);

// One short line on what went wrong, at most 600 bytes, secrets masked; empty when the part tells nothing.
std::string failureDetail(const json::Value& part, const providers::Secrets& secrets);

}  // namespace tarv::gateway
