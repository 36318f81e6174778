#include "src/checkpoints/workers.h"

namespace tarv::checkpoints {

void Workers::submit(ui::Executor& executor, const std::string& folder, Job job) {
  const std::lock_guard lock(queues_->mutex);
  std::deque<Job>& jobs = queues_->jobs[folder];
  jobs.push_back(std::move(job));
  if (jobs.size() == 1) executor.on_own_thread([queues = queues_, &jobs] { work(*queues, jobs); });
}

bool Workers::know(const std::string& folder) const {
  const std::lock_guard lock(queues_->mutex);
  return queues_->jobs.contains(folder);
}

bool Workers::are_idle() const {
  const std::lock_guard lock(queues_->mutex);
  return std::ranges::all_of(queues_->jobs, [](const auto& entry) { return entry.second.empty(); });
}

// To the last job, also while the program closes: a turn's record is one of them.
void Workers::work(Queues& queues, std::deque<Job>& jobs) {
  std::unique_lock lock(queues.mutex);
  while (!jobs.empty()) {
    Job job = std::move(jobs.front());  // its place is kept: others are only added behind it
    lock.unlock();
    job();
    job = nullptr;
    lock.lock();
    jobs.pop_front();
  }
}

}  // namespace tarv::checkpoints
