// What sessions and the owner of shared MCP servers say to each other: each message a length in four bytes,
// then
// {"v":2,"t":"call",…}.
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"
#include "native/handle.h"

namespace tarv::mcp_owner {

inline constexpr std::size_t longestBody = 0x2010000;  // 32 MiB and 64 KiB

json::Value message(std::string_view kind, json::Object members = {});

// Errors: Malformed, UnsupportedVersion.
Result<json::Value> parseMessage(std::string_view body);

// One end of a link. Any thread may send; one receives.
class Link {
 public:
  explicit Link(native::Handle socket) : socket_(std::move(socket)) {}

  // False when the other side has gone, or takes nothing any more; then the link is closed.
  bool send(const json::Value& message);
  // Waits for the next message. Errors: Closed, Malformed, UnsupportedVersion.
  Result<json::Value> receive();
  // Wakes whoever waits in receive.
  void close();

 private:
  Result<std::string> readExactly(std::size_t size);

  const native::Handle socket_;
  std::mutex sending_;
};

// A number from 0 to 2^32-1.
std::optional<std::uint32_t> number(const json::Value& message, std::string_view name);
bool isTrue(const json::Value& message, std::string_view name);

}  // namespace tarv::mcp_owner
