/*
 * Speaks JSON-RPC with an engine, one message a line. send_request files the answer function in
 * waiting_ under a new number and writes the request; receive either turns a line into an event or
 * uses its number to find the answer function again. Whatever still waits when the engine ends or
 * the client is destroyed gets an error. Entries are taken out under the mutex, so each is
 * answered once, and answer functions and events run without the lock. EngineCall builds on this
 * to resume a task through the executor.
 */
#include "src/client/engine.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/text/i18n.h"

namespace tarv {

namespace {

constexpr const char* disconnected = "Session disconnected. Send again to reconnect.";

std::uint64_t next_id() {
  static std::atomic<std::uint64_t> last = 0;
  return ++last;
}

EngineError not_sent() {
  return {i18n::tr("Engine disconnected before the request was sent.")};
}

// Bytes that are no UTF-8 must not cost the rest of the line.
std::string repaired(std::string_view line) {
  std::string out;
  for (std::size_t at = 0; at < line.size();) {
    const utf8::Decoded next = utf8::decodeAt(line, at);
    utf8::append(out, next.point);
    at += next.length;
  }
  return out;
}

// {"jsonrpc":"2.0", and then what `fill` writes.
template <class F>
std::string message(F fill) {
  std::string out;
  json::JsonWriter writer(out);
  writer.beginObject().member("jsonrpc", "2.0");
  fill(writer);
  writer.endObject();
  return out;
}

// A null error counts as none, and a reply without a result still succeeds, with a default value.
EngineClient::Reply reply_of(const json::Value& message) {
  const json::Value* error = message.find("error");
  if (error && !error->isNull()) {
    const std::string* text = json::stringMember(*error, "message");
    const json::Value* code = error->find("code");
    return std::unexpected(
        EngineError{text ? *text : i18n::tr("Request failed"), code ? code->integer().value_or(0) : 0});
  }
  const json::Value* result = message.find("result");
  return result ? *result : json::Value();
}

}  // namespace

EngineClient::EngineClient(std::function<bool(std::string)> write, EngineEvents events)
    : id_(next_id()), write_(std::move(write)), events_(std::move(events)) {}

EngineClient::~EngineClient() {
  answer_all(disconnected);
}

void EngineClient::send_request(std::string_view method, const json::Value& params, Answer answer) {
  std::uint64_t id = 0;
  {
    // Checking and filing under one lock leaves no gap: either answer_all finds this entry, or
    // ended_ is already set and the id stays 0, which is no request's number since next_ starts at
    // 1.
    const std::lock_guard lock(mutex_);
    if (!ended_)
      waiting_.emplace(id = next_++, std::move(answer));  // first, since the reply may come at once
  }
  if (id == 0) return answer(std::unexpected(not_sent()));
  const bool sent = write_(message([&](json::JsonWriter& writer) {
    writer.member("id", id).member("method", method).member("params", params);
  }));
  if (sent) return;
  std::unique_lock lock(mutex_);
  // Nothing is found if a reply or answer_all took the entry meanwhile; the answer is then given
  // there.
  auto entry = waiting_.extract(id);
  lock.unlock();
  if (entry) entry.mapped()(std::unexpected(not_sent()));
}

void EngineClient::respond(const json::Value& request, const json::Value& result) const {
  write_(message([&](json::JsonWriter& writer) { writer.member("id", request).member("result", result); }));
}

void EngineClient::respond_method_not_found(const json::Value& request) const {
  write_(message([&](json::JsonWriter& writer) {
    writer.member("id", request).key("error").beginObject();
    writer.member("code", -32601).member("message", "Method not found").endObject();
  }));
}

void EngineClient::cancel_session(const std::string& session) const {
  write_(message([&](json::JsonWriter& writer) {
    // Without an id this is a notification, so no reply comes and nothing is filed in waiting_.
    writer.member("method", "session/cancel").key("params").beginObject();
    writer.member("sessionId", session).endObject();
  }));
}

void EngineClient::receive(std::string_view line) {
  line = text::trim(line);
  const auto parsed = utf8::isValid(line) ? json::parse(line) : json::parse(repaired(line));
  if (!parsed || !parsed->object()) return;
  const json::Value* id = parsed->find("id");
  const json::Value* params = parsed->find("params");
  const bool has_id = id && !id->isNull();
  // Looked at before the number, since the engine counts its own requests: its request 3 must not
  // answer ours.
  if (const std::string* method = json::stringMember(*parsed, "method")) {
    events_({.engine = id_,
             .kind = has_id ? EngineEvent::Kind::request : EngineEvent::Kind::notification,
             .method = *method,
             .id = has_id ? *id : json::Value(),
             .params = params ? *params : json::Value()});
    return;
  }
  const auto number = has_id ? id->unsignedInteger() : std::nullopt;
  if (!number) return;
  std::unique_lock lock(mutex_);
  auto entry = waiting_.extract(*number);
  // The answer function may send the next request, which locks this mutex again.
  lock.unlock();
  if (entry) entry.mapped()(reply_of(*parsed));
}

void EngineClient::ended(std::string last_error) {
  answer_all(last_error.empty() ? disconnected : last_error);
  events_({.engine = id_, .kind = EngineEvent::Kind::exited, .text = std::move(last_error)});
}

void EngineClient::answer_all(const std::string& error) {
  std::map<std::uint64_t, Answer> waiting;
  {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    // Swapped out so that the answers run unlocked. A second call, by the destructor after ended,
    // finds the map empty.
    waiting.swap(waiting_);
  }
  for (auto& [id, answer] : waiting) answer(std::unexpected(EngineError{error}));
}

void EngineCall::await_suspend(std::coroutine_handle<>) {
  // Shared with the answer function, so the slot is still there for a late reply if this object
  // goes first.
  reply_ = std::make_shared<std::optional<EngineClient::Reply>>();
  engine_->send_request(method_, params_,
                        [&executor = app_.executor(), reply = reply_,
                         run = ui::TaskRun::current()](EngineClient::Reply value) mutable {
                          *reply = std::move(value);
                          // Posted only after the reply is stored, so await_resume finds it.
                          executor.post([run = std::move(run)] { run->resume(); });
                        });
}

}  // namespace tarv
