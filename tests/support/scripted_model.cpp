/*
 * Stands in for a model provider over HTTP and answers from a script. Each connection loops in
 * converse, which parses a request, picks a step under the lock and streams the resulting answer
 * through the writer for the wire form that the path calls for. Requests that are not model calls
 * get fixed bodies chosen by the end of their path. The number of calls recorded so far is also
 * the position in the script, so choosing a step and recording its request belong together.
 * Recorded requests are handed to tests as copies.
 */
#include "tests/support/scripted_model.h"

#include <cstdio>
#include <cstdlib>

#include "engine/base/text/text.h"

namespace tarv::test {
namespace {

std::optional<Wire> wireOf(std::string_view path) {
  // The query goes first, or no ending would match. Without a '?' the search gives npos and the
  // whole path stays.
  path = path.substr(0, path.find('?'));
  if (path.ends_with("/responses")) return Wire::responses;
  if (path.ends_with("/messages")) return Wire::messages;
  if (path.ends_with("/chat/completions")) return Wire::chatCompletions;
  if (path.ends_with("/language-model")) return Wire::gateway;
  if (path.ends_with("/interactions") || path.ends_with("/interactions:createPerUserQuota"))
    return Wire::interactions;
  return std::nullopt;
}

// Nothing when the client has gone.
std::optional<ModelRequest> readRequest(Connection& connection) {
  std::string head = connection.readUntil("\r\n\r\n");
  if (head.empty()) return std::nullopt;
  ModelRequest request;
  request.method = head.substr(0, head.find(' '));
  // The path lies between the first two spaces: for "POST /v1/responses HTTP/1.1" the method has 4
  // characters, so the path starts at 5.
  const auto pathAt = request.method.size() + 1;
  request.path = head.substr(pathAt, head.find(' ', pathAt) - pathAt);
  std::string_view lines = std::string_view(head).substr(head.find('\n') + 1);
  while (!lines.empty()) {
    auto value = text::trim(text::next(lines, '\n'));
    const auto name = text::next(value, ':');
    if (!name.empty()) request.headers.emplace_back(name, text::trim(value));
  }
  // A client that sends Expect may hold back its body until it hears this, so it must go out
  // before the body is read.
  if (!request.header("Expect").empty() && !connection.send("HTTP/1.1 100 Continue\r\n\r\n"))
    return std::nullopt;
  const auto size = std::strtoull(request.header("Content-Length").c_str(), nullptr, 10);
  request.body = connection.readExactly(size);
  // Fewer bytes than announced mean that the connection ended early, so the request is dropped
  // instead of being recorded in part.
  if (request.body.size() != size) return std::nullopt;
  if (auto value = json::parse(request.body)) request.json = std::move(*value);
  // The fallback only fills the field for other paths. converse asks wireOf again before it treats
  // a request as a model call.
  request.wire = wireOf(request.path).value_or(Wire::responses);
  return request;
}

// The framing says how the body's end is found, by length or by chunks, and comes without a final
// line break, which is added here. The empty line at the end closes the head.
std::string headText(int status, const std::vector<std::pair<std::string, std::string>>& headers,
                     const std::string& framing) {
  std::string head = "HTTP/1.1 " + std::to_string(status) + " Scripted\r\n" + framing + "\r\n";
  for (const auto& [name, value] : headers) head += name + ": " + value + "\r\n";
  return head + "\r\n";
}

bool sendWhole(Connection& connection, int status,
               const std::vector<std::pair<std::string, std::string>>& headers, const std::string& body) {
  return connection.send(
      headText(status, headers,
               "Content-Type: application/json\r\nContent-Length: " + std::to_string(body.size())) +
      body);
}

bool sendChunk(Connection& connection, const std::string& text) {
  // A chunk of size zero would end the whole body, so empty text sends nothing and counts as
  // success.
  if (text.empty()) return true;
  char size[20];
  // Chunk sizes are hexadecimal: 26 bytes are announced as "1a".
  std::snprintf(size, sizeof size, "%zx\r\n", text.size());
  return connection.send(size + text + "\r\n");
}

// All texts in a result, whatever the parts around them are called.
void collectText(const json::Value& value, std::string& out) {
  if (const auto* text = value.string()) {
    out += *text;
  } else if (const auto* parts = value.array()) {
    for (const auto& part : *parts) collectText(part, out);
  } else if (value.object()) {
    // The first of these names that is present decides and the others are ignored, so text is not
    // collected twice. An object with none of them adds nothing.
    for (const auto* name : {"text", "value", "content", "output", "result"}) {
      if (const auto* inner = value.find(name)) return collectText(*inner, out);
    }
  }
}

bool isToolResult(const json::Value& value) {
  const auto* type = value.find("type");
  const auto* role = value.find("role");
  const auto is = [](const json::Value* field, std::string_view text) {
    return field && field->string() && *field->string() == text;
  };
  // The role alone is not enough: a tool message without tool_call_id may hold its results as
  // parts of its content, which findToolResults then searches.
  return is(type, "function_call_output") || is(type, "tool_result") || is(type, "tool-result") ||
         is(type, "function_result") || (is(role, "tool") && value.find("tool_call_id"));
}

void findToolResults(const json::Value& value, std::vector<std::string>& results) {
  if (const auto* items = value.array()) {
    for (const auto& item : *items) findToolResults(item, results);
  } else if (value.object()) {
    if (isToolResult(value)) {
      // The entry is made before any text is collected, so a result without text still counts, as
      // an empty string. A result is not searched for further results.
      collectText(value, results.emplace_back());
    } else if (const auto* content = value.find("content")) {
      findToolResults(*content, results);
    }
  }
}

}  // namespace

std::string ModelRequest::header(std::string_view name) const {
  for (const auto& [key, value] : headers) {
    if (text::equalsIgnoreCase(key, name)) return value;
  }
  return {};
}

std::vector<std::string> ModelRequest::toolResults() const {
  std::vector<std::string> results;
  // The wire forms keep the conversation under different names. One that is plain text holds no
  // results and adds none.
  for (const auto* name : {"input", "messages", "prompt"}) {
    if (const auto* conversation = json.find(name)) findToolResults(*conversation, results);
  }
  return results;
}

std::string ModelRequest::toolResult() const {
  auto results = toolResults();
  return results.empty() ? std::string() : std::move(results.back());
}

ScriptedModel::ScriptedModel(std::initializer_list<Step> steps, std::uint16_t port)
    : steps_(steps),
      served_{
          {"/models",
           {200,
            R"({"object":"list","data":[{"id":"scripted","object":"model","type":"language","name":"Scripted",)"
            R"("context_window":200000,"max_tokens":32000,"tags":["tool-use","reasoning","vision"]}]})"}}},
      server_([this](Connection& connection) { converse(connection); }, port) {}

void ScriptedModel::add(Step step) {
  std::lock_guard lock(mutex_);
  steps_.push_back(std::move(step));
}

void ScriptedModel::otherwise(Step step) {
  std::lock_guard lock(mutex_);
  otherwise_ = std::move(step);
}

void ScriptedModel::reviewer(Step step) {
  std::lock_guard lock(mutex_);
  reviewer_ = std::move(step);
}

std::vector<ModelRequest> ScriptedModel::reviews() const {
  std::lock_guard lock(mutex_);
  return reviews_;
}

// A path end that is already served is replaced, including the built-in "/models".
void ScriptedModel::serve(std::string pathEnd, std::string body, int status) {
  std::lock_guard lock(mutex_);
  served_[std::move(pathEnd)] = {status, std::move(body)};
}

std::vector<ModelRequest> ScriptedModel::requests() const {
  std::lock_guard lock(mutex_);
  return requests_;
}

std::vector<ModelRequest> ScriptedModel::otherRequests() const {
  std::lock_guard lock(mutex_);
  return otherRequests_;
}

ModelRequest ScriptedModel::request(std::size_t index) const {
  std::lock_guard lock(mutex_);
  // There is no request to give back for an index out of range, so the test process stops with a
  // message that says how many calls came.
  if (index < requests_.size()) return requests_[index];
  std::fprintf(stderr, "the scripted model got only %zu calls\n", requests_.size());
  std::abort();
}

void ScriptedModel::converse(Connection& connection) {
  while (auto request = readRequest(connection)) {
    if (request->method != "POST" || !wireOf(request->path)) {
      if (!answerOther(connection, std::move(*request))) return;
      continue;
    }
    std::optional<Step> step;
    int number;
    {
      // One lock covers both the choice and the recording, so two connections cannot take the same
      // step. The step is copied and run after the lock is released, so a slow one does not hold
      // up the others.
      std::lock_guard lock(mutex_);
      // Permission reviews are told by their body and kept in a list of their own, so they use up
      // no step of the script.
      const bool isReview = request->body.contains("<permission_review>");
      if (isReview) {
        step = reviewer_.value_or(failure(400, R"({"error":{"message":"Nobody reviews here."}})"));
      } else if (requests_.size() < steps_.size()) {
        step = steps_[requests_.size()];
      } else {
        step = otherwise_;
      }
      (isReview ? reviews_ : requests_).push_back(*request);
      // Taken after the request was added, so the first call gets 1. Reviews start at 1001, which
      // keeps their ids apart from those of the first thousand calls.
      number = static_cast<int>(isReview ? 1000 + reviews_.size() : requests_.size());
    }
    const auto answer =
        step ? (*step)(*request) : failure(500, R"({"error":{"message":"The script is over."}})");
    if (!answerCall(connection, answer, *request, number)) return;
  }
}

bool ScriptedModel::answerOther(Connection& connection, ModelRequest request) {
  const std::string path = request.path.substr(0, request.path.find('?'));
  std::pair<int, std::string> answer{404, R"({"error":{"message":"Nothing is served here."}})"};
  {
    std::lock_guard lock(mutex_);
    for (const auto& [end, served] : served_) {
      // The search goes on after a match, so if several ends fit, the last one visited wins.
      if (path.ends_with(end)) answer = served;
    }
    otherRequests_.push_back(std::move(request));
  }
  return sendWhole(connection, answer.first, {}, answer.second);
}

// Returns true only if the answer was sent whole and the connection can take another request;
// false ends the conversation.
bool ScriptedModel::answerCall(Connection& connection, const ModelAnswer& answer, const ModelRequest& request,
                               int number) {
  using Kind = ModelAnswer::Kind;
  if (answer.neverAnswers) return connection.waitUntilClosed(), false;
  if (answer.delay.count() > 0 && !connection.sleep(answer.delay)) return false;
  // Any status but 200 is sent whole, even with an empty body, and its pieces are ignored.
  if (!answer.body.empty() || answer.status != 200)
    return sendWhole(connection, answer.status, answer.headers, answer.body);

  const auto* model = request.json.find("model");
  // Requests whose body names no model may name it in a header instead.
  const std::string name =
      model && model->string() ? *model->string() : request.header("ai-language-model-id");
  const auto writer = makeWireWriter(request.wire, name, number);
  int calls = 0;
  bool failed = false;
  // Text gathers here and leaves only at a pause, a cut, a hang or the end, so an answer with none
  // of the first three arrives as one chunk.
  std::string out = writer->begin(answer);
  if (!connection.send(
          headText(200, answer.headers, "Content-Type: text/event-stream\r\nTransfer-Encoding: chunked"))) {
    return false;
  }
  for (const auto& piece : answer.pieces) {
    switch (piece.kind) {
      case Kind::text:
        out += writer->text(piece.text);
        break;
      case Kind::reasoning:
        out += writer->reasoning(piece.text);
        break;
      case Kind::raw:
        out += piece.text;
        break;
      case Kind::call:
        // The second call in the third answer gets the id "call_3_2".
        out += writer->call("call_" + std::to_string(number) + "_" + std::to_string(++calls), piece.name,
                            piece.text);
        break;
      case Kind::error:
        out += writer->error(piece.name, piece.text);
        failed = true;
        break;
      case Kind::pause:
        // The exchange empties the buffer, or what was sent before the pause would be sent again
        // after it.
        if (!sendChunk(connection, std::exchange(out, {})) || !connection.sleep(piece.time)) return false;
        break;
      case Kind::cut:
        // The closing chunk is left out, so the client sees a body that breaks off.
        sendChunk(connection, out);
        return false;
      case Kind::hang:
        return sendChunk(connection, out), connection.waitUntilClosed(), false;
    }
  }
  // An error takes the place of the writer's usual ending, but the body itself is still closed
  // properly with the zero chunk.
  if (!failed) out += writer->end(answer);
  return sendChunk(connection, out) && connection.send("0\r\n\r\n");
}

}  // namespace tarv::test
