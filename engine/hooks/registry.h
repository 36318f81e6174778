// The hooks of one workspace for as long as something runs there.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "engine/base/cancel.h"
#include "engine/hooks/hook_set.h"
#include "engine/hooks/input.h"
#include "engine/hooks/outcome.h"

namespace tarv::hooks {

// Whether the hook hears of it, trusted or not.
bool takes(const Hook& hook, HookEvent event, std::string_view subject, std::string_view otherName);

// Any thread may call it.
class Registry {
 public:
  // Without a home folder no hook may run.
  Registry(std::optional<std::string> userHome, std::string workspace);
  // Tells the hooks of the end of every session that is still open. Takes 1.5 seconds at most.
  ~Registry();

  const std::string& workspace() const { return workspace_; }

  // Reads the files again when one of them is no longer what it was.
  void reloadIfChanged();
  std::shared_ptr<const HookSet> hooks() const;

  // Whether a hook that may run hears of this. Costs next to nothing when there is none: ask before you
  // gather what the event tells.
  bool listens(HookEvent event, std::string_view subject = {}, std::string_view otherName = {}) const;

  struct RunOptions {
    CancelToken cancel = {};
    bool untrusted = false;  // hooks run that nobody has trusted: only for `tarv hook test`
    std::optional<std::int64_t> deadline = {};  // of the monotonic clock
  };
  // Runs the hooks of an event one after another. An outcome with nothing in it when there are none.
  Outcome run(const EventInput& input, const RunOptions& options);
  // The same without waiting. With eight of them still to come the event is dropped.
  void runInBackground(EventInput input);

  // What the hooks know of a session. `begin` tells whether it is new here.
  struct Session {
    std::string id;
    std::string folder;
    std::string permissionMode;
    HookSurface surface{};
    std::string context = {};       // for the model in every turn
    std::string trustNotices = {};  // that the user has been shown
  };
  bool beginSession(Session session);
  void setContext(std::string_view sessionId, std::string block);
  std::string context(std::string_view sessionId) const;
  // Keeps what is shown now; tells whether it differs from before.
  bool changeTrustNotices(std::string_view sessionId, std::string_view text);
  // The hooks hear why: "exit", "other". Nothing happens for a session that is not open.
  void endSession(std::string_view sessionId, std::string_view reason);

  // What hooks add for the model between two turns; the next one takes it.
  void leaveNote(const std::string& sessionId, std::string block);
  std::string takeNotes(const std::string& sessionId);

  // What hooks have said of an unchanged thing, as long as they are the same hooks.
  std::optional<bool> rememberedAnswer(const std::string& about) const;
  void rememberAnswer(const std::string& about, bool answer);

 private:
  Trust trustNow(const HookSet& set, const ConfiguredHook& hook) const;
  void runQueue();
  void tellEnd(const Session& session, std::string_view reason, std::int64_t deadline);
  Session* findSession(std::string_view id);

  const std::optional<std::string> userHome_;
  const std::string workspace_;
  const std::uint32_t owner_;  // of the hooks' processes
  mutable std::mutex mutex_;   // guards the rest
  std::shared_ptr<const HookSet> set_;
  std::vector<Session> sessions_;
  std::map<std::string, bool> answers_;
  std::map<std::string, std::string> notes_;  // by session

  std::deque<EventInput> queue_;  // for the background
  std::condition_variable queued_;
  bool closing_ = false;
  bool idle_ = true;  // nothing of the queue runs
  CancelSource background_;
  std::jthread worker_;  // from the first event on
};

}  // namespace tarv::hooks
