// The server's own questions to the client: permissions, forms of MCP servers, tools that the client runs.
#pragma once

#include <condition_variable>
#include <map>

#include "engine/acp/rpc.h"
#include "engine/base/cancel.h"

namespace tarv {

class ClientRequests {
 public:
  explicit ClientRequests(RpcOutput& output) : output_(output) {}

  // Asks, and waits for the answer: for as long as it takes the user. Nothing when the client answers with an
  // error. Errors: Cancelled and TimedOut, and the client was told so; PermissionRequestAlreadyPending (32
  // wait already); those of the output. `params` is JSON text.
  using Time = std::chrono::steady_clock::time_point;
  Result<std::optional<json::Value>> ask(std::string_view method, std::string_view params,
                                         const CancelToken& cancel, std::optional<Time> deadline = {});

  // An answer of the client; one that nobody waits for is dropped.
  void settle(const RpcId& id, std::optional<json::Value> result);
  // Nobody will answer any more.
  void close();

 private:
  struct Pending {
    bool done = false;
    std::optional<json::Value> result;
  };

  RpcOutput& output_;
  std::mutex mutex_;
  std::condition_variable settled_;
  std::map<std::int64_t, Pending> pending_;
  std::int64_t next_ = 1;
  bool closed_ = false;
};

}  // namespace tarv
