/*
 * Runs a server as a child process, with one thread for each direction. `send` only queues a line,
 * which the writer thread puts into the child's input; the reader thread waits on the child's
 * output, error output and end, hands whole lines to the inbox and at last reports the loss.
 * `mutex_` guards the queue, `closing_` and the kept error lines. To stop, `beginStop` lets the
 * writer finish and close the input, `waitStopped` gives the child time to leave, and the
 * destructor ends what is left.
 */
#include "engine/mcp/client/stdio_channel.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "native/file.h"
#include "native/threads.h"

namespace tarv::mcp {
namespace {

constexpr std::size_t longestErrorLine = 8192;
constexpr std::size_t keptErrorLines = 3;
constexpr std::size_t keptOfErrorLine = 240;
constexpr std::int64_t lastOutputMs = 250;  // after the program's end, while its children still write

std::string howItEnded(const std::optional<process::ExitStatus>& end) {
  if (!end) return "its process closed its output";
  const bool signal = end->kind == process::ExitStatus::Kind::signalled;
  return fmt::format("its process exited {} {}", signal ? "on signal" : "with code", end->value);
}

// What there is to read, appended; false at the end.
bool readMore(native::Handle& pipe, std::string& text) {
  std::array<char, 65536> buffer;
  const auto got = native::readSome(pipe, buffer);
  if (got && *got > 0) {
    text.append(buffer.data(), *got);
    return true;
  }
  // An error counts as the end. The closed handle tests false, which is what ends the loops in
  // `readToEnd`.
  pipe.close();
  return false;
}

}  // namespace

Result<std::unique_ptr<StdioChannel>> StdioChannel::start(const Command& command, Inbox& inbox) {
  process::Child child = TRY(process::startChild({.arguments = command.arguments,
                                                  .folder = command.folder,
                                                  .environment = command.environment,
                                                  .input = process::Stream::pipe}));
  std::unique_ptr<StdioChannel> channel(new StdioChannel(std::move(child), inbox));
  // A thread that couldn't be started isn't joinable. The channel is dropped then, and its
  // destructor ends the child and the other thread.
  if (!channel->reader_.joinable() || !channel->writer_.joinable()) return fail(Error::SystemResources);
  return channel;
}

// The threads are the last fields, so all that they use exists before they start, and they are
// joined before any of it goes.
StdioChannel::StdioChannel(process::Child child, Inbox& inbox)
    : child_(std::move(child)),
      inbox_(inbox),
      writer_(native::tryThread([this] { write(); })),
      reader_(native::tryThread([this] { read(); })) {}

StdioChannel::~StdioChannel() {
  beginStop();
  child_.terminate(true);  // a writer that the server keeps waiting is free then
  stop_.cancel();
}

Result<> StdioChannel::send(Outgoing message) {
  std::lock_guard lock(mutex_);
  if (closing_) return fail(Error::NotRunning);
  // A server that reads nothing is not worth more memory.
  if (unwrittenBytes_ > longestMessage) return fail(Error::TooManyInFlight);
  message.text += '\n';
  unwrittenBytes_ += message.text.size();
  unwritten_.push_back(std::move(message.text));
  changed_.notify_all();
  return {};
}

void StdioChannel::beginStop() {
  std::lock_guard lock(mutex_);
  closing_ = true;
  changed_.notify_all();
}

void StdioChannel::waitStopped(std::chrono::steady_clock::time_point deadline) {
  const auto left = [&] {
    using namespace std::chrono;
    // Never below zero, also when the deadline has passed.
    return std::max<std::int64_t>(duration_cast<milliseconds>(deadline - steady_clock::now()).count(), 0);
  };
  constexpr std::int64_t grace = 1500;
  // Up to 1500 ms for leaving by itself, then as much again after `terminate`, both within the
  // deadline. With 2000 ms left, the second wait has about 500.
  if (child_.waitFor(std::min(left(), grace))) return;
  child_.terminate(false);
  (void)child_.waitFor(std::min(left(), grace));
}

// The end of its input is how a server learns that it is over.
void StdioChannel::write() {
  // Held here so that every return closes it.
  native::Handle input = std::move(child_.input());
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [&] { return closing_ || !unwritten_.empty(); });
    // When closing, what is still queued is written first; only an empty queue ends the thread.
    if (unwritten_.empty()) return;
    const std::string text = std::move(unwritten_.front());
    unwritten_.pop_front();
    // A server that doesn't read can block the write for long, and `send` and `beginStop` must not
    // wait for it.
    lock.unlock();
    std::string_view rest = text;
    while (!rest.empty()) {
      const auto written = native::write(input, rest);
      if (!written) break;  // the reader tells of the server's end
      rest.remove_prefix(*written);
    }
    lock.lock();
    // Only now, so that a text counts against the limit while it is being written.
    unwrittenBytes_ -= text.size();
    if (!rest.empty()) closing_ = true;
    if (!rest.empty()) return;
  }
}

void StdioChannel::read() {
  const Loss loss = readToEnd();
  // This loss comes while the child still runs; the others follow its end or that of its output.
  if (loss.kind == Loss::Kind::tooLarge) child_.terminate(true);
  beginStop();
  // Nobody is told of a loss that our own stop has caused.
  if (!stop_.cancelled()) inbox_.lost(std::nullopt, loss);
}

Loss StdioChannel::readToEnd() {
  native::Handle output = std::move(child_.output());
  native::Handle errors = std::move(child_.errorOutput());
  std::string text, errorText;
  bool ended = false;
  while (output) {
    // Once seen, the end is no longer waited for, as it would wake every further wait. From then
    // on 250 ms without output end the loop, even if a child of the server holds the pipe open.
    const int end = ended ? -1 : child_.ended().fd();
    const std::uint32_t ready =
        native::waitAny({output.fd(), errors.fd(), end, stop_.token().fd()}, ended ? lastOutputMs : -1);
    if (stop_.cancelled() || ready == 0) break;
    if (ready & 2) {
      // The line break completes a last line that the server left open.
      if (!readMore(errors, errorText)) errorText += '\n';
      takeErrorLines(errorText);
    }
    const std::size_t known = text.size();
    if ((ready & 1) && readMore(output, text) && !takeLines(text, known))
      return {.kind = Loss::Kind::tooLarge};
    ended |= (ready & 4) != 0;
  }
  // Its last words often say why.
  for (int reads = 0; errors && reads < 16 && native::waitReadable(errors, 50, stop_.token()); ++reads) {
    readMore(errors, errorText);
    takeErrorLines(errorText);
  }
  errorText += '\n';
  takeErrorLines(errorText);
  return {.reason = howItEnded(child_.waitFor(lastOutputMs, stop_.token()))};
}

// Hands over the whole lines; false when one is too long. None ends in the first `known` bytes.
bool StdioChannel::takeLines(std::string& text, std::size_t known) {
  std::size_t from = 0;
  // Bytes from earlier reads were searched already. With 65536 of them waiting, the search begins
  // at the new ones, so a long line that comes in pieces isn't gone through again each time.
  for (std::size_t end; (end = text.find('\n', std::max(from, known))) != text.npos; from = end + 1) {
    std::string_view line(text.data() + from, end - from);
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (!line.empty()) inbox_.received(line, std::nullopt);
  }
  text.erase(0, from);
  // What remains is the unfinished line, which the next read goes on with.
  return text.size() < longestMessage;
}

void StdioChannel::takeErrorLines(std::string& text) {
  std::size_t from = 0;
  for (std::size_t end; (end = text.find('\n', from)) != text.npos; from = end + 1)
    keepErrorLine(std::string_view(text).substr(from, end - from));
  text.erase(0, from);
  if (text.size() > longestErrorLine) text.resize(longestErrorLine);  // its beginning will do
}

void StdioChannel::keepErrorLine(std::string_view line) {
  line = text::trim(line);
  if (line.empty()) return;
  std::lock_guard lock(mutex_);
  // The oldest goes, so the last three lines stay.
  if (errorLines_.size() == keptErrorLines) errorLines_.pop_front();
  errorLines_.push_back(text::stripAnsi(line, keptOfErrorLine));
}

std::string StdioChannel::lastErrorLines() {
  std::lock_guard lock(mutex_);
  std::string joined;
  for (const std::string& line : errorLines_) joined += (joined.empty() ? "" : " / ") + line;
  return joined;
}

}  // namespace tarv::mcp
