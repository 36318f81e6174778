// A server on 127.0.0.1 for tests: runs a function for each connection on a thread of its own.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "native/handle.h"

namespace tarv::test {

class LoopbackServer;

class Connection {
 public:
  Connection(LoopbackServer& server, native::Handle socket) : server_(server), socket_(std::move(socket)) {}

  const native::Handle& socket() const { return socket_; }
  // False when the client has gone or the server stops.
  bool send(std::string_view bytes);
  // Reads until `end` has come; the text up to and with it. Empty when the client has gone.
  std::string readUntil(std::string_view end);
  std::string readExactly(std::size_t size);
  void waitUntilClosed();
  // False when the server stops.
  bool sleep(std::chrono::milliseconds time);

 private:
  bool fill();

  LoopbackServer& server_;
  native::Handle socket_;
  std::string buffer_;
};

class LoopbackServer {
 public:
  using Handler = std::function<void(Connection&)>;

  explicit LoopbackServer(Handler handler, std::uint16_t port = 0);
  ~LoopbackServer();  // ends all connections
  LoopbackServer(const LoopbackServer&) = delete;
  LoopbackServer& operator=(const LoopbackServer&) = delete;

  std::uint16_t port() const { return port_; }
  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_); }
  int connectionCount() const;

 private:
  friend class Connection;
  void acceptAll();

  Handler handler_;
  native::Handle listener_;
  std::uint16_t port_ = 0;
  mutable std::mutex mutex_;
  std::condition_variable stopSignal_;
  bool stopping_ = false;
  std::list<Connection> connections_;  // kept until the end, so that their sockets can be shut down
  std::list<std::jthread> threads_;
  std::jthread acceptor_;
};

}  // namespace tarv::test
