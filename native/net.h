// TCP sockets on this machine's loopback address, for the small servers that the engine runs itself.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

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

}  // namespace tarv::native
