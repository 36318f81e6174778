/*
 * Holds the hooks of one workspace, its open sessions and what is remembered for them, and runs
 * hooks for events, either in the caller's thread or one event at a time on a worker. The hook set
 * is replaced as a whole and never altered, so whoever has fetched it can go on using it. mutex_
 * guards the shared state but is released before hooks run. On destruction, open sessions are told
 * of their end before the worker is stopped.
 */
#include "engine/hooks/registry.h"

#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::hooks {
namespace {

constexpr std::int64_t farewellMs = 1500;
// Counts waiting events only; the one that runs has already left the queue.
constexpr std::size_t mostQueued = 8;

std::uint32_t newOwner() {
  static std::atomic<std::uint32_t> last = 0x48000000;  // apart from the numbers of other owners
  // Atomic, so that registries made in different threads still get different numbers.
  return ++last;
}

bool takesSubject(const Hook& hook, std::string_view subject) {
  if (hook.matcher.accepts(subject)) return true;
  // Outside names exist for tools alone. For the subject "shell", a matcher "Bash" fails above and
  // succeeds in the loop below.
  if (traits(hook.event).matching != Matching::tool) return false;
  std::string_view names = outsideToolNames(subject);
  while (!names.empty()) {
    if (hook.matcher.accepts(text::next(names, ' '))) return true;
  }
  return false;
}

}  // namespace

bool takes(const Hook& hook, HookEvent event, std::string_view subject, std::string_view otherName) {
  if (hook.event != event) return false;
  // Events without matching take any subject; otherwise the subject or the event's other name has
  // to fit.
  return traits(event).matching == Matching::nothing || takesSubject(hook, subject) ||
         (!otherName.empty() && takesSubject(hook, otherName));
}

Registry::Registry(std::optional<std::string> userHome, std::string workspace)
    : userHome_(std::move(userHome)), workspace_(std::move(workspace)), owner_(newOwner()) {
  set_ = std::make_shared<const HookSet>(loadHookSet(userHome_, workspace_));
}

Registry::~Registry() {
  const std::int64_t deadline = clock::monotonicMs() + farewellMs;
  std::vector<Session> open;
  {
    std::unique_lock lock(mutex_);
    // From here on nothing new is queued, while the worker still works off what is there.
    closing_ = true;
    // Moved out, so that the end hooks run without the lock and endSession finds none of these
    // sessions again.
    open = std::move(sessions_);
  }
  queued_.notify_all();
  // All sessions share one deadline: if the first takes 1000 ms, 500 ms are left for the others
  // and the queue.
  for (const Session& session : open) tellEnd(session, "exit", deadline);
  if (worker_.joinable()) {
    std::unique_lock lock(mutex_);
    // Waits for the worker to empty the queue; whatever remains after the deadline is cancelled.
    queued_.wait_for(lock,
                     std::chrono::milliseconds(std::max<std::int64_t>(deadline - clock::monotonicMs(), 0)),
                     [this] { return idle_; });
    // The worker needs the mutex to leave its loop, so joining with it held would never end.
    lock.unlock();
    background_.cancel();
    worker_.join();
  }
  process::terminateOwned(owner_);
}

void Registry::reloadIfChanged() {
  const auto before = hooks();
  if (std::ranges::all_of(before->watched, &WatchedFile::isUnchanged)) return;
  // Files are read before the lock is taken, so that other threads needn't wait for the disk.
  auto loaded = std::make_shared<const HookSet>(loadHookSet(userHome_, workspace_));
  std::lock_guard guard(mutex_);
  set_ = std::move(loaded);
  // Answers remembered under the old set don't carry over to the new one.
  answers_.clear();
}

std::shared_ptr<const HookSet> Registry::hooks() const {
  std::lock_guard guard(mutex_);
  return set_;
}

bool Registry::listens(HookEvent event, std::string_view subject, std::string_view otherName) const {
  const auto set = hooks();
  return std::ranges::any_of(set->hooks, [&](const ConfiguredHook& one) {
    return set->mayRun(one) && takes(one.hook, event, subject, otherName);
  });
}

void Registry::runInBackground(EventInput input) {
  // listens takes the mutex itself, so it has to come before the guard.
  if (!listens(input.event, input.subject, input.otherName)) return;
  std::lock_guard guard(mutex_);
  if (closing_ || queue_.size() >= mostQueued) {
    log::trace("hooks", "event=dropped name={}", eventName(input.event));
    return;
  }
  queue_.push_back(std::move(input));
  // Set before the worker gets to run, or the destructor could take a fresh event for a finished
  // queue.
  idle_ = false;
  // The thread starts with the first event that is queued and then stays until the destructor.
  if (!worker_.joinable()) worker_ = std::jthread([this] { runQueue(); });
  queued_.notify_all();
}

void Registry::runQueue() {
  std::unique_lock lock(mutex_);
  while (true) {
    idle_ = queue_.empty();
    // Wakes the destructor, which waits on the same condition for idle_.
    if (idle_) queued_.notify_all();
    queued_.wait(lock, [this] { return closing_ || !queue_.empty(); });
    // Closing alone doesn't stop the worker while events are queued; cancelling does, and leaves
    // them.
    if (queue_.empty() || background_.cancelled()) return;
    const EventInput input = std::move(queue_.front());
    queue_.pop_front();
    // A hook may take long, and even a look at the hook set needs the mutex.
    lock.unlock();
    run(input, {.cancel = background_.token()});
    lock.lock();
  }
}

// Call it with mutex_ held; the pointer is good only until sessions_ changes.
Registry::Session* Registry::findSession(std::string_view id) {
  const auto found = std::ranges::find(sessions_, id, &Session::id);
  return found == sessions_.end() ? nullptr : &*found;
}

bool Registry::beginSession(Session session) {
  std::lock_guard guard(mutex_);
  if (findSession(session.id)) return false;
  sessions_.push_back(std::move(session));
  return true;
}

void Registry::setContext(std::string_view sessionId, std::string block) {
  std::lock_guard guard(mutex_);
  if (Session* session = findSession(sessionId)) session->context = std::move(block);
}

std::string Registry::context(std::string_view sessionId) const {
  std::lock_guard guard(mutex_);
  const auto found = std::ranges::find(sessions_, sessionId, &Session::id);
  return found == sessions_.end() ? "" : found->context;
}

bool Registry::changeTrustNotices(std::string_view sessionId, std::string_view text) {
  std::lock_guard guard(mutex_);
  Session* session = findSession(sessionId);
  // True comes back only for a text other than the last one, so the same text given twice in a row
  // counts once.
  if (!session || session->trustNotices == text) return false;
  session->trustNotices = text;
  return true;
}

void Registry::leaveNote(const std::string& sessionId, std::string block) {
  std::lock_guard guard(mutex_);
  // Needs no open session: notes for an unknown id are kept until they are taken.
  std::string& notes = notes_[sessionId];
  notes = notes.empty() ? std::move(block) : notes + "\n\n" + block;
}

std::string Registry::takeNotes(const std::string& sessionId) {
  std::lock_guard guard(mutex_);
  // Takes the entry out of the map, so each note is handed over once.
  const auto notes = notes_.extract(sessionId);
  return notes ? std::move(notes.mapped()) : std::string();
}

std::optional<bool> Registry::rememberedAnswer(const std::string& about) const {
  std::lock_guard guard(mutex_);
  const auto found = answers_.find(about);
  return found == answers_.end() ? std::nullopt : std::optional(found->second);
}

void Registry::rememberAnswer(const std::string& about, bool answer) {
  constexpr std::size_t most = 512;
  std::lock_guard guard(mutex_);
  // Everything is forgotten at once when full: with 512 answers stored, the next call leaves just
  // its own.
  if (answers_.size() >= most) answers_.clear();
  answers_[about] = answer;
}

void Registry::endSession(std::string_view sessionId, std::string_view reason) {
  Session session;
  {
    std::lock_guard guard(mutex_);
    Session* found = findSession(sessionId);
    if (!found) return;
    // Taken out under the lock before any hook runs, so a second call finds nothing and the end is
    // told once.
    session = std::move(*found);
    sessions_.erase(sessions_.begin() + (found - sessions_.data()));
  }
  tellEnd(session, reason, clock::monotonicMs() + farewellMs);
}

void Registry::tellEnd(const Session& session, std::string_view reason, std::int64_t deadline) {
  const bool saved = !session.id.empty();  // of others the hooks have not heard the beginning
  // The reason is also the subject, so a matcher can pick out ends such as "exit".
  if (!saved || !listens(HookEvent::sessionEnd, reason)) return;
  const Outcome outcome = run({.event = HookEvent::sessionEnd,
                               .subject = std::string(reason),
                               .fields = {textField("reason", reason)},
                               .sessionId = session.id,
                               .folder = session.folder,
                               .permissionMode = session.permissionMode,
                               .surface = session.surface},
                              {.deadline = deadline});
  // Notices at a session's end go to the trace alone.
  for (const Notice& notice : outcome.notices)
    log::trace("hooks", "event=session_end notice={}", noticeLine(notice));
}

}  // namespace tarv::hooks
