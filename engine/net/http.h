// HTTP for the whole engine. An Exchange is driven by the thread that reads it: no callbacks, no threads to
// join. A cancel or a deadline ends it wherever it stands: name look-up, connect, TLS, first byte, body.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/secret_string.h"
#include "engine/net/byte_source.h"

namespace tarv::net {

using Instant = std::chrono::steady_clock::time_point;
using Milliseconds = std::chrono::milliseconds;

// Any value may be a key, so all are kept as secrets and none is ever traced.
struct Header {
  std::string name;
  SecretString value;
  Header(std::string_view name, std::string_view value) : name(name), value(value) {}
  Header(std::string_view name, SecretString value) : name(name), value(std::move(value)) {}
};

struct Request {
  std::string method = "GET";
  std::string url;  // http or https
  // Sent in this order after the standard ones. "User-Agent: tarv/0.0.20" goes out unless one stands here.
  std::vector<Header> headers;
  std::string_view body;  // must outlive the exchange; sent with its Content-Length
  std::string address;    // of the server, when the caller has looked its name up and checked it
  // Of a GET, at most 3. Never from https to http; another host gets no header that may hold a secret.
  bool followRedirects = false;
  bool acceptCompressed = false;  // asks for gzip, brotli or zstd, and hands out the body decoded
  bool keepEncoded = false;       // hands it out as it comes, whatever the server says that it is

  CancelToken cancel;                // ends the exchange with Cancelled
  std::optional<Instant> deadline;   // of the whole exchange: Timeout
  Milliseconds connectLimit{30000};  // name, connection, proxy and TLS: ConnectionSetupTimedOut
  // From the request's last byte to the response head: Timeout. Without it the stall limit counts there too.
  std::optional<Milliseconds> firstResponseLimit;
  std::optional<Milliseconds> stallLimit;  // the longest time without progress: StreamStalled
};

struct ResponseHead {
  int status = 0;
  std::vector<std::pair<std::string, std::string>> headers;  // as received, values trimmed

  // The first header of that name in any case; null when there is none.
  const std::string* find(std::string_view name) const;
  // The first Retry-After as whole seconds; nothing when it is a date or anything else.
  std::optional<std::uint64_t> retryAfter() const;
};

// Where an exchange stands, or stood when it ended: says which limit a Timeout has broken.
enum class Stage : std::uint8_t { connecting, waiting, streaming };

class Transfer;

// One request and its response. Connections are kept for the next exchange with the same server.
class Exchange final : public ByteSource {
 public:
  Exchange();
  ~Exchange() override;  // drops the connection when the body was not read to its end
  Exchange(Exchange&&) noexcept;
  Exchange& operator=(Exchange&&) noexcept;

  // Sends the request and waits for the response head. Any status is a success.
  Result<> send(const Request& request);
  const ResponseHead& head() const;

  // The next piece of the body, valid until the next call; empty at its end. Decoded if it came compressed.
  Result<std::string_view> read() override;
  // The rest of the body. StreamTooLong when it is longer than `limit`.
  Result<std::string> readAll(std::size_t limit);
  // For a reader that has what it came for: takes in what little is left of the body, so that
  // the connection can serve the next exchange.
  void drain(Milliseconds limit = Milliseconds(250));
  // Restarts the stall clock. readAll calls it for every piece, an SseReader for every event.
  void noteProgress() override;
  // Replaces the limits for the rest of the exchange: an error body gets other deadlines than a stream.
  void setDeadline(std::optional<Instant> deadline, std::optional<Milliseconds> stallLimit);

  Stage stage() const;
  // Whether any byte of the request may have reached the server: such a call must not be repeated blindly.
  bool requestSent() const;
  // Whether an earlier exchange had opened the connection.
  bool connectionReused() const;

 private:
  std::unique_ptr<Transfer> transfer_;
};

struct Response {
  ResponseHead head;
  std::string body;
};

// A whole short exchange: sends the request and reads the body, at most `bodyLimit` bytes (else
// StreamTooLong). A cancel that comes before it returns wins over a finished response.
Result<Response> requestCancellable(const Request& request, std::size_t bodyLimit);

// Loads the HTTP library on a thread of its own, so that the first exchange need not wait for it.
// Worth calling as soon as a command knows which server it will talk to. Only the first call does anything.
void warmUp(std::string_view url);

// "Bearer " and the token.
SecretString bearer(const SecretString& token);

// What a failed transfer means to whoever may try again.
enum class TransferFailureKind : std::uint8_t { cancelled = 3, transport = 4, badResponse = 5 };
struct TransferFailure {
  TransferFailureKind kind;
  bool transient;
};
TransferFailure classifyReadError(Error error);

// The value of a Retry-After header in whole seconds: digits only.
std::optional<std::uint64_t> parseRetryAfter(std::string_view value);

}  // namespace tarv::net
