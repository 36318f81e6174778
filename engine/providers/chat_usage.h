// The token counts of a chat completions stream. Servers send them once or again and again, and must not
// contradict themselves.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/base/json/json_document.h"
#include "engine/conversation/usage.h"

namespace tarv::openaiChat {

class ChatUsage {
 public:
  // Takes in one "usage" object; with `settles` its counts are final. Errors: InvalidChunk,
  // ConflictingIdentity.
  Result<> read(json::Field usage, bool settles);
  TokenUsage counts() const;

 private:
  // A count may only grow, and not change once the stream said that it was final.
  struct Count {
    std::optional<std::uint64_t> value;
    bool settled = false;
  };
  Count prompt_, completion_, total_;
  std::optional<std::uint64_t> cached_, reasoningTokens_;
};

}  // namespace tarv::openaiChat
