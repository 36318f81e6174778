// Runs prompts, one at a time, on a thread of their own: meanwhile requests are read and answered.
#pragma once

#include <thread>

#include "engine/acp/prompt.h"

namespace tarv {

// For the thread that reads requests.
class PromptRunner {
 public:
  explicit PromptRunner(AcpServer& server) : server_(server) {}
  ~PromptRunner() { close(); }
  PromptRunner(const PromptRunner&) = delete;

  // Answers the request when the prompt has ended. None may run. `command`: the prompt is nothing but that.
  void start(RpcRequest request, std::optional<std::string> command);
  // Until it is about to be answered.
  bool running();
  bool takesSteering() const { return run_ && !run_->command; }
  bool isFor(const RpcId& request) const { return run_ && run_->request.id == request; }

  // The user wants it to stop. It is answered as cancelled.
  void cancel();
  // The server ends: the turn stays open in the session, to go on another time.
  void close();
  // Whether it has ended by then. A tool may not let go.
  bool waitFor(std::chrono::milliseconds longest);

 private:
  struct Run {
    RpcRequest request;
    std::optional<std::string> command;
    CancelSource cancel;
    std::mutex mutex;
    std::condition_variable changed;
    bool ended = false;
    std::jthread thread;  // last: it uses the rest
  };
  static void run(AcpServer& server, Run& run);

  AcpServer& server_;
  std::unique_ptr<Run> run_;
};

}  // namespace tarv
