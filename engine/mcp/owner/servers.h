// The MCP servers that the owner runs: each once, for all sessions that hold it.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "engine/mcp/manager.h"

namespace tarv::mcp_owner {

// Stops its program when the last session lets go of it.
class SharedServer {
 public:
  SharedServer(const std::string& key, McpServerConfig config, const std::string& userHome);

  mcp::Server& server() { return *manager_.find(key_); }

  struct Events {
    std::function<void(std::string_view id)> addressDone;  // the user is done at an address of the server's
    std::function<void()> toolsChanged;
  };
  void hold(const void* holder, Events events);
  void letGo(const void* holder);

 private:
  const std::string key_;
  std::mutex mutex_;  // guards the holders
  std::map<const void*, Events> holders_;
  McpManager manager_;  // last: its threads use the rest
};

class Servers {
 public:
  explicit Servers(std::string userHome) : userHome_(std::move(userHome)) {}
  // The one that runs under this key, or a new one. Waits for one that is ending: a program may hold what the
  // next copy of it needs.
  std::shared_ptr<SharedServer> take(const std::string& key, McpServerConfig config);

 private:
  const std::string userHome_;
  std::mutex mutex_;  // guards the rest
  std::condition_variable ended_;
  std::map<std::string, std::weak_ptr<SharedServer>> servers_;  // until they have ended
};

}  // namespace tarv::mcp_owner
