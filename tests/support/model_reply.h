// What a scripted model answers, and the five wire forms in which it can say it.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::test {

enum class Wire { responses, messages, chatCompletions, gateway, interactions };

// One step of a script: an answer built piece by piece, in the order in which it is streamed.
//   say("Let me look.").call("read_file", R"({"path":"a.txt"})").call("glob_files", R"({"pattern":"*"})")
struct ModelAnswer {
  enum class Kind { text, reasoning, call, error, raw, pause, cut, hang };
  struct Piece {
    Kind kind;
    std::string text;       // of a call its arguments, of an error its message
    std::string name = {};  // of a call the tool, of an error its code
    std::chrono::milliseconds time = {};
  };

  ModelAnswer& say(std::string text) { return add({Kind::text, std::move(text)}); }
  ModelAnswer& think(std::string text) { return add({Kind::reasoning, std::move(text)}); }
  ModelAnswer& call(std::string tool, std::string arguments) {
    return add({Kind::call, std::move(arguments), std::move(tool)});
  }
  // An error told inside the stream, which ends it.
  ModelAnswer& error(std::string code, std::string message) {
    return add({Kind::error, std::move(message), std::move(code)});
  }
  ModelAnswer& raw(std::string bytes) { return add({Kind::raw, std::move(bytes)}); }
  ModelAnswer& pause(std::chrono::milliseconds time) { return add({Kind::pause, {}, {}, time}); }
  ModelAnswer& cut() { return add({Kind::cut, {}}); }    // closes the connection here
  ModelAnswer& hang() { return add({Kind::hang, {}}); }  // sends nothing more

  // Input counts what the cache gave, too.
  ModelAnswer& usage(int input, int output, int cached = 0, int reasoning = 0) {
    inputTokens = input, outputTokens = output, cachedTokens = cached, reasoningTokens = reasoning;
    return *this;
  }
  // "length" or "content_filter"; else it follows from the calls.
  ModelAnswer& finish(std::string reason) {
    finishReason = std::move(reason);
    return *this;
  }
  ModelAnswer& header(std::string name, std::string value) {
    headers.emplace_back(std::move(name), std::move(value));
    return *this;
  }
  ModelAnswer& after(std::chrono::milliseconds time) {  // before the response head
    delay = time;
    return *this;
  }

  std::vector<Piece> pieces;
  int inputTokens = 10, outputTokens = 5, cachedTokens = 0, reasoningTokens = 0;
  std::string finishReason;
  int status = 200;
  std::string body;  // in place of a stream
  std::vector<std::pair<std::string, std::string>> headers;
  std::chrono::milliseconds delay{0};
  bool neverAnswers = false;

 private:
  ModelAnswer& add(Piece piece) {
    pieces.push_back(std::move(piece));
    return *this;
  }
};

inline ModelAnswer say(std::string text) {
  return ModelAnswer().say(std::move(text));
}
inline ModelAnswer think(std::string text) {
  return ModelAnswer().think(std::move(text));
}
inline ModelAnswer call(std::string tool, std::string arguments) {
  return ModelAnswer().call(std::move(tool), std::move(arguments));
}
// An answer that is no stream. Retry-After: failure(429, "...").header("Retry-After", "2")
ModelAnswer failure(int status, std::string body);
// Takes the request and never answers.
ModelAnswer silence();

// Writes one answer as a stream of events.
class WireWriter {
 public:
  virtual ~WireWriter() = default;
  virtual std::string begin(const ModelAnswer& answer) = 0;
  virtual std::string text(std::string_view delta) = 0;
  virtual std::string reasoning(std::string_view delta) = 0;
  virtual std::string call(std::string_view id, std::string_view tool, std::string_view arguments) = 0;
  virtual std::string error(std::string_view code, std::string_view message) = 0;
  virtual std::string end(const ModelAnswer& answer) = 0;
};

// `number` counts the answers of one model, so that their ids differ.
std::unique_ptr<WireWriter> makeWireWriter(Wire wire, std::string model, int number);

}  // namespace tarv::test
