// One message of a model request. Copied often: large contents are shared, not copied.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/provider_ref.h"
#include "engine/conversation/image.h"
#include "engine/conversation/replay.h"
#include "engine/conversation/shared.h"
#include "engine/conversation/tool.h"

namespace tarv {

enum class Role : std::uint8_t { system, user, assistant, tool };

enum class MessageOrigin : std::uint8_t { other, turnPrompt, summary };

struct ModelMessage {
  Role role = Role::user;
  MessageOrigin origin = MessageOrigin::other;

  // Engine context (a context update, skill content, a compaction note), to be read together with the message
  // before it: request assembly folds it into that message.
  bool injected = false;
  bool sealed = false;    // an event of a subagent or monitor: takes no image list and no injected context
  bool steering = false;  // the user's live update to a running turn
  bool cacheBreakpoint = false;  // ask the provider to cache up to here

  std::string text;
  std::vector<ImageEntry> images;  // user messages

  // Assistant messages.
  std::vector<ToolCall> calls;
  Shared<ProviderReplay> replay;
  std::optional<std::string> fallbackText;  // sent in place of the message where its replay may not go

  // Tool messages: the result of one call.
  std::string callId;
  std::string toolName;
  std::optional<bool> isError;
  bool truncated = false;
  bool hasToolResult = false;  // resultImages are to be sent with the text
  std::vector<ToolImage> resultImages;
  std::string imageHandle;  // under which the result's images were saved; may be empty

  std::optional<ReasoningEffort> effortChange;  // holds from this message on

  bool operator==(const ModelMessage&) const = default;
};

// Messages in their order. Copies share them, so that each request of a long turn costs a list of pointers.
class Conversation {
 public:
  class Iterator {
   public:
    using value_type = ModelMessage;
    using difference_type = std::ptrdiff_t;

    Iterator() = default;
    explicit Iterator(const Shared<ModelMessage>* at) : at_(at) {}
    const ModelMessage& operator*() const { return **at_; }
    const ModelMessage* operator->() const { return &**at_; }
    Iterator& operator++() { return ++at_, *this; }
    Iterator operator++(int) { return Iterator(at_++); }
    bool operator==(const Iterator&) const = default;

   private:
    const Shared<ModelMessage>* at_ = nullptr;
  };

  Iterator begin() const { return Iterator(list_.data()); }
  Iterator end() const { return Iterator(list_.data() + list_.size()); }
  std::size_t size() const { return list_.size(); }
  bool empty() const { return list_.empty(); }
  const ModelMessage& operator[](std::size_t index) const { return *list_[index]; }
  const ModelMessage& back() const { return *list_.back(); }

  void push_back(ModelMessage message) { list_.emplace_back(std::move(message)); }
  void pop_back() { list_.pop_back(); }
  // Other copies keep the message that they had.
  void replace(std::size_t index, ModelMessage message) { list_[index] = std::move(message); }

 private:
  std::vector<Shared<ModelMessage>> list_;
};

namespace conversation {
// Forgets every replay that `current` may not see. The messages keep their texts.
void dropForeignBindings(std::vector<ModelMessage>& messages, const ModelRef& current);
}  // namespace conversation

}  // namespace tarv
