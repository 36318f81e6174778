// TCP sockets on this machine's loopback address, for the small servers that the engine runs itself; and the
// addresses behind host names.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

inline constexpr int forever = -1;

// Listens on 127.0.0.1; port 0 takes a free one. `waiting` connections may stand in line to be accepted.
Result<Handle> listenOnLoopback(std::uint16_t port = 0, int waiting = 128);
Result<std::uint16_t> localPort(const Handle& socket);

// All of these fail with ETIMEDOUT when nothing has happened for that many milliseconds.
Result<Handle> acceptConnection(const Handle& listener, int milliseconds = forever);
// 0 when the other side has finished sending.
Result<std::size_t> receive(const Handle& socket, std::span<char> buffer, int milliseconds = forever);
Result<> sendAll(const Handle& socket, std::string_view bytes, int milliseconds = forever);

// Ends both directions and wakes every thread that waits on the socket, also in acceptConnection.
void shutDown(const Handle& socket);

struct IpAddress {
  std::array<std::uint8_t, 16> bytes{};  // in network order; the first four for IPv4
  bool ipv6 = false;
  std::string text() const;
  bool operator==(const IpAddress&) const = default;
};

// Whether the address, in either form, is still one of this machine's: they go with their networks.
bool isOwnAddress(const std::string& text);

// An IPv6 address without brackets.
std::optional<IpAddress> readIpv6(const std::string& text);
// An IPv4 address in every form that the system's look-up takes: "10.1" and "0xa000001" are 10.0.0.1.
std::optional<IpAddress> readIpv4(const std::string& text);

enum class LookUpFailure : std::uint8_t { unknownName, serverFailure };
// Takes as long as the name servers do, and can't be interrupted.
std::expected<std::vector<IpAddress>, LookUpFailure> lookUpHost(const std::string& name);

}  // namespace tarv::native
