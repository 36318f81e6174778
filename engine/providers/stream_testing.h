// Streams of model servers and what becomes of them, for tests.
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "engine/providers/event_stream.h"
#include "engine/providers/failure.h"

namespace tarv::providers::testing {

// What a caller sees of one call, in one line: the pieces in their order, then the outcome.
class Watcher {
 public:
  // std::visit picks the add() for the event's type, so a new alternative of StreamEvent needs an
  // add() here before this compiles.
  void operator()(const StreamEvent& event) {
    std::visit([this](const auto& e) { add(e); }, event);
  }
  std::string text() const { return text_; }

 private:
  void piece(char kind, std::string_view text) {  // neighbours of one kind are one: streams cut them anywhere
    // A label is written only when the kind changes: reasoning "Hm" and then "m" give " R:Hmm",
    // not two entries.
    if (last_ != kind) text_.append(" ") += kind, text_ += ':';
    last_ = kind;
    text_ += text;
  }
  // Clearing last_ makes the next piece open a label again, even if it is of the same kind as the
  // one before the word.
  void word(const std::string& word) { text_ += " " + word, last_ = 0; }
  void add(const stream::TextPiece& e) { piece('T', e.text); }
  void add(const stream::ReasoningPiece& e) { piece('R', e.text); }
  void add(const stream::ArgumentsPiece& e) { piece('A', e.text); }
  void add(const stream::ReasoningStarted&) { word("R!"); }
  void add(const stream::CallStarted& e) { word("call " + std::string(e.id) + " " + std::string(e.name)); }
  // These repeat what the argument pieces have told, so they leave no trace.
  void add(const stream::ArgumentsSoFar&) {}
  void add(const stream::CallComplete& e) { word("ran " + e.call.name); }

  std::string text_;
  char last_ = 0;
};

// Optional fields appear only when set, so an expected line stays short. streamFailure and
// callProblem appear as the numbers of their enumerators: reordering those enums changes
// expectations such as "kind2".
inline std::string describe(const ModelCallOutcome& outcome) {
  if (!outcome) return " = " + std::string(errorName(outcome.error()));
  if (const auto* failure = std::get_if<ProviderFailure>(&*outcome)) {
    return " = refused " + std::string(errorKindName(failure->kind)) + " " + failure->message;
  }
  const auto& reply = std::get<ModelReply>(*outcome);
  std::string out = " = \"" + reply.text + "\"";
  for (const ToolCall& call : reply.calls) {
    out += " " + call.id + ":" + call.name + call.arguments;
    if (call.provisionalId) out += "(" + *call.provisionalId + ")";
    if (!call.usable()) out += " unusable";
  }
  out += " " + std::string(reply.finish ? finishReasonName(*reply.finish) : "unfinished");
  const auto& usage = reply.usage;
  for (const auto& [name, count] : {std::pair{"in", usage.input},
                                    {"out", usage.output},
                                    {"read", usage.cacheRead},
                                    {"write", usage.cacheWrite},
                                    {"thought", usage.reasoning}}) {
    if (count) out += " " + std::string(name) + std::to_string(*count);
  }
  if (!reply.servedModel.empty()) out += " served:" + reply.servedModel;
  if (!reply.failureDetail.empty()) out += " failed:" + reply.failureDetail;
  if (reply.streamFailure) out += " kind" + std::to_string(static_cast<int>(*reply.streamFailure));
  if (reply.callProblem) out += " problem" + std::to_string(static_cast<int>(*reply.callProblem));
  if (!reply.servedBy.empty()) out += " by:" + reply.servedBy;
  if (!reply.replay.empty()) out += " replay:" + reply.replay;
  return out;
}

struct Case {
  std::string name;
  std::string events;    // the data of each on a line of its own
  std::string expected;  // what Watcher and describe() make of it
  std::function<void(ModelCallRequest&)> change = [](auto&) {};
};

inline void check(StreamDecoder decode, const std::vector<Case>& cases) {
  for (const Case& c : cases) {
    std::string stream;
    std::string_view rest = c.events;
    while (!rest.empty()) {
      // The last line may lack its newline: find() then gives npos, and both std::min calls keep
      // the cut inside the text.
      const std::size_t end = std::min(rest.find('\n'), rest.size());
      stream += "event: any\ndata: " + std::string(rest.substr(0, end)) + "\n\n";
      rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    ModelCallRequest request;
    request.model.model = "m-1";
    c.change(request);
    // Sizes from single bytes to the whole stream cut lines, escapes and UTF-8 characters. Each
    // round has a new Watcher, and std::ref only refers to it, so onEvent is set anew too.
    for (std::size_t size = 1; size <= stream.size(); ++size) {
      Watcher watcher;
      request.onEvent = std::ref(watcher);
      net::TextSource source(stream, size);
      // The last argument lists secrets to mask; some cases carry this one in an error message.
      // Decoding is a statement of its own since text() is complete only afterwards.
      const auto outcome = decode(source, request, {"sk-secret"});
      // ASSERT_EQ leaves check() at the first mismatch, so later cases of the table don't run.
      ASSERT_EQ(watcher.text() + describe(outcome), c.expected) << c.name << ", in pieces of " << size;
    }
  }
}

}  // namespace tarv::providers::testing
