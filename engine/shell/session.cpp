#include "engine/shell/session.h"

#include <fmt/format.h>

#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/shell/test_hooks.h"

namespace tarv::shell {

namespace {

constexpr std::size_t unreadLimit = 65536;
constexpr std::size_t maxShown = 1 << 20;

std::uint64_t since(std::int64_t moment) {
  return static_cast<std::uint64_t>(std::max<std::int64_t>(clock::monotonicMs() - moment, 0));
}

}  // namespace

Session::Session(std::string id, StartRequest request, const Wait& wait)
    : id_(std::move(id)),
      request_(std::move(request)),
      started_(clock::monotonicMs()),
      unread_(unreadLimit),
      tape_(request_.outputFolder),
      lastOutput_(started_) {
  state_.id = id_;
  state_.command = request_.command;
  state_.folder = request_.folder;
  listen(wait);
  runner_ = std::jthread([this] { run(); });
}

Session::~Session() {
  kill_.cancel();
}

void Session::run() {
  auto end = runCommand(
      {.arguments = request_.arguments,
       .folder = request_.folder,
       .environment = request_.environment,
       .timeoutMs = request_.timeoutMs,
       .stop = stop_.token(),
       .kill = kill_.token(),
       .output = [this](OutputStream stream, std::string_view bytes) { takeOutput(stream, bytes); }});
  std::lock_guard guard(mutex_);
  state_.durationMs = since(started_);
  if (!end) {
    state_.error = errorName(end.error());
    state_.state = SessionResult::State::lost;
  } else if (end->reason == EndReason::timedOut) {
    state_.error = errorName(Error::TimeoutExpired);
    state_.notice = fmt::format("tarv: timed out after {} ms", *request_.timeoutMs);
    state_.state = SessionResult::State::stopped;
  } else {
    state_.end = end->status;
    state_.incomplete = end->outputIncomplete;
    state_.state =
        end->reason == EndReason::stopped ? SessionResult::State::stopped : SessionResult::State::completed;
  }
  log::trace("shell", "session_ended id={} state={} error={}", id_, static_cast<int>(state_.state),
             state_.error);
  ended_.cancel();
}

void Session::listen(const Wait& wait) {
  std::lock_guard guard(listenerMutex_);
  listener_ = wait.output;
  shown_ = 0;
}

void Session::show(OutputStream stream, std::string_view bytes) {
  std::lock_guard guard(listenerMutex_);
  bytes = bytes.substr(0, maxShown - shown_);
  shown_ += bytes.size();
  if (listener_ && !bytes.empty()) listener_(stream, bytes);
}

void Session::takeOutput(OutputStream stream, std::string_view bytes) {
  show(stream, bytes);
  std::lock_guard guard(mutex_);
  lastOutput_ = clock::monotonicMs();
  (stream == OutputStream::standardOutput ? state_.standardOutputBytes : state_.standardErrorBytes) +=
      bytes.size();
  unread_.append(bytes);
  tape_.record(stream, bytes);
}

Session::Waited Session::waitFor(const Wait& wait, const CancelToken& preempted) {
  struct Listening {
    Session& session;
    ~Listening() { session.listen({}); }
  } listening{*this};
  std::int64_t graceMs = testHooks::milliseconds("TARV_TEST_STEER_YIELD_GRACE_MS", 0, 1000);
  std::int64_t start = clock::monotonicMs();
  std::int64_t end = start + wait.milliseconds;
  for (;;) {
    if (ended_.cancelled()) return Waited::ended;
    if (preempted.cancelled()) return Waited::preempted;
    if (wait.cancel.cancelled()) return Waited::cancelled;
    std::int64_t now = clock::monotonicMs();
    bool steered = wait.steering.cancelled();
    if (steered && now - start >= graceMs) return Waited::steering;
    if (now >= end) return Waited::timeUp;
    std::int64_t next = steered ? std::min(end, start + graceMs) : end;
    native::waitAny(
        {ended_.token().fd(), preempted.fd(), wait.cancel.fd(), steered ? -1 : wait.steering.fd()},
        next - now);
  }
}

void Session::stop(bool force) {
  std::lock_guard guard(mutex_);
  (force ? kill_ : stop_).cancel();
  if (waiter_) waiter_->cancel();
}

bool Session::waitForEnd(std::int64_t milliseconds) {
  return ended_.token().waitFor(milliseconds);
}

std::optional<CancelToken> Session::beginWait() {
  std::lock_guard guard(mutex_);
  if (waiter_) return std::nullopt;
  return waiter_.emplace().token();
}

void Session::endWait() {
  std::lock_guard guard(mutex_);
  waiter_.reset();
}

SessionResult Session::takeUnread() {
  std::lock_guard guard(mutex_);
  bool running = state_.running();
  bool cut = unread_.cut();
  state_.truncated |= cut;
  state_.addressable |= running;  // the model learns the id from this result
  SessionResult result = state_;
  if (running) result.truncated = cut;  // what earlier answers left out is told again at the end
  state_.notice.clear();
  result.output = unread_.take(running);
  if (running) {
    result.runningMs = since(started_);
    result.quietMs = since(lastOutput_);
    result.quiet = result.quietMs >= static_cast<std::uint64_t>(testHooks::milliseconds(
                                         "TARV_TEST_SHELL_QUIET_NOTICE_MS", 100, 120'000));
  }
  return result;
}

SessionResult Session::result(bool lost) {
  SessionResult result = takeUnread();
  const bool ended = !result.running();
  if (lost && !ended) {
    result.state = SessionResult::State::lost;
    result.error = stopTimedOut;
    result.incomplete = true;
  }
  ResultText text = resultText(result, request_.answerBytes);
  if (text.cut || text.escaped || result.incomplete) {
    std::lock_guard guard(mutex_);
    state_.truncated |= text.cut;
    result.truncated |= text.cut;
    if (ended && tape_.keep()) {
      result.saved = tape_.keep();
      text = resultText(result, request_.answerBytes);
    }
  }
  result.text = std::move(text.json);
  return result;
}

}  // namespace tarv::shell
