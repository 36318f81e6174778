// TLS for tests: an own certificate authority, and the server's side of a connection.
#pragma once

#include <memory>
#include <string>

#include "tests/support/loopback_server.h"

namespace tarv::test {

// A server's certificate with its key.
class TlsIdentity {
 public:
  struct State;
  explicit TlsIdentity(std::shared_ptr<State> state) : state_(std::move(state)) {}
  const State& state() const { return *state_; }

 private:
  std::shared_ptr<State> state_;
};

class TlsAuthority {
 public:
  explicit TlsAuthority(const std::string& name);
  std::string pem() const;  // what a client must trust
  TlsIdentity issue(const std::string& ipAddress) const;

 private:
  std::shared_ptr<TlsIdentity::State> state_;
};

class TlsConnection {
 public:
  // Shakes hands; ok() is false when the client refused.
  TlsConnection(Connection& connection, const TlsIdentity& identity);
  ~TlsConnection();
  TlsConnection(const TlsConnection&) = delete;
  TlsConnection& operator=(const TlsConnection&) = delete;

  bool ok() const { return ok_; }
  bool send(std::string_view bytes);
  std::string readUntil(std::string_view end);

 private:
  struct State;
  std::unique_ptr<State> state_;
  bool ok_ = false;
};

}  // namespace tarv::test
