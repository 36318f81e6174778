// Work on a folder's checkpoints: one piece after another, beside the main thread.
#pragma once

#include <deque>

#include "native/cancel.h"
#include "src/ui/executor.h"

namespace tarv::checkpoints {

class Workers {
 public:
  using Job = std::function<void()>;
  void submit(ui::Executor& executor, const std::string& folder, Job job);
  // Whether the folder ever had work.
  bool know(const std::string& folder) const;
  bool are_idle() const;

  // Ends what only gets things ready: the program closes.
  void close() { closing_.cancel(); }
  CancelToken closing() const { return closing_.token(); }

 private:
  struct Queues {
    std::mutex mutex;
    std::map<std::string, std::deque<Job>> jobs;  // by folder; the first one runs
  };
  static void work(Queues& queues, std::deque<Job>& jobs);

  std::shared_ptr<Queues> queues_ = std::make_shared<Queues>();
  CancelSource closing_;
};

}  // namespace tarv::checkpoints
