/*
 * Leaves a text file behind when a fatal signal arrives, then lets the signal take its course.
 * reportCrashes() has to run first: it fills the static path and head, which the handler report()
 * only reads, and installs that handler on a stack of its own.
 */
#include "native/crash.h"

#include <execinfo.h>
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <string.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <array>

namespace tarv::native {

namespace {

constexpr int signals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};

// Made beforehand: in the handler nothing can be allocated.
char path_start[3000];
char report_head[200];

void put(int file, const char* text) {
  (void)!write(file, text, strlen(text));
}

// Collects the digits last first, then copies them in reverse: 139 is stored as 9, 3, 1 and comes
// out as "139". Answers the place of the closing NUL, so that more can be appended there. The
// number must not be negative.
char* append_number(char* at, long number) {
  char digits[24];
  int count = 0;
  do digits[count++] = static_cast<char>('0' + number % 10);
  while (number /= 10);
  while (count > 0) *at++ = digits[--count];
  *at = 0;
  return at;
}

void report(int signal) {
  // The 40 extra bytes take the seconds, at most 19 digits, and ".txt".
  char path[sizeof path_start + 40];
  strcpy(path, path_start);
  strcpy(append_number(path + strlen(path), time(nullptr)), ".txt");
  const int file = open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  if (file >= 0) {
    char thread[32] = "unnamed";
    // On Linux the main thread's id equals the process id.
    if (getpid() == syscall(SYS_gettid)) {
      strcpy(thread, "main");
    } else {
      pthread_getname_np(pthread_self(), thread, sizeof thread);
    }
    put(file, report_head);
    put(file, "thread: ");
    put(file, thread);
    put(file, "\nmessage: signal ");
    char number[24];
    append_number(number, signal);
    put(file, number);
    put(file, "\n\n");
    std::array<void*, 64> calls{};
    // Writes straight to the file, where backtrace_symbols() would allocate its answer.
    backtrace_symbols_fd(calls.data(), backtrace(calls.data(), static_cast<int>(calls.size())), file);
    close(file);
  }
  raise(signal);  // SA_RESETHAND: ends the process now, as it would have ended
}

}  // namespace

void reportCrashes(const std::string& folder, const std::string& head) {
  // "/crash-" and its NUL need 8 of these 10 bytes. If either text doesn't fit, no handler is
  // installed at all.
  if (folder.size() + 10 > sizeof path_start || head.size() >= sizeof report_head) return;
  strcpy(path_start, (folder + "/crash-").c_str());
  strcpy(report_head, head.c_str());
  void* first = nullptr;
  backtrace(&first, 1);  // loads what it needs, which a crashed process couldn't
  // A stack that has overflown leaves no room for the handler.
  static std::array<char, 64 << 10> stack;
  const stack_t other{.ss_sp = stack.data(), .ss_flags = 0, .ss_size = stack.size()};
  sigaltstack(&other, nullptr);
  for (const int signal : signals) {
    struct sigaction before {};
    if (sigaction(signal, nullptr, &before) != 0 || before.sa_handler != SIG_DFL) continue;
    struct sigaction action {};
    action.sa_handler = report;
    action.sa_flags = SA_RESETHAND | SA_ONSTACK;
    sigaction(signal, &action, nullptr);
  }
}

}  // namespace tarv::native
