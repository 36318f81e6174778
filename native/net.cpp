#include "native/net.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace tarv::native {
namespace {

Result<> waitFor(const Handle& socket, short events, int milliseconds) {
  pollfd entry{socket.fd(), events, 0};
  int ready = 0;
  do {
    ready = poll(&entry, 1, milliseconds);
  } while (ready < 0 && errno == EINTR);
  if (ready < 0) return lastFailure();
  if (ready == 0) return failure(ETIMEDOUT);
  return {};
}

}  // namespace

Result<Handle> listenOnLoopback(std::uint16_t port, int waiting) {
  Handle socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!socket) return lastFailure();
  // Without this a port stays taken for a minute after its last connection.
  const int yes = 1;
  setsockopt(socket.fd(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (bind(socket.fd(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) return lastFailure();
  if (listen(socket.fd(), waiting) != 0) return lastFailure();
  return socket;
}

Result<std::uint16_t> localPort(const Handle& socket) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  if (getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&address), &size) != 0) return lastFailure();
  return ntohs(address.sin_port);
}

Result<Handle> acceptConnection(const Handle& listener, int milliseconds) {
  for (;;) {
    if (auto ready = waitFor(listener, POLLIN, milliseconds); !ready) return std::unexpected(ready.error());
    Handle connection(accept4(listener.fd(), nullptr, nullptr, SOCK_CLOEXEC));
    if (connection) {
      const int yes = 1;
      setsockopt(connection.fd(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
      return connection;
    }
    if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) return lastFailure();
  }
}

Result<std::size_t> receive(const Handle& socket, std::span<char> buffer, int milliseconds) {
  for (;;) {
    const ssize_t count = recv(socket.fd(), buffer.data(), buffer.size(), MSG_DONTWAIT);
    if (count >= 0) return static_cast<std::size_t>(count);
    if (errno == EAGAIN) {
      if (auto ready = waitFor(socket, POLLIN, milliseconds); !ready) return std::unexpected(ready.error());
    } else if (errno != EINTR) {
      return lastFailure();
    }
  }
}

Result<> sendAll(const Handle& socket, std::string_view bytes, int milliseconds) {
  while (!bytes.empty()) {
    const ssize_t count = send(socket.fd(), bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    if (count >= 0) {
      bytes.remove_prefix(static_cast<std::size_t>(count));
    } else if (errno == EAGAIN) {
      if (auto ready = waitFor(socket, POLLOUT, milliseconds); !ready) return std::unexpected(ready.error());
    } else if (errno != EINTR) {
      return lastFailure();
    }
  }
  return {};
}

void shutDown(const Handle& socket) {
  shutdown(socket.fd(), SHUT_RDWR);
}

std::string IpAddress::text() const {
  char buffer[INET6_ADDRSTRLEN];
  return inet_ntop(ipv6 ? AF_INET6 : AF_INET, bytes.data(), buffer, sizeof buffer);
}

bool isOwnAddress(const std::string& text) {
  addrinfo hints{}, *found = nullptr;
  hints.ai_flags = AI_NUMERICHOST;
  hints.ai_socktype = SOCK_DGRAM;
  if (::getaddrinfo(text.c_str(), nullptr, &hints, &found) != 0) return true;  // nobody can tell
  const Handle socket(::socket(found->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const bool gone =
      socket && ::bind(socket.fd(), found->ai_addr, found->ai_addrlen) < 0 && errno == EADDRNOTAVAIL;
  ::freeaddrinfo(found);
  return !gone;
}

std::optional<IpAddress> readIpv6(const std::string& text) {
  IpAddress address{.bytes = {}, .ipv6 = true};
  return inet_pton(AF_INET6, text.c_str(), address.bytes.data()) == 1 ? std::optional(address) : std::nullopt;
}

std::optional<IpAddress> readIpv4(const std::string& text) {
  IpAddress address;
  in_addr bytes;
  if (inet_aton(text.c_str(), &bytes) == 0) return std::nullopt;
  std::memcpy(address.bytes.data(), &bytes, 4);
  return address;
}

std::expected<std::vector<IpAddress>, LookUpFailure> lookUpHost(const std::string& name) {
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_STREAM;  // else each address comes once for each kind of socket
  addrinfo* found = nullptr;
  const int code = getaddrinfo(name.c_str(), nullptr, &wanted, &found);
  if (code != 0) {
    return std::unexpected(code == EAI_NONAME ? LookUpFailure::unknownName : LookUpFailure::serverFailure);
  }
  std::vector<IpAddress> addresses;
  for (const auto* entry = found; entry; entry = entry->ai_next) {
    IpAddress address;
    if (entry->ai_family == AF_INET) {
      std::memcpy(address.bytes.data(), &reinterpret_cast<const sockaddr_in*>(entry->ai_addr)->sin_addr, 4);
    } else if (entry->ai_family == AF_INET6) {
      address.ipv6 = true;
      std::memcpy(address.bytes.data(), &reinterpret_cast<const sockaddr_in6*>(entry->ai_addr)->sin6_addr,
                  16);
    } else {
      continue;
    }
    addresses.push_back(address);
  }
  freeaddrinfo(found);
  return addresses;
}

}  // namespace tarv::native
