/*
 * Carries out start, stop and list requests on a set of monitors that concurrent calls share. A
 * start builds a plan, takes a place and a number under the mutex and then, for a command that
 * runs once, waits without the mutex to see whether it outlives its first two seconds, before
 * watch() lets it go on. Monitors that end by themselves stay in the vector until the next start
 * sweeps them out, so the other methods ask hasEnded() first.
 */
#include "engine/monitors/monitors.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/monitors/monitor.h"
#include "engine/shell/prepare_command.h"
#include "engine/shell/test_hooks.h"

namespace tarv {
namespace {

// The refusal in start() spells this number out and has to change with it.
constexpr std::size_t mostMonitors = 16;
// startedText() tells the model of the run limit as 60s, so the two belong together.
constexpr std::int64_t startMs = 2000, runLimitMs = 60'000;

// The empty command is tested first because a reminder has an interval too and would otherwise be
// described as a repeated command.
std::string startedText(const Monitor& monitor, bool hasFile) {
  const MonitorRequest& request = monitor.request();
  const std::string_view id = monitor.id();
  const std::string stop = fmt::format("up to 100 events. Stop it with action=stop and id={}.", id);
  if (request.command.empty())
    return fmt::format("Monitor {} ({}) started as a reminder every {} (first reminder in {}), {}", id,
                       request.label, request.every, request.every, stop);
  if (request.everyMs != 0)
    return fmt::format(
        "Monitor {} ({}) started, running every {} (first run started now, 60s timeout per "
        "run). Events arrive only when output or exit code changes, {}",
        id, request.label, request.every, stop);
  return fmt::format(
      "Monitor {} ({}) started. Its output arrives as messages from it, at most one every 10 "
      "seconds, up to 100 events. {}Stop it with action=stop and id={}.",
      id, request.label,
      hasFile ? "Read the file each message names with read_file for everything it printed: the "
                "newest 4 to 8 MiB. "
              : "",
      id);
}

}  // namespace

MonitorRegistry::MonitorRegistry(std::function<void(std::string)> tell) : tell_(std::move(tell)) {}

MonitorRegistry::~MonitorRegistry() {
  for (const Hold& monitor : monitors_) monitor->stop();  // all at once; their destructors wait
}

// With no monitors all_of is true, so an empty registry is not watching.
bool MonitorRegistry::watching() const {
  std::lock_guard guard(mutex_);
  return !std::ranges::all_of(monitors_, &Monitor::hasEnded);
}

Result<ToolOutput> MonitorRegistry::run(const MonitorRequest& request, const ToolContext& call) {
  switch (request.action) {
    case MonitorRequest::Action::start:
      return start(request, call);
    case MonitorRequest::Action::stop:
      return stop(request.id);
    case MonitorRequest::Action::list:
      break;
  }
  return list();
}

// The pattern and the command are checked before the mutex is taken, so a request refused for
// either uses up no number and no place.
Result<MonitorRegistry::Hold> MonitorRegistry::add(const MonitorRequest& request, const ToolContext& call) {
  Monitor::Plan plan{.request = request, .tell = tell_};
  if (!request.until.empty()) plan.until = TRY(regex::compile(request.until));
  // Only the number changes under the test hook; request.every keeps its wording, so the answer
  // still says 5m when a test runs it every 100 ms.
  if (request.everyMs != 0)
    plan.request.everyMs = static_cast<std::uint64_t>(shell::testHooks::milliseconds(
        "TARV_TEST_MONITOR_EVERY_MS", 100, static_cast<std::int64_t>(request.everyMs)));
  if (!request.command.empty()) {
    plan.run = TRY(shell::prepareCommand(call, request.command, call.workspaceRoot, std::nullopt));
    plan.run.answerBytes = call.limits.resultBytes;
    // A missing timeout counts as endless, so the smaller value wins: none becomes 60000 ms, while
    // 10000 stays 10000.
    if (request.everyMs != 0)
      plan.run.timeoutMs = std::min(plan.run.timeoutMs.value_or(UINT64_MAX),
                                    static_cast<std::uint64_t>(shell::testHooks::milliseconds(
                                        "TARV_TEST_MONITOR_RUN_TIMEOUT_MS", 100, runLimitMs)));
  }
  std::lock_guard guard(mutex_);
  // Sweeping comes before counting, so ended monitors do not use up the limit.
  std::erase_if(monitors_, [](const Hold& monitor) { return monitor->hasEnded(); });
  if (monitors_.size() >= mostMonitors) return fail(Error::TooManyMonitors);
  // The log claims the number, also for later runs of the session.
  for (bool taken = true; taken;) {
    // The number only rises, so an id is not given out twice by one registry. If mon-1 has a log
    // from an earlier run, the loop goes on to mon-2.
    plan.id = fmt::format("mon-{}", nextNumber_++);
    taken = false;
    if (call.sessionFolder.empty()) break;
    auto log = OutputLog::create(call.sessionFolder, plan.id);
    // Only an existing log asks for another number. After any other failure the monitor starts
    // without a log.
    taken = !log && log.error() == Error::PathAlreadyExists;
    if (log) plan.log = std::move(*log);
  }
  monitors_.push_back(std::make_shared<Monitor>(std::move(plan)));
  return monitors_.back();
}

// Looks the monitor up again by pointer, since other calls may have changed the vector meanwhile;
// one that is already gone is no error.
void MonitorRegistry::remove(const Hold& monitor) {
  std::lock_guard guard(mutex_);
  std::erase(monitors_, monitor);
}

Result<ToolOutput> MonitorRegistry::start(const MonitorRequest& request, const ToolContext& call) {
  const auto monitor = add(request, call);
  if (!monitor && monitor.error() == Error::TooManyMonitors)
    return ToolOutput::failure("monitor limit reached: 16 monitors run. Stop one first.");
  if (!monitor)
    return ToolOutput::failure(
        fmt::format("monitor command could not start: {}", errorName(monitor.error())));
  // Reminders and repeated commands skip this wait: they may be silent or finish a run quickly
  // without having failed.
  if (!request.command.empty() && request.everyMs == 0) {
    const auto ended = (*monitor)->awaitStart(startMs, call.control.cancel);
    if (ended || call.control.cancel.cancelled()) {
      // The local hold outlives this removal, so waiting for the command to go does not happen
      // under the registry's mutex.
      remove(*monitor);
      return ToolOutput::failure(ended.value_or(
          "monitor not started: the turn was cancelled while it started, so its command was stopped."));
    }
  }
  std::string text = startedText(**monitor, !call.sessionFolder.empty());
  (*monitor)->watch();
  return ToolOutput{.text = std::move(text)};
}

// Moves the hold out under the mutex but lets go of it afterwards, so other calls need not wait
// while the command ends. A second stop for the same id finds nothing.
ToolOutput MonitorRegistry::stop(std::string_view id) {
  Hold found;
  {
    std::lock_guard guard(mutex_);
    const auto place = std::ranges::find(monitors_, id, [](const Hold& monitor) { return monitor->id(); });
    if (place != monitors_.end()) {
      found = std::move(*place);
      monitors_.erase(place);
    }
  }
  if (!found || found->hasEnded())
    return ToolOutput::failure(fmt::format("No monitor has id {}. Use action=list to see them.", id));
  found.reset();  // waits for its command
  return {.text = fmt::format("Monitor {} stopped.", id)};
}

// Gives one line for each running monitor with its fields parted by tabs, such as mon-1, ci, the
// command and 1/100 events. Commands and prompts are cut and put on one line so that they cannot
// break this layout.
ToolOutput MonitorRegistry::list() {
  std::lock_guard guard(mutex_);
  std::string text;
  for (const Hold& monitor : monitors_) {
    if (monitor->hasEnded()) continue;
    const MonitorRequest& request = monitor->request();
    const std::string& subject = request.command.empty() ? request.prompt : request.command;
    text += fmt::format("{}\t{}\t{}{}", monitor->id(), request.label,
                        request.command.empty() ? "prompt: " : "", text::collapseToOneLine(subject, 256));
    if (!request.every.empty()) text += "\tevery: " + request.every;
    const std::string events = fmt::format("{}/{} events", monitor->events(), Monitor::mostEvents);
    text += request.until.empty()
                ? "\t" + events + "\n"
                : fmt::format("\tuntil: {} ({})\n", text::collapseToOneLine(request.until, 128), events);
  }
  return {.text = text.empty() ? "No monitors are running." : std::move(text)};
}

}  // namespace tarv
