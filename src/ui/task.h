// Tasks of the main thread that wait: coroutines, cancelled when their handle is dropped.
#pragma once

#include <coroutine>
#include <deque>

#include "src/ui/app.h"

namespace tarv::ui {

// One coroutine on its way. Whatever it waits for holds it and resumes it.
class TaskRun : public std::enable_shared_from_this<TaskRun> {
 public:
  ~TaskRun() { release(); }
  // The one that is running now.
  static std::shared_ptr<TaskRun> current();
  void resume();
  void cancel();

 private:
  template <class T>
  friend class Task;
  void release();

  std::coroutine_handle<> frame_;
  std::any code_;                     // the function object that holds the coroutine's captures
  std::shared_ptr<TaskRun> waiting_;  // resumed at the end
  bool started_ = false, running_ = false, cancelled_ = false, finished_ = false;
};

template <class T>
struct TaskResult {
  std::shared_ptr<std::optional<T>> result = std::make_shared<std::optional<T>>();
  void return_value(T value) { *result = std::move(value); }
};
template <>
struct TaskResult<void> {
  std::shared_ptr<bool> result;
  void return_void() {}
};

template <class T = void>
class [[nodiscard]] Task {
 public:
  struct promise_type : TaskResult<T> {
    TaskRun* run = nullptr;
    Task get_return_object() {
      Task task;
      task.run_ = std::make_shared<TaskRun>();
      task.run_->frame_ = std::coroutine_handle<promise_type>::from_promise(*this);
      task.result_ = this->result;
      run = task.run_.get();
      return task;
    }
    std::suspend_always initial_suspend() noexcept { return {}; }
    std::suspend_always final_suspend() noexcept {
      run->finished_ = true;
      return {};
    }
    void unhandled_exception() { std::terminate(); }
  };

  Task() = default;
  Task(Task&&) noexcept = default;
  Task& operator=(Task&& other) noexcept {
    const auto old = std::exchange(run_, std::move(other.run_));
    result_ = std::move(other.result_);
    if (old) old->cancel();
    return *this;
  }
  ~Task() {
    if (run_) run_->cancel();
  }
  // Lets it run to its end without its handle.
  void detach() { run_ = nullptr; }
  bool is_done() const { return !run_ || run_->finished_; }

  // Another task can wait for this one. A coroutine that was only called, not started, starts then.
  auto operator co_await() {
    struct Await {
      std::shared_ptr<TaskRun> run;
      decltype(TaskResult<T>::result) result;
      bool await_ready() const { return !run || run->finished_; }
      bool await_suspend(std::coroutine_handle<>) const {
        if (!std::exchange(run->started_, true)) run->resume();
        if (run->finished_) return false;
        run->waiting_ = TaskRun::current();
        return true;
      }
      T await_resume() const {
        if constexpr (!std::is_void_v<T>) return std::move(**result);
      }
    };
    return Await{run_, result_};
  }

  // Starts code() as soon as the updates in progress are done.
  template <class F>
  static Task start(App& app, F code) {
    const auto kept = std::make_shared<F>(std::move(code));
    Task task = (*kept)();
    task.run_->code_ = kept;
    task.run_->started_ = true;
    app.executor().post([run = task.run_] { run->resume(); });
    return task;
  }

 private:
  std::shared_ptr<TaskRun> run_;
  decltype(TaskResult<T>::result) result_;
};

// Starts a coroutine lambda: start_task(app, [=, &app]() -> Task<> { co_await wait_ms(app, 12); ... }).
template <class F>
auto start_task(App& app, F code) {
  return decltype(code())::start(app, std::move(code));
}

struct WaitMs {
  App& app;
  double ms;
  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<>) const {
    app.executor().after(ms, [run = TaskRun::current()] { run->resume(); });
  }
  void await_resume() const {}
};
inline WaitMs wait_ms(App& app, double ms) {
  return {app, ms};
}

// co_await run_in_background(app, f): what f gives, computed beside the main thread.
template <class F>
class RunInBackground {
 public:
  RunInBackground(App& app, F f, bool saves) : app_(app), f_(std::move(f)), saves_(saves) {}
  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<>) {
    result_ = std::make_shared<std::optional<Value>>();
    Executor& executor = app_.executor();
    auto work = [&executor, f = std::move(f_), result = result_, run = TaskRun::current()]() mutable {
      *result = f();
      executor.post([run = std::move(run)] { run->resume(); });
    };
    saves_ ? executor.save(std::move(work)) : executor.in_background(std::move(work));
  }
  auto await_resume() { return std::move(**result_); }

 private:
  using Value = decltype(std::declval<F>()());
  App& app_;
  F f_;
  const bool saves_;
  std::shared_ptr<std::optional<Value>> result_;
};
template <class F>
auto run_in_background(App& app, F&& f, bool saves = false) {
  using Function = std::decay_t<F>;
  static_assert(std::is_lvalue_reference_v<F> || std::is_trivially_destructible_v<Function>,
                "give the lambda a name first: g++ 12 destroys one within a co_await expression twice");
  return RunInBackground<Function>(app, std::forward<F>(f), saves);
}
// The same for changes of what is stored, see Executor::save.
template <class F>
auto save_in_background(App& app, F&& f) {
  return run_in_background(app, std::forward<F>(f), true);
}

// Values handed from any thread to one task of the main thread. A copy is the same channel.
template <class T>
class Channel {
 public:
  // `capacity` 0 takes any number.
  explicit Channel(App& app, std::size_t capacity = 0)
      : state_(std::make_shared<State>(app.executor(), capacity)) {}
  // False when the channel is full or closed.
  bool send(T value) const {
    const std::lock_guard lock(state_->mutex);
    if (state_->closed || (state_->capacity && state_->values.size() >= state_->capacity)) return false;
    state_->values.push_back(std::move(value));
    state_->wake();
    return true;
  }
  // A value that is there already.
  std::optional<T> take() const {
    const std::lock_guard lock(state_->mutex);
    return state_->take();
  }
  void close() const {
    const std::lock_guard lock(state_->mutex);
    state_->closed = true;
    state_->wake();
  }
  // co_await channel.receive(): the next value; none when the channel is closed and empty.
  auto receive() const {
    struct Receive {
      std::shared_ptr<State> state;
      bool await_ready() const { return false; }
      bool await_suspend(std::coroutine_handle<>) const {
        const std::lock_guard lock(state->mutex);
        if (!state->values.empty() || state->closed) return false;
        state->reader = TaskRun::current();
        return true;
      }
      std::optional<T> await_resume() const {
        const std::lock_guard lock(state->mutex);
        return state->take();
      }
    };
    return Receive{state_};
  }

 private:
  struct State {
    State(Executor& e, std::size_t c) : executor(e), capacity(c) {}
    void wake() {
      if (reader) executor.post([run = std::exchange(reader, nullptr)] { run->resume(); });
    }
    std::optional<T> take() {
      if (values.empty()) return std::nullopt;
      std::optional<T> value = std::move(values.front());
      values.pop_front();
      return value;
    }
    Executor& executor;
    std::size_t capacity;
    std::mutex mutex;
    std::deque<T> values;
    bool closed = false;
    std::shared_ptr<TaskRun> reader;
  };
  std::shared_ptr<State> state_;
};

}  // namespace tarv::ui
