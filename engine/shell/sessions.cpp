/*
 * Keeps the table of shell sessions and carries out starting, waiting and stopping by id. The
 * mutex guards the table and the counters, while the long waits for a command run without it on a
 * shared hold. admit makes room and creates a session. Once a call has waited, answer fetches the
 * result and decides whether the session stays, is marked as retired or leaves the table.
 */
#include "engine/shell/sessions.h"

#include <fmt/format.h>

#include "engine/base/system/clock.h"
#include "engine/base/text/number.h"
#include "engine/shell/session.h"

namespace tarv {

using shell::Session;
using shell::SessionResult;

namespace {

constexpr std::string_view idPrefix = "shell-";
constexpr std::size_t maxRunning = 64;
constexpr std::size_t maxRetired = 32;
constexpr std::int64_t stopWaitMs = 6000;
constexpr std::int64_t farewellMs = 3000;  // for all that still runs when the session ends

}  // namespace

ShellSessionRegistry::ShellSessionRegistry() = default;

ShellSessionRegistry::~ShellSessionRegistry() {
  // All at once; their destructors wait.
  for (const Hold& session : sessions_) session->stop(false);
  // One deadline for all sessions: if the first takes 2 s to end, the others have 1 s left between
  // them. After that the wait is 0 and the loop goes straight on to the forced stop.
  const std::int64_t end = clock::monotonicMs() + farewellMs;
  for (const Hold& session : sessions_)
    session->waitForEnd(std::max<std::int64_t>(end - clock::monotonicMs(), 0));
  for (const Hold& session : sessions_) session->stop(true);
}

void ShellSessionRegistry::numberAfter(const std::vector<std::string>& ids) {
  std::lock_guard guard(mutex_);
  for (std::string_view id : ids) {
    // The min keeps substr from throwing on an id shorter than the prefix; whether the prefix
    // matches is checked afterwards.
    const auto number = text::parseNumber<std::uint64_t>(id.substr(std::min(id.size(), idPrefix.size())));
    // "shell-7" makes 8 the next number, and a lower id does not take it back. The upper bound
    // keeps a huge number in an id from bringing the counter near its overflow.
    if (id.starts_with(idPrefix) && number && *number < UINT32_MAX)
      nextNumber_ = std::max(nextNumber_, *number + 1);
  }
}

std::vector<std::string> ShellSessionRegistry::running() const {
  std::lock_guard guard(mutex_);
  std::vector<std::string> commands;
  for (const Hold& session : sessions_) {
    // Asks the session itself, not its retirement: a command that has ended is left out even
    // before its end was answered.
    if (!session->hasEnded()) commands.push_back(session->command());
  }
  return commands;
}

// Null for an unknown id. The returned hold keeps the session alive even if another thread takes
// it out of the table meanwhile.
ShellSessionRegistry::Hold ShellSessionRegistry::find(std::string_view id) const {
  std::lock_guard guard(mutex_);
  auto found = std::ranges::find(sessions_, id, [](const Hold& session) { return session->id(); });
  return found == sessions_.end() ? nullptr : *found;
}

bool ShellSessionRegistry::isRetired(std::string_view id) const {
  // Must come before the guard: find locks the same mutex, which is not recursive.
  Hold session = find(id);
  std::lock_guard guard(mutex_);
  return session && session->retirement;
}

std::optional<std::string> ShellSessionRegistry::commandOf(std::string_view id) const {
  Hold session = find(id);
  return session ? std::optional(session->command()) : std::nullopt;
}

Result<ShellSessionRegistry::Hold> ShellSessionRegistry::admit(shell::StartRequest request,
                                                               const shell::Wait& wait) {
  Hold evicted;  // its end must not hold up the others
  // Locked after evicted is declared: locals are destroyed in reverse order, so the mutex is free
  // again before that hold is released.
  std::lock_guard guard(mutex_);
  std::erase_if(leftBehind_, std::not_fn(&Session::leavesWriters));
  auto retired = [](const Hold& session) { return session->retirement != 0; };
  auto count = static_cast<std::size_t>(std::ranges::count_if(sessions_, retired));
  // Counts what is not retired, including commands that ended without the model having been told.
  // 70 sessions with 10 retired make 60, so one more is admitted.
  if (sessions_.size() - count >= maxRunning) return fail(Error::ExecutionCapacityExceeded);
  if (count >= maxRetired) {
    // Lower retirement numbers are older. Sessions without one count as the maximum, so a running
    // command is not chosen; the check above makes sure that a retired one exists.
    auto oldest = std::ranges::min_element(sessions_, {}, [](const Hold& session) {
      return session->retirement ? session->retirement : UINT64_MAX;
    });
    evicted = std::move(*oldest);
    sessions_.erase(oldest);
    if (evicted->leavesWriters()) leftBehind_.push_back(std::move(evicted));
  }
  try {
    sessions_.push_back(
        std::make_shared<Session>(fmt::format("{}{}", idPrefix, nextNumber_), std::move(request), wait));
  } catch (const std::system_error&) {  // no thread to be had
    return fail(Error::SystemResources);
  }
  // Advanced after the session exists, so a failed start uses up no id.
  ++nextNumber_;
  return sessions_.back();
}

// What the model has seen to its end is kept only if it may ask again.
SessionResult ShellSessionRegistry::answer(const Hold& session, bool lost) {
  SessionResult result = session->result(lost);
  // These stay in the table unretired, so a later wait or stop finds them by their id.
  if (result.running() || result.error == shell::stopTimedOut) return result;
  std::lock_guard guard(mutex_);
  startupEnds_ = startupEnds_ || result.startupEnds;
  if (!result.addressable) {
    std::erase(sessions_, session);
    if (session->leavesWriters()) leftBehind_.push_back(session);
  } else if (!session->retirement) {
    // Set once, at the first answer after the end, so asking again does not make a session younger
    // for eviction. Counting begins at 1, because 0 means not retired.
    session->retirement = ++retirements_;
  }
  return result;
}

Result<SessionResult> ShellSessionRegistry::start(shell::StartRequest request, const shell::Wait& wait) {
  Hold session = TRY(admit(std::move(request), wait));
  // A cancel here stops the command and still gives an answer; in wait it gives an error and
  // leaves the command running.
  if (session->waitFor(wait) == Session::Waited::cancelled) {
    session->stop(false);
    session->waitForEnd(stopWaitMs);
  }
  return answer(session);
}

Result<SessionResult> ShellSessionRegistry::wait(std::string_view id, const shell::Wait& wait) {
  Hold session = find(id);
  if (!session) return fail(Error::ExecutionNotFound);
  auto preempted = session->beginWait();
  if (!preempted) return fail(Error::ExecutionBusy);
  session->listen(wait);
  auto waited = session->waitFor(wait, *preempted);
  // Comes before the returns below, so that a preempted or cancelled wait gives up its claim too.
  session->endWait();
  if (waited == Session::Waited::preempted) return fail(Error::WaitPreempted);
  if (waited == Session::Waited::cancelled) return fail(Error::Cancelled);
  return answer(session);
}

Result<SessionResult> ShellSessionRegistry::stop(std::string_view id, bool force) {
  Hold session = find(id);
  if (!session) return fail(Error::ExecutionNotFound);
  session->stop(force);
  bool ended = session->waitForEnd(stopWaitMs);
  // A command that has not ended within stopWaitMs is answered as lost.
  return answer(session, !ended);
}

}  // namespace tarv
