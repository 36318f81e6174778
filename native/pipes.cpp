#include "native/pipes.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <climits>
#include <mutex>

#include "native/clock.h"

namespace tarv::native {

namespace {

constexpr std::size_t chunk = 65536;  // what a pipe holds

// A child's streams take the numbers 0 to 2, so a pipe end must not stand there when one of ours was closed.
Handle aboveStreams(int fd) {
  if (fd > STDERR_FILENO) return Handle(fd);
  Handle low(fd);
  return Handle(::fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
}

constexpr std::int64_t perMs = 1'000'000;

// A moment to wait for, as poll takes it.
class Deadline {
 public:
  explicit Deadline(std::int64_t milliseconds)
      : end_(milliseconds < 0 ? -1 : monotonicClock() / perMs + milliseconds) {}
  int left() const {
    if (end_ < 0) return -1;
    return static_cast<int>(std::clamp<std::int64_t>(end_ - monotonicClock() / perMs, 0, INT_MAX));
  }

 private:
  std::int64_t end_;
};

}  // namespace

void ignoreBrokenPipes() {
  ::signal(SIGPIPE, SIG_IGN);
}

Result<Pipe> makePipe() {
  static std::once_flag ignored;
  std::call_once(ignored, ignoreBrokenPipes);
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) < 0) return lastFailure();
  Pipe pipe{aboveStreams(ends[0]), aboveStreams(ends[1])};
  if (!pipe.read || !pipe.write) return failure(EMFILE);
  return pipe;
}

void holdClosedStreams() {
  for (int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    // Opened the wrong way round, so that reading or writing fails as before.
    if (::fcntl(number, F_GETFD) < 0) ::open("/dev/null", number == STDIN_FILENO ? O_WRONLY : O_RDONLY);
  }
}

void waitWritable(const Handle& handle) {
  pollfd event{handle.fd(), POLLOUT, 0};
  while (::poll(&event, 1, -1) < 0 && errno == EINTR) {
  }
}

bool waitReadable(const Handle& handle, std::int64_t milliseconds, const CancelToken& cancel) {
  Deadline deadline(milliseconds);
  for (;;) {
    pollfd events[] = {{handle.fd(), POLLIN, 0}, {cancel.fd(), POLLIN, 0}};
    int ready = ::poll(events, 2, deadline.left());
    if (events[1].revents || ready == 0) return false;
    if (ready > 0) return true;
  }
}

std::uint32_t waitAny(std::initializer_list<int> handles, std::int64_t milliseconds) {
  Deadline deadline(milliseconds);
  std::array<pollfd, 8> events;
  std::size_t count = 0;
  for (int handle : handles) events[count++] = {handle, POLLIN, 0};
  while (::poll(events.data(), count, deadline.left()) < 0) {
  }
  std::uint32_t ready = 0;
  for (std::size_t i = 0; i < count; ++i) {
    if (events[i].revents) ready |= 1u << i;
  }
  return ready;
}

Result<std::size_t> readSome(const Handle& pipe, std::span<char> buffer) {
  for (;;) {
    auto got = ::read(pipe.fd(), buffer.data(), buffer.size());
    if (got >= 0) return static_cast<std::size_t>(got);
    if (errno != EINTR) return lastFailure();
  }
}

void widenPipe(const Handle& pipe) {
  ::fcntl(pipe.fd(), F_SETPIPE_SZ, 1 << 20);
}

void PipeSet::add(Handle pipe, std::size_t room) {
  readers_.push_back({std::move(pipe), {}, {}});
  if (room) readers_.back().text.reserve(room + chunk);
}

void PipeSet::feed(Handle pipe, std::string text) {
  ::fcntl(pipe.fd(), F_SETFL, O_NONBLOCK);
  fed_ = std::move(pipe);
  unwritten_ = std::move(text);
  write();
}

void PipeSet::write() {
  while (written_ < unwritten_.size()) {
    auto moved = ::write(fed_.fd(), unwritten_.data() + written_, unwritten_.size() - written_);
    if (moved < 0 && errno == EINTR) continue;
    if (moved < 0 && errno == EAGAIN) return;
    if (moved < 0) break;
    written_ += static_cast<std::size_t>(moved);
  }
  fed_.close();
}

void PipeSet::Reader::read() {
  std::size_t before = text.size();
  ssize_t got = 0;
  text.resize_and_overwrite(before + chunk, [&](char* bytes, std::size_t) {
    got = ::read(pipe.fd(), bytes + before, chunk);
    return before + static_cast<std::size_t>(std::max<ssize_t>(got, 0));
  });
  if (got > 0 || (got < 0 && (errno == EINTR || errno == EAGAIN))) return;
  if (got < 0) error = SystemError(errno);
  pipe.close();
}

PipeSet::Event PipeSet::wait(std::int64_t milliseconds, const CancelToken& cancel) {
  Deadline deadline(milliseconds);
  std::vector<pollfd> events(readers_.size() + 2);
  for (;;) {
    if (cancel.cancelled()) return Event::cancelled;
    bool open = false;
    for (std::size_t i = 0; i < readers_.size(); ++i) {
      events[i] = {readers_[i].pipe.fd(), POLLIN, 0};  // poll passes over -1
      open |= !ended(i);
    }
    if (!open) return Event::end;
    events[readers_.size()] = {fed_.fd(), POLLOUT, 0};
    events.back() = {cancel.fd(), POLLIN, 0};
    int ready = ::poll(events.data(), events.size(), deadline.left());
    if (ready == 0) return Event::timeout;
    if (ready < 0) continue;
    if (events[readers_.size()].revents) write();
    bool arrived = false;
    for (std::size_t i = 0; i < readers_.size(); ++i) {
      if (!events[i].revents) continue;
      std::size_t before = text(i).size();
      readers_[i].read();
      arrived |= text(i).size() > before;
    }
    if (arrived) return Event::bytes;
  }
}

}  // namespace tarv::native
