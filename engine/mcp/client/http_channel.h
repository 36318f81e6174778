// An MCP server behind an address: each message is a POST, answers come as JSON or as a stream of events.
#pragma once

#include <atomic>
#include <list>
#include <mutex>
#include <thread>

#include "engine/mcp/authorizer.h"
#include "engine/mcp/client/channel.h"
#include "engine/net/http.h"

namespace tarv::mcp {

class HttpChannel final : public Channel {
 public:
  // `headers` go with every request. All but they are lent; the authorizer may be null.
  HttpChannel(const McpServerConfig& server, std::vector<net::Header> headers, McpAuthorizer* authorizer,
              Inbox& inbox);
  ~HttpChannel() override;

  Result<> send(Outgoing message) override;
  void forget(std::uint64_t request) override;
  void speak(std::string_view version, bool modern) override;
  void opened() override;
  void beginStop() override;
  void waitStopped(std::chrono::steady_clock::time_point deadline) override;
  std::string_view transport() const override { return "http"; }

 private:
  struct Task {
    std::optional<std::uint64_t> request;
    CancelSource cancel;
    std::atomic<bool> done = false;
    std::jthread thread;
  };
  // What a stream of events has come to.
  struct Stream {
    bool answered = false;
    std::string lastId;  // of its events; the server can go on from there
    std::optional<std::uint32_t> retryMs;
    std::optional<Error> error;
  };

  void start(std::optional<std::uint64_t> request, std::function<void(const CancelToken&)> run);
  void post(const Outgoing& message, const CancelToken& cancel);
  void listen(const CancelToken& cancel);
  std::optional<Loss> tryPost(const Outgoing& message, const CancelToken& cancel);
  std::optional<Loss> takeAnswer(net::Exchange& exchange, const Outgoing& message, const CancelToken& cancel);
  std::optional<Loss> resume(Stream stream, const Outgoing& message, const CancelToken& cancel);
  void readStream(net::Exchange& exchange, std::optional<std::uint64_t> request, const CancelToken& cancel,
                  Stream& stream);

  struct Answer {
    net::Exchange exchange;
    std::optional<Loss> loss;  // in place of it
  };
  // With the login, which is renewed where the server wants another; redirects on the same server are
  // followed.
  Answer exchange(net::Request request, const CancelToken& cancel);
  std::vector<net::Header> headersOf(const Outgoing* message, std::string_view lastId = {});

  const McpServerConfig& server_;
  const std::vector<net::Header> headers_;
  McpAuthorizer* const authorizer_;  // null when the server has a header of its own
  Inbox& inbox_;

  std::mutex mutex_;
  std::string url_;
  std::string version_;
  bool modern_ = false;
  std::string session_;
  bool stopping_ = false;
  std::list<Task> tasks_;
};

}  // namespace tarv::mcp
