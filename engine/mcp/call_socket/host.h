// The session's end of `tarv mcp call`: lets the commands that it runs, and nobody else, reach its MCP tools.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include "engine/base/cancel.h"
#include "engine/base/system/env.h"
#include "engine/mcp/call_socket/message.h"
#include "native/handle.h"

namespace tarv::mcp_call {

class Host {
 public:
  // Answers on a thread of its own; the token is cancelled when the asking command has gone.
  using Answer = std::function<Reply(const Request&, const CancelToken&)>;
  explicit Host(Answer answer) : answer_(std::move(answer)) {}
  ~Host() { close(); }
  // Cancels the running answers and waits for them. There are none afterwards.
  void close();

  // What one command needs to get in, as long as this lives. The first one opens the socket.
  class Pass {
   public:
    Pass(Host& host, env::Map variables) : host_(host), variables_(std::move(variables)) {}
    ~Pass();
    Pass(const Pass&) = delete;
    const env::Map& variables() const { return variables_; }

   private:
    Host& host_;
    const env::Map variables_;
  };
  // Null when there can't be a socket.
  std::shared_ptr<Pass> admit();

 private:
  struct Visit {
    native::Handle socket;
    CancelSource gone;
    std::jthread thread;
    std::atomic<bool> over = false;
  };

  Result<> open();
  void acceptAll();
  void serve(Visit& visit);
  Reply replyTo(const Visit& visit, std::string_view text);
  void removeFinished();

  const Answer answer_;
  std::string path_;
  native::Handle listener_;
  std::atomic<bool> stopping_ = false;
  std::mutex mutex_;  // guards the next two
  std::set<std::string, std::less<>> tokens_;
  std::list<Visit> visits_;
  std::jthread acceptor_;  // last: it uses the rest
};

}  // namespace tarv::mcp_call
