// The runtime context stands in the instructions as it was when the session began, so that providers can
// cache them. What changes later reaches the model in the conversation.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/conversation/frame.h"

namespace tarv {

class ContextUpdates {
 public:
  // Takes up where the session's past turns have left off.
  explicit ContextUpdates(std::span<const ConversationFrame> history);

  // The note that is due now that the context reads like this; nothing while the model knows it. The first
  // texts of a session become its baseline.
  std::optional<std::string> next(const std::vector<std::string>& blocks);

  // What the instructions hold.
  const std::vector<std::string>& baseline() const { return baseline_; }

 private:
  std::vector<std::string> baseline_;
  std::string lastUpdate_;
};

}  // namespace tarv
