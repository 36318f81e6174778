#include "engine/shell/command_run.h"

#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/shell/start_output.h"
#include "engine/shell/test_hooks.h"

namespace tarv::shell {

namespace {

// From the first signal to the last one: git removes its locks, Terraform and others theirs.
constexpr std::int64_t usualGraceMs = 4000;
constexpr std::int64_t settleMs = 5000;     // for the pipes to close after it
constexpr std::size_t readBytes = 1 << 20;  // what a pipe holds at most

// A program that goes on in the background may hold the pipes of a command that has ended. That long its
// output still counts as the command's.
constexpr std::int64_t drainWaitMs = 1000;
constexpr std::uint64_t drainBytes = (2 << 20) - 1;

class Collection {
 public:
  Collection(const CommandRun& run, process::Child child)
      : run_(run),
        child_(std::move(child)),
        start_(run.begins),
        buffer_(std::make_unique_for_overwrite<char[]>(readBytes)) {
    native::widenPipe(child_.output());
    native::widenPipe(child_.errorOutput());
    if (run.timeoutMs) deadline_ = started_ + static_cast<std::int64_t>(std::min(*run.timeoutMs, forever));
  }

  CommandEnd collect() {
    while (!finished()) {
      std::int64_t before = clock::monotonicMs();
      bool drains = status_ && reason_ == EndReason::natural;
      auto ready = native::waitAny(
          {child_.output().fd(), child_.errorOutput().fd(), status_ ? -1 : child_.ended().fd(),
           reason_ == EndReason::natural ? run_.stop.fd() : -1, final_ ? -1 : run_.kill.fd()},
          untilNext(before));
      if (drains) drainWaited_ += clock::monotonicMs() - before;
      std::size_t got = 0;
      if (ready & 1) got += read(child_.output(), OutputStream::standardOutput);
      if (ready & 2) got += read(child_.errorOutput(), OutputStream::standardError);
      if (drains) drained_ += got;
      if (drains && interrupted()) {
        incomplete_ |= got > 0;
        traceDrain(stopped() ? "cancelled" : "deadline", got > 0);
        if (stopped()) child_.terminate(true);  // what the command left running goes too
        break;
      }
      if (!status_) status_ = child_.poll();
      terminate();
    }
    if (reason_ != EndReason::natural) endTheRest();
    if (testHooks::isSet("TARV_TEST_COMMAND_INDETERMINATE_AFTER_EXIT")) status_.reset();
    incomplete_ |= testHooks::isSet("TARV_TEST_COMMAND_OUTPUT_INCOMPLETE_AFTER_EXIT");
    return {.status = status_.value_or(process::ExitStatus{process::ExitStatus::Kind::indeterminate, 0}),
            .reason = reason_,
            .outputIncomplete = incomplete_,
            .begun = start_.begun(),
            .leftOpen = {std::move(child_.output()), std::move(child_.errorOutput())}};
  }

 private:
  static constexpr std::uint64_t forever = INT64_MAX / 4;

  bool pipesOpen() { return child_.output() || child_.errorOutput(); }
  bool stopped() const { return run_.stop.cancelled() || run_.kill.cancelled(); }
  bool interrupted() const { return stopped() || clock::monotonicMs() >= deadline_; }

  bool finished() {
    if (status_ && !pipesOpen()) return true;
    if (final_ && clock::monotonicMs() - terminatedAt_ >= settleMs) {
      log::trace("shell", "termination_settle_deadline pid={}", child_.pid());
      incomplete_ = true;
      return true;
    }
    if (!status_ || reason_ != EndReason::natural) return false;
    const bool full = drained_ > drainBytes;
    if (!full && drainWaited_ < drainWaitMs) return false;
    traceDrain(full ? "byte_limit" : "wait_limit", false);
    return true;
  }

  void traceDrain(std::string_view reason, bool cut) const {
    log::trace("core",
               "captured command output drain stopped after natural completion reason={} bytes={} waited_ms={} "
               "output_cut={}",
               reason, drained_, drainWaited_, cut);
  }

  // How long nothing needs to be looked at but what the handles tell.
  std::int64_t untilNext(std::int64_t now) const {
    std::int64_t end = INT64_MAX;
    if (reason_ == EndReason::natural) {
      end = deadline_;
      if (status_) end = std::min(end, now + drainWaitMs - drainWaited_);
    } else {
      end = terminatedAt_ + (final_ ? settleMs : graceMs_);
    }
    return end == INT64_MAX ? -1 : std::max<std::int64_t>(end - now, 0);
  }

  std::size_t read(native::Handle& pipe, OutputStream stream) {
    auto got = native::readSome(pipe, {buffer_.get(), readBytes});
    if (!got) incomplete_ = true;
    if (!got || *got == 0) {
      pipe.close();
      return 0;
    }
    const std::string_view text = start_.commandsPart(stream, {buffer_.get(), *got});
    if (run_.output && !text.empty()) run_.output(stream, text);
    return *got;
  }

  void terminate() {
    std::int64_t now = clock::monotonicMs();
    if (reason_ == EndReason::natural) {
      if (status_ || !interrupted()) return;
      reason_ = stopped() ? EndReason::stopped : EndReason::timedOut;
      terminatedAt_ = now;
      final_ = run_.kill.cancelled();
    } else if (!final_ && (run_.kill.cancelled() || now - terminatedAt_ >= graceMs_)) {
      final_ = true;
      terminatedAt_ = now;
    } else {
      return;
    }
    log::trace("shell", "terminate pid={} force={}", child_.pid(), final_);
    child_.terminate(final_);
  }

  // What ignored the first signal, or was started after it.
  void endTheRest() {
    while (!final_ && !native::sessionIsEmpty(child_.pid()) && clock::monotonicMs() - terminatedAt_ < graceMs_)
      clock::sleepMs(10);
    child_.terminate(true);
  }

  const CommandRun& run_;
  process::Child child_;
  StartOutput start_;
  std::unique_ptr<char[]> buffer_;
  const std::int64_t graceMs_ = testHooks::milliseconds("TARV_TEST_SHELL_GRACE_MS", 0, usualGraceMs);
  std::int64_t started_ = clock::monotonicMs();
  std::int64_t deadline_ = INT64_MAX;
  std::optional<process::ExitStatus> status_;
  EndReason reason_ = EndReason::natural;
  std::int64_t terminatedAt_ = 0;
  bool final_ = false;  // the last signal was sent
  bool incomplete_ = false;
  std::uint64_t drained_ = 0;
  std::int64_t drainWaited_ = 0;
};

}  // namespace

Result<CommandEnd> runCommand(const CommandRun& run) {
  process::Child child = TRY(process::startChild(
      {.arguments = run.arguments, .folder = run.folder, .environment = run.environment}));
  return Collection(run, std::move(child)).collect();
}

}  // namespace tarv::shell
