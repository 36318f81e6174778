// The conversation with one engine: requests go out and their replies find whoever waits; what the engine
// itself asks and tells becomes events.
//
// Lines come and go through functions, so that tests talk to it without a process (child.h starts real ones).
#pragma once

#include "engine/base/json/json.h"
#include "native/std.h"
#include "src/ui/task.h"

namespace tarv {

struct EngineEvent {
  enum class Kind : std::uint8_t { request, notification, exited };
  std::uint64_t engine = 0;
  Kind kind = Kind::notification;
  std::string method;
  json::Value id;  // of a request, to answer it
  json::Value params;
  std::string text;  // exited: the last line that the engine wrote about its errors, or none
};
using EngineEvents = std::function<void(EngineEvent)>;  // called on any thread

struct EngineError {
  std::string text;       // a sentence for the user
  std::int64_t code = 0;  // the engine's own, when it has answered
};

// All of it may be called from any thread.
class EngineClient {
 public:
  using Reply = std::expected<json::Value, EngineError>;
  using Answer = std::function<void(Reply)>;  // called once, on any thread

  // `write` takes one line, and answers false when nobody reads it any more.
  EngineClient(std::function<bool(std::string)> write, EngineEvents events);
  ~EngineClient();
  EngineClient(const EngineClient&) = delete;

  std::uint64_t id() const { return id_; }  // no other of this process has the same

  void send_request(std::string_view method, const json::Value& params, Answer answer);
  void respond(const json::Value& request, const json::Value& result) const;
  void respond_method_not_found(const json::Value& request) const;
  void cancel_session(const std::string& session) const;

  // For whoever reads what the engine writes.
  void receive(std::string_view line);
  void ended(std::string last_error);  // nothing more will come

 private:
  void answer_all(const std::string& error);

  const std::uint64_t id_;
  const std::function<bool(std::string)> write_;
  const EngineEvents events_;
  std::mutex mutex_;
  std::uint64_t next_ = 1;
  bool ended_ = false;
  std::map<std::uint64_t, Answer> waiting_;
};
using Engine = std::shared_ptr<EngineClient>;

// co_await call(app, engine, "session/new", params): the reply, in a task of the main thread.
class EngineCall {
 public:
  EngineCall(ui::App& app, Engine engine, std::string method, json::Value params)
      : app_(app), engine_(std::move(engine)), method_(std::move(method)), params_(std::move(params)) {}
  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<>);
  EngineClient::Reply await_resume() { return std::move(**reply_); }

 private:
  ui::App& app_;
  Engine engine_;
  std::string method_;
  json::Value params_;
  std::shared_ptr<std::optional<EngineClient::Reply>> reply_;
};
inline EngineCall call(ui::App& app, Engine engine, std::string method, json::Value params) {
  return {app, std::move(engine), std::move(method), std::move(params)};
}

}  // namespace tarv
