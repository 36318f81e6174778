// Timers, work handed to the main thread and work done beside it.
#pragma once

#include <deque>
#include <list>

#include "native/std.h"

namespace tarv::ui {

class Executor {
 public:
  using Work = std::function<void()>;
  // `now` gives milliseconds; `wake` is called, from any thread, when the main thread has something to run.
  explicit Executor(std::function<double()> now, Work wake = {});
  ~Executor();  // waits for background work that has begun
  Executor(const Executor&) = delete;

  double now() const { return now_(); }
  void post(Work work);              // runs it on the main thread; from any thread
  void after(double ms, Work work);  // the same later; from the main thread only
  void in_background(Work work);
  // Long work, on a thread of its own; it is done before the program ends. From the main thread only.
  void on_own_thread(Work work);
  // For changes of what is stored: beside the main thread, one after another, and all before the program
  // ends. From the main thread only.
  void save(Work work);

  // Runs what is due; true when there was anything.
  bool run_due();
  // Milliseconds until the next timer.
  std::optional<double> next_due() const;
  // Background work done by the main thread in run_due(): tests stay in one order.
  void use_one_thread() { one_thread_ = true; }

 private:
  struct Timer {
    double due;
    Work work;
  };
  struct OwnThread {
    std::atomic<bool> is_done = false;
    std::jthread thread;
  };
  void work_on(std::stop_token stop);
  void save_all();

  std::function<double()> now_;
  Work wake_;
  std::vector<Timer> timers_;
  bool one_thread_ = false;
  std::mutex mutex_;
  std::condition_variable_any ready_;
  std::vector<Work> posted_;
  std::vector<Work> background_;
  std::size_t idle_ = 0;
  std::vector<std::jthread> threads_;
  std::deque<Work> unsaved_;  // the first one is being done
  std::list<OwnThread> own_threads_;
};

}  // namespace tarv::ui
