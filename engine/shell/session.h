// One command that a call of the shell tool has started, on a thread of its own.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <thread>

#include "engine/shell/command_run.h"
#include "engine/shell/output_excerpt.h"
#include "engine/shell/replay.h"
#include "engine/shell/sessions.h"

namespace tarv::shell {

// The error of a command that did not end when it was told to.
inline constexpr std::string_view stopTimedOut = "StopSettlementTimedOut";

class Session {
 public:
  // The first wait begins with the command.
  Session(std::string id, StartRequest request, const Wait& wait);
  ~Session();  // ends the command

  const std::string& id() const { return id_; }
  const std::string& command() const { return request_.command; }

  // Why a wait was over.
  enum class Waited : std::uint8_t { ended, timeUp, steering, cancelled, preempted };
  Waited waitFor(const Wait& wait, const CancelToken& preempted = {});

  // From now on the wait's caller sees the output as it comes, until waitFor returns.
  void listen(const Wait& wait);

  // Tells it to end.
  void stop(bool force);
  bool hasEnded() const { return ended_.cancelled(); }
  CancelToken ended() const { return ended_.token(); }  // "cancelled" by its end
  // False when it did not end in that time.
  bool waitForEnd(std::int64_t milliseconds);

  // The only wait of a call at a time; nothing when there is one.
  std::optional<CancelToken> beginWait();
  void endWait();

  // Whether a program that the command left behind still holds its pipes. They are read as long as this lives.
  bool leavesWriters() const { return leavesWriters_; }

  // How it stands, with the output since the last result. `lost`: a stop was in vain.
  SessionResult result(bool lost = false);

  // The order in which ended commands were done with; 0: the model may still learn something new from it.
  std::uint64_t retirement = 0;  // guarded by the registry

 private:
  void run();
  Result<CommandEnd> runOnce(const std::vector<std::string>& arguments, std::string_view begins);
  void settle(const Result<CommandEnd>& end, bool neverBegan);
  void dropLateOutput(CommandEnd& end);
  SessionResult takeUnread();
  void takeOutput(OutputStream stream, std::string_view bytes);
  void keepOutput(OutputStream stream, std::string_view bytes);

  const std::string id_;
  StartRequest request_;
  const std::int64_t started_;
  CancelSource stop_;
  CancelSource kill_;
  CancelSource ended_;
  std::atomic<bool> leavesWriters_ = false;

  mutable std::mutex mutex_;  // guards the rest
  OutputExcerpt unread_;
  ReplayTape tape_;
  SessionResult state_;  // without output
  std::int64_t lastOutput_;
  std::optional<CancelSource> waiter_;

  std::mutex listenerMutex_;  // guards the next two; held while the listener works
  std::function<void(OutputStream, std::string_view)> listener_;
  OutputExcerpt unheard_;  // what came while nobody listened

  std::array<std::string, 2> halfCharacters_;  // whose other bytes are still to come, by stream

  std::jthread runner_;
};

}  // namespace tarv::shell
