// One session's link to the owner of shared MCP servers, on the owner's side.
#pragma once

#include <condition_variable>
#include <list>
#include <map>
#include <thread>

#include "engine/mcp/owner/servers.h"
#include "engine/mcp/owner/wire.h"

namespace tarv::mcp_owner {

class Client {
 public:
  Client(Servers& servers, native::Handle socket) : servers_(servers), link_(std::move(socket)) {}
  ~Client();

  // Until the session has gone.
  void serve();

 private:
  struct Question {
    std::optional<std::string> answer;  // JSON text
  };
  struct Work {
    CancelSource cancel;
    std::uint32_t call = 0;  // 0: none
    std::atomic<bool> done = false;
    std::jthread thread;
  };

  bool take(const json::Value& message);
  void startServer(const json::Value& message);
  void start(std::uint32_t call, std::function<void(const CancelToken&)> work);
  void listTools(const CancelToken& cancel);
  void callTool(const json::Value& message, const CancelToken& cancel);
  Result<std::string> ask(const json::Value& params, const CancelToken& withdrawn, const CancelToken& cancel);
  void takeAnswer(const json::Value& message);
  void refuse(std::string_view reason, const json::Value& message);

  Servers& servers_;
  Link link_;
  std::string key_;
  std::shared_ptr<SharedServer> server_;

  std::mutex mutex_;  // guards the rest
  std::condition_variable answered_;
  std::uint32_t lastQuestion_ = 0;
  std::map<std::uint32_t, Question> questions_;
  std::list<Work> work_;
};

}  // namespace tarv::mcp_owner
