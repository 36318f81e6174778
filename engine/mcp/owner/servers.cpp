/*
 * Keeps one running server for each key and shares it among clients, which get its events as long
 * as they are holders. The table has only weak pointers, so a server ends with its last client.
 */
#include "engine/mcp/owner/servers.h"

namespace tarv::mcp_owner {

SharedServer::SharedServer(const std::string& key, McpServerConfig config, const std::string& userHome)
    : key_(key),
      manager_({.servers = {std::move(config)},
                .workspace = userHome,
                .userHome = userHome,
                .asksForms = true,
                .asksAddresses = true,
                .addressDone =
                    [this](std::string_view, std::string_view id) {
                      // Held during the callbacks, so once letGo returns none is running or will
                      // start for that holder. A callback must therefore not call hold or letGo.
                      const std::lock_guard lock(mutex_);
                      for (const auto& [holder, events] : holders_) events.addressDone(id);
                    },
                .toolsChanged =
                    [this](std::string_view) {
                      const std::lock_guard lock(mutex_);
                      for (const auto& [holder, events] : holders_) events.toolsChanged();
                    }}) {}

void SharedServer::hold(const void* holder, Events events) {
  const std::lock_guard lock(mutex_);
  holders_[holder] = std::move(events);
}

void SharedServer::letGo(const void* holder) {
  const std::lock_guard lock(mutex_);
  holders_.erase(holder);
}

std::shared_ptr<SharedServer> Servers::take(const std::string& key, McpServerConfig config) {
  std::unique_lock lock(mutex_);
  for (auto known = servers_.find(key); known != servers_.end(); known = servers_.find(key)) {
    if (auto server = known->second.lock()) return server;
    // The last client has gone, but the program is still ending. Waiting keeps two of them from
    // running under one key; the entry is looked up anew, as it may be gone.
    ended_.wait(lock);
  }
  const auto end = [this, key](SharedServer* server) {
    // Without the lock, so that other keys stay available meanwhile.
    delete server;  // takes as long as the program does
    const std::lock_guard ended(mutex_);
    servers_.erase(key);
    ended_.notify_all();
  };
  std::shared_ptr<SharedServer> server(new SharedServer(key, std::move(config), userHome_), end);
  servers_[key] = server;
  return server;
}

}  // namespace tarv::mcp_owner
