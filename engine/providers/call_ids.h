// Ids of tool calls: those that a provider accepts from the history, and those of calls that stream in.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/conversation/message.h"

namespace tarv::providers {

// Messages as a request sends them; lent.
using Messages = std::span<const ModelMessage* const>;

// What each id of the history is called towards the provider: ids of other providers may have bytes or
// lengths that this one refuses. Depends on nothing but the messages, so that both sides of a call can make
// it.
class ToolCallIdMap {
 public:
  // Errors: InvalidToolCallId, ProtectedToolCallId, ToolCallIdMappingExhausted.
  static Result<ToolCallIdMap> build(Messages messages);
  // The strictest form, 9 letters and digits, for all ids that this provider has not made itself: its own
  // come with a replay. Some models read the tool's name out of theirs.
  static ToolCallIdMap buildShort(Messages messages);

  std::string_view operator[](std::string_view id) const {
    const auto found = replaced_.find(id);
    return found == replaced_.end() ? id : found->second;
  }
  const std::unordered_map<std::string_view, std::string>& replaced() const { return replaced_; }

 private:
  std::unordered_map<std::string_view, std::string> replaced_;  // by the id in the message
};

// Gives the calls of one answer ids that no earlier call has. The history must outlive it.
class ToolCallIdRegistry {
 public:
  explicit ToolCallIdRegistry(const Conversation& history) : history_(history) {}

  // The provider's id if it is usable and free, else "tarv_call_1" and so on.
  std::string assignId(std::string_view providerId);
  // Whether the call repeats one of the history under that call's own id, as some providers do on purpose: it
  // then keeps the id. Each id once.
  bool repeatsHistoryCall(std::string_view providerId, std::string_view name, std::string_view arguments);
  // The finished call: if it repeats one of the history, the id that it had so far was a provisional one.
  ToolCall settled(ToolCall call, std::string providerId);

 private:
  void readHistory();

  const Conversation& history_;
  bool read_ = false;  // most answers call no tool
  std::unordered_set<std::string> taken_;
  std::unordered_set<std::string> repeats_;
  std::uint64_t next_ = 1;
};

}  // namespace tarv::providers
