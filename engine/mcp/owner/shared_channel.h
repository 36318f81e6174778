// A session's way to an MCP server that the owner runs for all sessions. It speaks MCP on this side, so that
// nobody above can tell such a server from one of its own.
#pragma once

#include <map>
#include <thread>

#include "engine/mcp/client/message.h"
#include "engine/mcp/client/stdio_channel.h"
#include "engine/mcp/owner/wire.h"

namespace tarv::mcp_owner {

class SharedChannel final : public mcp::Channel {
 public:
  // Starts the owner when there is none. Error: SharingUnavailable: the session may run the server itself.
  static Result<std::unique_ptr<mcp::Channel>> open(const mcp::Command& command, std::string_view homeFolder,
                                                    mcp::Inbox& inbox);
  ~SharedChannel() override;

  Result<> send(mcp::Outgoing message) override;
  void beginStop() override;
  void waitStopped(std::chrono::steady_clock::time_point) override {}
  std::string_view transport() const override { return "stdio"; }

 private:
  SharedChannel(std::unique_ptr<Link> link, std::string key, mcp::Inbox& inbox)
      : link_(std::move(link)), key_(std::move(key)), inbox_(inbox) {}

  Result<> sendRequest(const mcp::Message& request, std::uint64_t id);
  void answer(std::uint64_t request, const json::Value& result);
  void receive();
  void take(const json::Value& message);
  void takeTools(const json::Value& message);
  void takeCalled(const json::Value& message);

  const std::unique_ptr<Link> link_;
  const std::string key_;
  mcp::Inbox& inbox_;
  std::mutex mutex_;                       // guards the next one
  std::map<std::uint64_t, bool> waiting_;  // requests for the tools; true: only to learn that the server runs
  std::jthread receiver_;                  // last: it uses the rest
};

}  // namespace tarv::mcp_owner
