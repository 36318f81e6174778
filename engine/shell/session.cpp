/*
 * Runs one command on a thread of its own and answers for it while it runs and after it has ended.
 * Output goes from takeOutput through keepOutput to the listener, to the excerpt for the next
 * result and to the tape. When the command ends, settle fills in the state and cancels ended_,
 * which wakes whoever waits. Each result takes the output since the one before, and one after the
 * end can also keep the tape.
 */
#include "engine/shell/session.h"

#include <fmt/format.h>

#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"
#include "engine/shell/launch.h"
#include "engine/shell/test_hooks.h"

namespace tarv::shell {

namespace {

constexpr std::size_t unreadLimit = 65536;
constexpr std::size_t noticeRoom = 512;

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
      lastOutput_(started_),
      unheard_(unreadLimit) {
  state_.id = id_;
  state_.command = request_.command;
  state_.folder = request_.folder;
  // Before the thread starts, so that early output reaches the listener with its own stream
  // instead of through unheard_.
  listen(wait);
  runner_ = std::jthread([this] { run(); });
}

Session::~Session() {
  // Ends the command and dropLateOutput as well. The thread is joined after this body, before the
  // other members go, because runner_ is declared last.
  kill_.cancel();
}

Result<CommandEnd> Session::runOnce(const std::vector<std::string>& arguments, std::string_view begins) {
  return runCommand(
      {.arguments = arguments,
       .folder = request_.folder,
       .environment = request_.environment,
       .begins = begins,
       .timeoutMs = request_.timeoutMs,
       .stop = stop_.token(),
       .kill = kill_.token(),
       .output = [this](OutputStream stream, std::string_view bytes) { takeOutput(stream, bytes); }});
}

void Session::run() {
  const bool startsUp = !request_.cleanArguments.empty();
  auto end = runOnce(request_.arguments, startsUp ? commandBegins : "");
  // Only a natural end leads to the second run, which gets the whole timeout again; a stop or a
  // timeout does not.
  const bool neverBegan = end && !end->begun && end->reason == EndReason::natural;
  if (neverBegan) end = runOnce(request_.cleanArguments, "");
  // No byte can follow that would complete these, so they are handed on as they are, and before
  // settle, so that the final result has them.
  for (const OutputStream stream : {OutputStream::standardOutput, OutputStream::standardError}) {
    if (std::string rest = std::exchange(halfCharacters_[static_cast<std::size_t>(stream)], {});
        !rest.empty())
      keepOutput(stream, rest);
  }
  // Let go before settle announces the end, so that whoever waits for it finds it released.
  request_.access.reset();
  settle(end, neverBegan);
  if (end) dropLateOutput(*end);
}

void Session::settle(const Result<CommandEnd>& end, bool neverBegan) {
  std::lock_guard guard(mutex_);
  state_.durationMs = since(started_);
  if (neverBegan) {
    state_.startupEnds = true;
    state_.notice = "The shell's start-up files ended before the command began, so tarv ran it without them.";
  }
  if (!end) {
    state_.error = errorName(end.error());
    state_.state = SessionResult::State::notStarted;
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
  leavesWriters_ = end && (end->leftOpen[0] || end->leftOpen[1]);
  // Last, since hasEnded and the waits go by it: the state and leavesWriters_ have to be set by
  // then.
  ended_.cancel();
}

// A server in the background that can't write its log answers nobody.
void Session::dropLateOutput(CommandEnd& end) {
  std::array<char, 4096> dropped;
  while (leavesWriters_ && !kill_.token().cancelled()) {
    const auto ready = native::waitAny({end.leftOpen[0].fd(), end.leftOpen[1].fd(), kill_.token().fd()}, -1);
    for (std::size_t pipe = 0; pipe < end.leftOpen.size(); ++pipe) {
      if (!(ready >> pipe & 1)) continue;
      const auto got = native::readSome(end.leftOpen[pipe], dropped);
      if (!got || *got == 0) end.leftOpen[pipe].close();
    }
    leavesWriters_ = end.leftOpen[0] || end.leftOpen[1];
  }
}

void Session::listen(const Wait& wait) {
  std::lock_guard guard(listenerMutex_);
  listener_ = wait.output;
  if (!listener_) return;
  // unheard_ doesn't know the streams, so what was missed is given out as standard output, and
  // under the lock, so ahead of anything newer.
  if (const std::string missed = unheard_.take(false); !missed.empty())
    listener_(OutputStream::standardOutput, missed);
}

// A character that comes in two pieces is handed on as one, whatever the other stream writes in between.
void Session::takeOutput(OutputStream stream, std::string_view bytes) {
  std::string& half = halfCharacters_[static_cast<std::size_t>(stream)];
  const std::string text = std::exchange(half, {}) + std::string(bytes);
  // If two of the three bytes of "€" come first, whole is 0 and they wait in half for the third.
  const std::size_t whole = utf8::wholeLength(text);
  half = text.substr(whole);
  if (whole > 0) keepOutput(stream, std::string_view(text).substr(0, whole));
}

void Session::keepOutput(OutputStream stream, std::string_view bytes) {
  {
    // A listener that listen has removed is therefore not at work any more. mutex_ is taken only
    // after this lock is released, so a slow listener doesn't hold up result or stop.
    std::lock_guard guard(listenerMutex_);
    listener_ ? listener_(stream, bytes) : unheard_.append(bytes);
  }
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
    // In a longer wait with a grace of 1000 ms, steering after 300 ms ends it at 1000 ms, and
    // after 1500 ms at once.
    if (steered && now - start >= graceMs) return Waited::steering;
    if (now >= end) return Waited::timeUp;
    std::int64_t next = steered ? std::min(end, start + graceMs) : end;
    // Once steering is cancelled its fd would stay ready and the loop would spin, so it is
    // replaced by -1.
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
  // Changes the copy, not state_, so that a later result can still tell the true end.
  if (lost && !ended) {
    result.state = SessionResult::State::lost;
    result.error = stopTimedOut;
    result.incomplete = true;
  }
  // An unsigned difference: with 300 answerBytes the inner min makes it 0 instead of wrapping
  // round. With 10,000 and a running command it is 9,488.
  const std::size_t room =
      request_.answerBytes - std::min(request_.answerBytes, ended && result.notice.empty() ? 0 : noticeRoom);
  ResultText text = resultText(result, room);
  if (text.cut || text.escaped || result.incomplete) {
    std::lock_guard guard(mutex_);
    state_.truncated |= text.cut;
    result.truncated |= text.cut;
    // keep ends the recording, so it has to wait for the command's end. The text is then made a
    // second time from the result that has the handle.
    if (ended && tape_.keep()) {
      result.saved = tape_.keep();
      text = resultText(result, room);
    }
  }
  result.text = std::move(text.json);
  return result;
}

}  // namespace tarv::shell
