// What a model call reports while its answer streams in.
#pragma once

#include <functional>
#include <string_view>
#include <variant>

#include "engine/conversation/tool.h"

namespace tarv {

// Every text is lent for the length of the callback.
namespace stream {

struct TextPiece {
  std::string_view text;
};
struct ReasoningPiece {
  std::string_view text;
};
struct CallStarted {
  std::string_view id;
  std::string_view name;
  std::string_view title;  // both may be empty
  std::string_view arguments;
};
struct ArgumentsPiece {
  std::string_view text;
};
struct ArgumentsSoFar {
  std::string_view id;
  std::string_view name;
  std::string_view arguments;  // all that have arrived, mostly not yet valid JSON
};
// A call that the provider ran itself, with its result.
struct CallComplete {
  const ToolCall& call;
};
struct ReasoningStarted {};

}  // namespace stream

using StreamEvent =
    std::variant<stream::TextPiece, stream::ReasoningPiece, stream::CallStarted, stream::ArgumentsPiece,
                 stream::ArgumentsSoFar, stream::CallComplete, stream::ReasoningStarted>;

// Called on the thread that makes the call.
using StreamHandler = std::function<void(const StreamEvent&)>;

}  // namespace tarv
