#include "src/checkpoints/workers.h"

namespace tarv::checkpoints {

void Workers::submit(ui::Executor& executor, const std::string& folder, Job job) {
  const std::lock_guard lock(queues_->mutex);
  std::deque<Job>& jobs = queues_->jobs[folder];
  jobs.push_back(std::move(job));
  if (jobs.size() == 1) work(executor, queues_, folder);
}

bool Workers::know(const std::string& folder) const {
  const std::lock_guard lock(queues_->mutex);
  return queues_->jobs.contains(folder);
}

void Workers::work(ui::Executor& executor, const std::shared_ptr<Queues>& queues, const std::string& folder) {
  executor.in_background([&executor, queues, folder] {
    Job* job = nullptr;
    {
      const std::lock_guard lock(queues->mutex);
      job = &queues->jobs[folder].front();  // others are only added behind it
    }
    (*job)();
    const std::lock_guard lock(queues->mutex);
    std::deque<Job>& jobs = queues->jobs[folder];
    jobs.pop_front();
    if (!jobs.empty()) work(executor, queues, folder);
  });
}

}  // namespace tarv::checkpoints
