/*
 * Reads the system's clocks as one count of nanoseconds, sleeps for a span and looks up the local
 * offset from UTC.
 */
#include "native/clock.h"

#include <time.h>

#include <cerrno>

namespace tarv::native {

namespace {

constexpr std::int64_t second = 1'000'000'000;

std::int64_t read(clockid_t clock) {
  timespec now{};
  ::clock_gettime(clock, &now);
  return now.tv_sec * second + now.tv_nsec;
}

}  // namespace

std::int64_t wallClock() {
  return read(CLOCK_REALTIME);
}
std::int64_t monotonicClock() {
  return read(CLOCK_MONOTONIC);
}

void sleepFor(std::int64_t nanoseconds) {
  if (nanoseconds <= 0) return;
  // The end is fixed once as an absolute time, so a sleep that a signal interrupts goes on towards
  // the same moment.
  std::int64_t end = monotonicClock() + nanoseconds;
  timespec until{end / second, end % second};
  while (::clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
  }
}

std::optional<int> utcOffset(std::int64_t seconds) {
  const time_t moment = seconds;
  tm local{};
  ::tzset();
  if (!::localtime_r(&moment, &local)) return std::nullopt;
  return static_cast<int>(local.tm_gmtoff);
}

}  // namespace tarv::native
