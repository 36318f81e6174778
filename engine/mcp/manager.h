// The MCP servers of a session. None is started before somebody asks for its tools; all end with this.
#pragma once

#include <memory>
#include <thread>

#include "engine/mcp/server.h"

namespace tarv {

class McpManager {
 public:
  struct Setup {
    std::vector<McpServerConfig> servers;
    std::string workspace;
    std::string userHome;
    McpAuthorizer* authorizer = nullptr;  // lent; null: only servers that need no sign-in can be reached
    bool asksForms = false;               // somebody can answer a server's questions
    bool asksAddresses = false;           // and open an address for it
    std::function<void(std::string_view server, std::string_view elicitationId)> addressDone = {};
    std::function<void(std::string_view server)> toolsChanged = {};
    mcp::ShareProgram share = {};  // for programs that may serve several sessions
  };
  explicit McpManager(Setup setup);
  ~McpManager();

  // Goes on with these: a server whose configuration is the same stays as it is, the others end.
  void use(std::vector<McpServerConfig> servers);

  std::vector<McpServerStatus> status() const;
  std::vector<mcp::Server*> servers() const;
  mcp::Server* find(std::string_view name) const;  // null: there is none

  struct Found {
    mcp::Server* server = nullptr;
    McpTool tool;
  };
  // By its name for the model; starts the servers that may have it. Null: there is none.
  std::optional<Found> findTool(std::string_view modelName, const CancelToken& cancel);
  // The servers whose tool may have this name.
  std::vector<mcp::Server*> candidates(std::string_view modelName) const;
  // Starts these servers side by side, and waits for their tools.
  void loadTools(std::span<mcp::Server* const> servers, const CancelToken& cancel);
  // The same for servers that nobody has named: a slow one is waited for once, and goes on by itself.
  void loadToolsWithin(std::chrono::milliseconds longest, std::span<mcp::Server* const> servers,
                       const CancelToken& cancel);

 private:
  void watchIdleServers();
  void stopIdleServers(const std::stop_token& stop);

  mcp_tools::ToolNames names_;
  mcp::Server::Session session_;
  mutable std::mutex mutex_;
  std::vector<mcp::Server*> servers_;
  std::vector<std::unique_ptr<mcp::Server>> all_;  // also those of before: a call may still be at one
  std::once_flag watched_;
  std::jthread idleWatch_;
};

}  // namespace tarv
