// The way to one MCP server: a program's standard streams, or an address.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/error.h"

namespace tarv::mcp {

inline constexpr std::size_t longestMessage = 16u << 20;  // that a server may send

// Why an answer will not come.
struct Loss {
  enum class Kind : std::uint8_t {
    ended,        // the server, or the connection to it
    tooLarge,     // it sent more than we take in one message
    refused,      // an HTTP error
    needsLogin,   // and nobody is signed in
    sessionGone,  // an HTTP session that the server has forgotten: a new one may do
  };
  Kind kind = Kind::ended;
  std::string reason;  // a clause about the server: "its process exited with code 1"; may be empty
  int status = 0;      // of HTTP
  bool sent = true;    // the server may have acted on the request
};

// Who takes what comes in. Called on threads of the channel, which must not wait there.
class Inbox {
 public:
  virtual ~Inbox() = default;
  // `request` is ours that the message came in answer to, where the channel can tell. True when it is its
  // answer.
  virtual bool received(std::string_view message, std::optional<std::uint64_t> request) = 0;
  // That request gets no answer any more; without one, none does, and the channel is of no use.
  virtual void lost(std::optional<std::uint64_t> request, const Loss& loss) = 0;
};

struct Outgoing {
  std::string text;                           // one message, without a line break
  std::optional<std::uint64_t> request = {};  // its id, when it is one
  std::string_view method = {};
  std::string_view name = {};                                        // of the tool that is called
  std::vector<std::pair<std::string, std::string>> parameters = {};  // that the tool wants in headers
};

class Channel {
 public:
  virtual ~Channel() = default;  // ends the server, or the session with it, at once

  virtual Result<> send(Outgoing message) = 0;
  // Nobody waits for the answer any more.
  virtual void forget(std::uint64_t /*request*/) {}
  // Over HTTP each request names the version; empty: none yet.
  virtual void speak(std::string_view /*version*/, bool /*modern*/) {}
  // Both sides are ready: the server may send messages of its own from now on.
  virtual void opened() {}

  // Asks the server to end. Then it may take until the deadline.
  virtual void beginStop() = 0;
  virtual void waitStopped(std::chrono::steady_clock::time_point deadline) = 0;

  // What the server wrote last to its error output, joined by " / "; may be empty.
  virtual std::string lastErrorLines() { return {}; }
  virtual std::string_view transport() const = 0;  // "stdio", "http"
};

}  // namespace tarv::mcp
