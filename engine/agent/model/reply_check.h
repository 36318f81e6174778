// What a model's answer is worth: whether it ended as it should, and whether its tool calls can be told
// apart.
#pragma once

#include <optional>
#include <string_view>

#include "engine/providers/reply.h"

namespace tarv {

enum class ReplyClass : std::uint8_t {
  clean,
  cut,           // at the output limit
  incomplete,    // the stream broke off
  blocked,       // by a content filter or an error of the provider
  inconsistent,  // calls and finish reason contradict each other
};

// Why the calls of an answer can't be used. Nothing is run then.
struct CallListProblem {
  std::string_view ending;  // the turn's end: "malformed_tool_identity" …
  Error error;
  std::string_view detail;  // for the trace
};

namespace model {

ReplyClass classifyReplyEnd(const ModelReply& reply);
std::optional<CallListProblem> checkCallList(const ModelReply& reply);

}  // namespace model
}  // namespace tarv
