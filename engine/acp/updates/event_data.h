// What an event of the stream tells (event_stream.h): always names and counts, texts only where the client
// wants them, and of those 64 KiB at most.
#pragma once

#include "engine/agent/turn/run_observer.h"

namespace tarv::acp {

class EventData {
 public:
  explicit EventData(bool captures) : captures_(captures) { out.beginObject(); }
  std::string take() {
    out.endObject();
    return std::move(text_);
  }

  bool captures() const { return captures_; }
  bool truncated() const { return truncated_; }

  // Texts that the client has to ask for.
  void content(std::string_view name, std::optional<std::string_view> text);
  void call(const ToolCall& call);
  void calls(const std::vector<ToolCall>& calls);
  void request(const ModelCallRequest& request);

 private:
  std::string text_;

 public:
  json::JsonWriter out{text_};

 private:
  struct Message;

  std::string_view cut(std::string_view text);
  template <class List>
  std::vector<Message> plan(const List& messages, bool newestFirst);
  void write(const std::vector<Message>& messages);
  void writeCall(const ToolCall& call, std::string_view arguments);
  void writeTools(const std::vector<ToolDeclaration>& tools);

  const bool captures_;
  bool truncated_ = false;
  std::size_t room_ = 65536;
};

}  // namespace tarv::acp
