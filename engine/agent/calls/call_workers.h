// Threads for tool calls that run beside each other. They are made when first needed and stay for the rest of
// the turn.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace tarv {

class CallWorkers {
 public:
  CallWorkers() = default;
  CallWorkers(const CallWorkers&) = delete;
  CallWorkers& operator=(const CallWorkers&) = delete;

  // Does pieces 0 to count - 1 of a work, at most `atOnce` of them at a time. The caller's thread hears of
  // each as soon as it has ended.
  void run(std::size_t count, std::size_t atOnce, const std::function<void(std::size_t)>& work,
           const std::function<void(std::size_t)>& ended);

 private:
  void serve(const std::stop_token& stop);

  std::mutex mutex_;  // guards the rest
  std::condition_variable_any due_;
  std::condition_variable ended_;
  const std::function<void(std::size_t)>* work_ = nullptr;
  std::vector<std::size_t> done_;  // as they ended
  std::size_t count_ = 0;
  std::size_t next_ = 0;
  std::size_t running_ = 0;
  std::size_t atOnce_ = 0;
  std::vector<std::jthread> threads_;  // last: they end before all else
};

}  // namespace tarv
