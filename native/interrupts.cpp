/*
 * Turns a SIGINT, SIGTERM or SIGHUP into one call of onSignal on an ordinary thread. The handler
 * only notes the number and writes to an eventfd, on which the watcher thread sleeps. Both globals
 * are shared, so only one Interrupts may exist at a time.
 */
#include "native/interrupts.h"

#include "native/threads.h"

#include <errno.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>

namespace tarv::native {
namespace {

constexpr int signals[] = {SIGINT, SIGTERM, SIGHUP};

std::atomic<int> receivedSignal = 0;
std::atomic<int> wakeFd = -1;

extern "C" void noteInterrupt(int signal) {
  // The interrupted code may be about to read errno.
  const int error = errno;
  receivedSignal = signal;
  ::eventfd_write(wakeFd, 1);
  errno = error;
}

void handle(int signal, void (*handler)(int)) {
  struct sigaction before {};
  ::sigaction(signal, nullptr, &before);
  // What the process was started to ignore, as under nohup, stays ignored.
  if (before.sa_handler == SIG_IGN) return;
  struct sigaction action {};
  action.sa_handler = handler;
  // The handler serves once: the same signal again ends the process, even while onSignal still
  // runs.
  action.sa_flags = static_cast<int>(SA_RESETHAND | SA_RESTART);
  ::sigaction(signal, &action, nullptr);
}

}  // namespace

Interrupts::Interrupts(std::function<void()> onSignal) : wake_(::eventfd(0, EFD_CLOEXEC)) {
  receivedSignal = 0;
  wakeFd = wake_.fd();
  watcher_ = tryThread([fd = wake_.fd(), onSignal = std::move(onSignal)] {
    eventfd_t count = 0;
    while (::eventfd_read(fd, &count) != 0 && errno == EINTR) {
    }
    // The destructor wakes the thread too; without a signal this is 0.
    if (received()) onSignal();
  });
  if (!watcher_.joinable()) return;  // signals end the process as usual then
  for (const int signal : signals) handle(signal, noteInterrupt);
}

Interrupts::~Interrupts() {
  // Handlers and thread both use wake_, so they end before it closes.
  for (const int signal : signals) handle(signal, SIG_DFL);
  ::eventfd_write(wake_.fd(), 1);
  if (watcher_.joinable()) watcher_.join();
  wakeFd = -1;
}

int Interrupts::received() {
  return receivedSignal;
}

// A parent sees a death by signal. The exit code, 130 for SIGINT, serves only if raise() returns.
void endBySignal(int signal) {
  ::signal(signal, SIG_DFL);
  ::raise(signal);
  ::_exit(128 + signal);
}

}  // namespace tarv::native
