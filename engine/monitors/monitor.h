// One monitor, on a thread of its own: it tells the agent what is new until it is stopped, has ended or has
// told enough.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "engine/base/text/regex.h"
#include "engine/monitors/monitor_request.h"
#include "engine/monitors/monitor_texts.h"
#include "engine/monitors/output_log.h"
#include "engine/shell/session.h"

namespace tarv {

class Monitor {
 public:
  struct Plan {
    std::string id;
    MonitorRequest request;
    std::optional<regex::Program> until;
    shell::StartRequest run;  // of a command monitor
    OutputLog log;
    std::function<void(std::string)> tell;  // from its own thread
  };
  static constexpr unsigned mostEvents = 100;

  // A command that is followed begins here, all else with watch().
  explicit Monitor(Plan plan);
  ~Monitor();  // ends its command, which gets a moment to clean up

  // Why the command ended within the time; nothing: it still runs.
  std::optional<std::string> awaitStart(std::int64_t milliseconds, const CancelToken& cancel);
  void watch();
  void stop() { stop_.cancel(); }

  const std::string& id() const { return plan_.id; }
  const MonitorRequest& request() const { return plan_.request; }
  unsigned events() const { return events_; }
  bool hasEnded() const { return ended_; }

 private:
  struct RunOutcome {
    std::string output;
    std::string status;
    bool operator==(const RunOutcome&) const = default;
  };

  void endCommand();
  void followCommand();
  void runAgainAndAgain();
  void remind();
  std::optional<RunOutcome> runOnce();
  void takeOutput(OutputStream stream, std::string_view bytes);
  std::string takeNews();
  bool tell(monitors::Event event);
  bool endsWatch(std::string_view line) const;

  Plan plan_;
  CancelSource stop_;
  std::atomic<unsigned> events_ = 0;
  std::atomic<bool> ended_ = false;

  std::mutex mutex_;  // guards the next three
  shell::OutputExcerpt news_;
  CancelSource hasNews_;                  // renewed with each event
  std::array<std::string, 2> halfLines_;  // by stream
  CancelSource matched_;                  // by a line that `until` fits

  std::optional<shell::Session> followed_;
  std::jthread thread_;
};

}  // namespace tarv
