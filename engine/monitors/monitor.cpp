#include "engine/monitors/monitor.h"

#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/shell/test_hooks.h"

namespace tarv {
namespace {

constexpr std::size_t newsBytes = 2048, runBytes = 1u << 20, lineBytes = 65536;
constexpr std::int64_t pauseMs = 10'000;  // between two messages of a command that is followed
constexpr std::int64_t farewellMs = 3000;
constexpr std::string_view untilMatched = "until matched", eventLimit = "it reached 100 events";

}  // namespace

Monitor::Monitor(Plan plan) : plan_(std::move(plan)), news_(newsBytes) {
  if (plan_.request.command.empty() || plan_.request.everyMs != 0) return;
  followed_.emplace(plan_.id, plan_.run,
                    shell::Wait{.output = [this](OutputStream stream, std::string_view bytes) {
                      takeOutput(stream, bytes);
                    }});
}

Monitor::~Monitor() {
  stop();
  if (thread_.joinable()) thread_.join();
  endCommand();
}

void Monitor::endCommand() {
  if (!followed_ || followed_->hasEnded()) return;
  followed_->stop(false);
  if (!followed_->waitForEnd(farewellMs)) followed_->stop(true);
}

std::optional<std::string> Monitor::awaitStart(std::int64_t milliseconds, const CancelToken& cancel) {
  native::waitAny({followed_->ended().fd(), cancel.fd()}, milliseconds);
  if (!followed_->hasEnded()) return std::nullopt;
  const shell::SessionResult result = followed_->result();
  if (result.state == shell::SessionResult::State::notStarted)
    return "monitor command could not start: " + result.error;
  return monitors::notStartedText(result.output, monitors::endText(result.end));
}

void Monitor::watch() {
  thread_ = std::jthread([this] {
    if (followed_) {
      followCommand();
      endCommand();
    } else if (plan_.request.command.empty()) {
      remind();
    } else {
      runAgainAndAgain();
    }
    ended_ = true;  // after its last word
  });
}

bool Monitor::endsWatch(std::string_view line) const {
  if (line.ends_with('\r')) line.remove_suffix(1);
  return plan_.until && plan_.until->matches(line);
}

void Monitor::takeOutput(OutputStream stream, std::string_view bytes) {
  std::lock_guard guard(mutex_);
  plan_.log.append(bytes);
  if (matched_.cancelled()) return;
  news_.append(bytes);
  hasNews_.cancel();
  if (!plan_.until) return;
  std::string& half = halfLines_[static_cast<std::size_t>(stream)];
  const std::string text = std::exchange(half, {}) + std::string(bytes);
  std::string_view rest = text;
  while (rest.contains('\n')) {
    if (endsWatch(text::next(rest, '\n'))) return matched_.cancel();
  }
  half = rest.substr(0, lineBytes);
}

std::string Monitor::takeNews() {
  std::lock_guard guard(mutex_);
  hasNews_ = CancelSource();
  return news_.take(false);
}

// False after the last event that a monitor may send.
bool Monitor::tell(monitors::Event event) {
  event.id = plan_.id;
  event.label = plan_.request.label;
  if (event.reminder.empty()) event.file = plan_.log.path();
  if (++events_ == mostEvents && event.ended.empty()) event.ended = eventLimit;
  const bool goesOn = event.ended.empty();
  plan_.tell(monitors::eventText(event));
  return goesOn;
}

void Monitor::followCommand() {
  for (std::int64_t next = 0;;) {
    CancelToken news;
    {
      std::lock_guard guard(mutex_);
      news = hasNews_.token();
    }
    const std::int64_t left = std::max<std::int64_t>(next - clock::monotonicMs(), 0);
    const int newsFd = news.cancelled() ? -1 : news.fd();
    native::waitAny({stop_.token().fd(), followed_->ended().fd(), matched_.token().fd(), newsFd},
                    news.cancelled() ? left : -1);
    if (stop_.cancelled()) return;
    const bool ended = followed_->hasEnded();
    if (ended && !matched_.cancelled()) {
      std::lock_guard guard(mutex_);
      if (std::ranges::any_of(halfLines_,
                              [this](const std::string& line) { return !line.empty() && endsWatch(line); }))
        matched_.cancel();
    }
    if (matched_.cancelled() || ended) {
      std::string why =
          matched_.cancelled() ? std::string(untilMatched) : monitors::endText(followed_->result().end);
      tell({.output = takeNews(), .ended = std::move(why)});
      return;
    }
    if (!news.cancelled() || clock::monotonicMs() < next) continue;
    monitors::Event event{.output = takeNews()};
    if (matched_.cancelled()) event.ended = untilMatched;  // just now
    if (!tell(std::move(event))) return;
    next = clock::monotonicMs() + pauseMs;
  }
}

// Nothing: the monitor was stopped.
std::optional<Monitor::RunOutcome> Monitor::runOnce() {
  std::string output;
  shell::Session run(plan_.id, plan_.run, {.output = [&](OutputStream, std::string_view bytes) {
                       output += bytes.substr(0, runBytes - output.size());
                     }});
  native::waitAny({stop_.token().fd(), run.ended().fd()}, -1);
  if (stop_.cancelled()) {
    run.stop(false);
    run.waitForEnd(farewellMs);
    return std::nullopt;
  }
  const shell::SessionResult result = run.result();
  std::string status =
      result.error == errorName(Error::TimeoutExpired) ? "it ran out of time" : monitors::endText(result.end);
  return RunOutcome{std::move(output), std::move(status)};
}

void Monitor::runAgainAndAgain() {
  std::optional<RunOutcome> last;
  const auto every = static_cast<std::int64_t>(plan_.request.everyMs);
  for (std::int64_t next = clock::monotonicMs() + every;; next += every) {
    auto outcome = runOnce();
    if (!outcome) return;
    plan_.log.append(outcome->output);
    shell::OutputExcerpt shown(newsBytes);
    shown.append(outcome->output);
    monitors::Event event{.output = shown.take(false), .status = outcome->status};
    for (std::string_view rest = outcome->output; !rest.empty() && event.ended.empty();) {
      if (endsWatch(text::next(rest, '\n'))) event.ended = untilMatched;
    }
    if ((outcome != last || !event.ended.empty()) && !tell(std::move(event))) return;
    last = std::move(outcome);
    if (stop_.token().waitFor(std::max<std::int64_t>(next - clock::monotonicMs(), 0))) return;
  }
}

void Monitor::remind() {
  while (!stop_.token().waitFor(static_cast<std::int64_t>(plan_.request.everyMs))) {
    if (!tell({.reminder = plan_.request.prompt})) return;
  }
}

}  // namespace tarv
