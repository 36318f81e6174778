// What the model and the engine say to the user, streamed as pieces of messages that read well together.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "engine/acp/updates/update_sink.h"
#include "engine/conversation/turn_events.h"

namespace tarv::acp {

// Links for terminals become Markdown links; colours and other escape sequences are dropped.
std::string linksToMarkdown(std::string_view text);

// Keeps the pieces of a stream of text apart: a lead stands in a paragraph of its own.
class TextFlow {
 public:
  // What to send for the next piece; empty: nothing.
  std::string next(std::string_view piece, bool lead) const;
  // After it was sent.
  void sent(std::string_view text, std::string_view piece, bool lead);

  bool withinLine() const { return end_ == End::text; }

 private:
  enum class End : std::uint8_t { nothing, text, line, paragraph };
  std::string_view missingBreak() const;

  End end_ = End::nothing;
  bool afterLead_ = false;
};

// One for each prompt, or for each delivery of texts outside of one. From any thread. A text that can't be
// sent is traced: nobody's work ends by it.
class AgentTextSink {
 public:
  // `takesNotices`: the client shows notices apart from the conversation.
  AgentTextSink(UpdateSink& updates, bool takesNotices) : updates_(updates), takesNotices_(takesNotices) {}

  // Of the model. The next piece after newAnswer() begins a message.
  void newAnswer();
  void answer(std::string_view piece);

  // Of the engine, in the conversation.
  void say(std::string_view text);
  // The same as a notice where the client takes them, else in a paragraph of its own.
  void tell(NoticeLevel level, std::string_view text);
  void notice(NoticeLevel level, std::string_view text);

 private:
  enum class Speaker : std::uint8_t { nobody, model, engine };

  void sendChunk(Speaker speaker, std::string_view text, bool lead);
  void sendNotice(NoticeLevel level, std::string_view text);

  UpdateSink& updates_;
  const bool takesNotices_;
  std::mutex mutex_;
  Speaker speaker_ = Speaker::nobody;
  std::string messageId_;
  TextFlow flow_;
};

}  // namespace tarv::acp
