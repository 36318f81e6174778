// What the safety review has held in this turn: the model gets the same answer when it tries the same again.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/base/digest/digest.h"
#include "engine/conversation/tool.h"
#include "engine/permissions/decision.h"

namespace tarv {

// For the thread that runs the turn.
class HeldActionList {
 public:
  // Keeps decisions of the review; all others, such as the user's refusals, may be asked for again.
  void remember(const ToolCall& call, const PermissionDecision& decision);
  std::optional<PermissionDecision> replay(const ToolCall& call) const;

  // The reviewer could not be used so often that this turn stops trying.
  bool reviewGivenUp() const { return unavailable_ == most; }

 private:
  static constexpr std::size_t most = 64;
  struct Entry {
    digest::Bytes32 action;
    PermissionDecision decision;
  };

  std::vector<Entry> entries_;
  std::size_t unavailable_ = 0;
};

}  // namespace tarv
