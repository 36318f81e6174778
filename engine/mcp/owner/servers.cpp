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
  const std::lock_guard lock(mutex_);
  std::weak_ptr<SharedServer>& known = servers_[key];
  auto server = known.lock();
  if (!server) known = server = std::make_shared<SharedServer>(key, std::move(config), userHome_);
  std::erase_if(servers_, [](const auto& entry) { return entry.second.expired(); });
  return server;
}

}  // namespace tarv::mcp_owner
