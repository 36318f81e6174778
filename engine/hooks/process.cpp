/*
 * Runs a hook as a child process, feeds it the event and collects what it writes, within limits of
 * time and size. runProcess starts the program and hands its pipes to a PipeSet; follow then
 * watches both until the program has ended or has to be ended. Only after a normal end is the exit
 * status turned into a result.
 */
#include "engine/hooks/process.h"

#include <fmt/format.h>

#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::hooks {
namespace {

using Kind = Failure::Kind;
using Event = native::PipeSet::Event;

constexpr std::size_t mostOutput = 1u << 20;
constexpr std::size_t mostErrorOutput = 1u << 16;
constexpr std::int64_t lookMs = 50;   // for an end while something else holds the pipes
constexpr std::int64_t restMs = 250;  // for what was written before it

Failure notStarted(const Hook& hook, Error error) {
  if (error == Error::TooManyChildren)
    return {Kind::notStarted, "tarv could not start the hook: too many hook processes are running"};
  // With a shell, it is /bin/sh that failed to start, not the hook's command line.
  const std::string_view program = hook.shell ? "/bin/sh" : std::string_view(hook.command.front());
  return {Kind::notStarted, fmt::format("{}: {}", program, errorName(error))};
}

// Why the program has to be ended; nothing once it has ended and been read.
std::optional<Failure> follow(process::Child& child, native::PipeSet& pipes, const ProcessRequest& request) {
  const std::int64_t deadline = clock::monotonicMs() + request.timeoutMs;
  std::optional<std::int64_t> endedAt;
  while (true) {
    const std::int64_t now = clock::monotonicMs();
    if (!endedAt && child.poll()) endedAt = now;
    // A background process may hold the pipes open after the program's end. If that end is seen at
    // 1000 ms, reading stops at 1250 ms.
    if (endedAt && now - *endedAt >= restMs) return std::nullopt;
    if (request.cancel.cancelled()) return Failure{Kind::cancelled};
    // Once the end has been seen the time limit no longer counts, so a program that just made it
    // isn't reported as timed out.
    if (!endedAt && now >= deadline) return Failure{Kind::timedOut};
    const std::int64_t left = endedAt ? *endedAt + restMs - now : deadline - now;
    // Waits 50 ms at most, because an end of the program shows only in the poll above while the
    // pipes stay open and silent.
    const Event event = pipes.wait(std::min(left, lookMs), request.cancel);
    if (pipes.text(0).size() > mostOutput || pipes.text(1).size() > mostErrorOutput)
      return Failure{Kind::tooMuchOutput};
    if (event != Event::end) continue;
    // The pipes are done, but the program may have closed them and run on, so it gets what is left
    // of its time, never less than zero.
    const std::int64_t rest = std::max<std::int64_t>(deadline - clock::monotonicMs(), 0);
    if (child.waitFor(rest, request.cancel)) return std::nullopt;
    return Failure{request.cancel.cancelled() ? Kind::cancelled : Kind::timedOut};
  }
}

std::string readable(std::string& text) {
  // Moves valid text out of the pipe set, so each text can be read only once.
  return utf8::isValid(text) ? std::move(text) : text::withReplacedBytes(text);
}

}  // namespace

std::variant<Finished, Failure> runProcess(const ProcessRequest& request) {
  if (request.cancel.cancelled()) return Failure{Kind::cancelled};
  process::StartOptions start{.arguments = request.hook.command,
                              .folder = request.folder,
                              .environment = request.environment,
                              .input = process::Stream::pipe,
                              .owner = request.owner};
  // The command's first element holds the whole line for the shell.
  if (request.hook.shell) start.arguments = {"/bin/sh", "-c", request.hook.command.front()};
  auto child = process::startChild(start);
  if (!child) return notStarted(request.hook, child.error());
  native::PipeSet pipes;
  // The order matters: text(0) is the output and text(1) the error output from here on.
  pipes.add(std::move(child->output()));
  pipes.add(std::move(child->errorOutput()));
  pipes.feed(std::move(child->input()), std::string(request.input));

  if (auto failure = follow(*child, pipes, request)) {
    child->terminate(true);
    return *failure;
  }
  const process::ExitStatus end = child->wait();
  if (end.kind == process::ExitStatus::Kind::signalled)
    return Failure{Kind::signal, std::string(text::trim(readable(pipes.text(0)))), end.value};
  return Finished{end.value, readable(pipes.text(0)), readable(pipes.text(1))};
}

}  // namespace tarv::hooks
