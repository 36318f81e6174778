/*
 * Runs a coroutine from one wait to the next and frees it once it has finished or been cancelled.
 */
#include "src/ui/task.h"

namespace tarv::ui {

namespace {
TaskRun* current_run = nullptr;  // tasks run on the main thread only
}

std::shared_ptr<TaskRun> TaskRun::current() {
  return current_run->shared_from_this();
}

void TaskRun::resume() {
  if (!frame_ || running_) return;
  // The coroutine may drop the last other owner of this run.
  const auto keep = shared_from_this();
  TaskRun* const before = std::exchange(current_run, this);
  running_ = true;
  frame_.resume();
  running_ = false;
  current_run = before;
  if (!cancelled_ && !finished_) return;
  // Taken out before release() clears it.
  const auto next = finished_ ? std::exchange(waiting_, nullptr) : nullptr;
  release();
  if (next) next->resume();
}

void TaskRun::cancel() {
  cancelled_ = true;
  // A running coroutine can't be destroyed; resume() releases it afterwards.
  if (!running_) release();
}

void TaskRun::release() {
  if (frame_) std::exchange(frame_, nullptr).destroy();
  code_.reset();
  waiting_ = nullptr;
}

}  // namespace tarv::ui
