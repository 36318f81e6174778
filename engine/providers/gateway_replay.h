// What the gateway wants back with an answer: the metadata that upstream providers put on its parts.
#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"
#include "engine/base/json/json_document.h"
#include "engine/conversation/message.h"

namespace tarv::gateway {

class ReplayRecorder {
 public:
  enum class Kind : std::uint8_t { text, reasoning, toolCall, compaction };

  // Notes one stream part. Errors: InvalidProviderState, ProviderStateTooLarge.
  Result<> note(Kind kind, std::string_view id, json::Field metadata);
  Result<> appendReasoning(std::string_view id, std::string_view text);
  // The text of this part now reaches from where it began to `end` in the answer.
  void extendText(std::string_view id, std::size_t from, std::size_t end);

  // The record, or nothing when no provider but the gateway itself left anything.
  std::string write() const;

 private:
  struct Entry {
    Kind kind;
    std::string id;
    std::string text;
    std::size_t offset = 0;
    std::size_t end = 0;
    json::Value metadata = json::Object();
    bool foreign = false;
  };
  Result<Entry*> entry(Kind kind, std::string_view id);
  Result<> charge(std::size_t bytes);

  std::deque<Entry> entries_;
  std::size_t bytes_ = 0;
};

// What of an answer's stored parts still fits: `calls` are those that stay.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                const std::vector<ToolCall>& calls, bool keepText,
                                                bool keepReasoning);
// Whether the parts are one compaction item: the provider's own summary of what came before.
bool isCompactionItem(std::string_view parts);

}  // namespace tarv::gateway
