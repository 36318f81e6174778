/*
 * Listens on a loopback port, accepts connections on one thread and runs the handler for each on a
 * further thread, with buffered reads over the socket. The connection list and the stop flag are
 * shared under one mutex. Stopping sets the flag and shuts the sockets down before any thread is
 * joined, so that handlers waiting in a read can come to an end.
 */
#include "tests/support/loopback_server.h"

#include <cstdio>
#include <cstdlib>

#include "native/net.h"

namespace tarv::test {

bool Connection::send(std::string_view bytes) {
  return native::sendAll(socket_, bytes).has_value();
}

bool Connection::fill() {
  char piece[16384];
  const auto count = native::receive(socket_, piece);
  if (!count || *count == 0) return false;
  buffer_.append(piece, *count);
  return true;
}

std::string Connection::readUntil(std::string_view end) {
  std::size_t at = 0;
  // The end mark may come split over two reads, so each round searches the whole buffer again.
  // Bytes after the mark stay buffered for the next read.
  while ((at = buffer_.find(end)) == std::string::npos) {
    if (!fill()) return {};
  }
  return readExactly(at + end.size());
}

std::string Connection::readExactly(std::size_t size) {
  while (buffer_.size() < size) {
    if (!fill()) return {};
  }
  std::string text = buffer_.substr(0, size);
  buffer_.erase(0, size);
  return text;
}

void Connection::waitUntilClosed() {
  while (fill()) buffer_.clear();
}

bool Connection::sleep(std::chrono::milliseconds time) {
  std::unique_lock lock(server_.mutex_);
  return !server_.stopSignal_.wait_for(lock, time, [this] { return server_.stopping_; });
}

LoopbackServer::LoopbackServer(Handler handler, std::uint16_t port) : handler_(std::move(handler)) {
  auto listener = native::listenOnLoopback(port);
  if (!listener) {
    std::fprintf(stderr, "cannot listen on port %u: %s\n", port, native::errorText(listener.error()).c_str());
    std::exit(1);
  }
  listener_ = std::move(*listener);
  port_ = native::localPort(listener_).value_or(0);
  acceptor_ = std::jthread([this] { acceptAll(); });
}

LoopbackServer::~LoopbackServer() {
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;
    for (auto& connection : connections_) native::shutDown(connection.socket());
  }
  stopSignal_.notify_all();
  native::shutDown(listener_);
  // The acceptor adds to threads_, so it has to be gone before clear(), which joins the handler
  // threads.
  acceptor_.join();
  threads_.clear();
}

int LoopbackServer::connectionCount() const {
  std::lock_guard lock(mutex_);
  return static_cast<int>(connections_.size());
}

void LoopbackServer::acceptAll() {
  while (auto socket = native::acceptConnection(listener_)) {
    std::lock_guard lock(mutex_);
    // A connection added after the destructor has gone through the list would not be shut down,
    // and joining its thread could hang.
    if (stopping_) return;
    Connection& connection = connections_.emplace_back(*this, std::move(*socket));
    threads_.emplace_back([this, &connection] {
      handler_(connection);
      native::shutDown(connection.socket());
    });
  }
}

}  // namespace tarv::test
