// The time now, and times as people read them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tarv::clock {

std::int64_t now();  // nanoseconds since 1970, UTC
std::int64_t nowMs();
std::int64_t monotonicMs();  // for waits and deadlines; common to all processes
void sleepMs(std::int64_t milliseconds);
std::string todayUtc();  // "2026-03-07"
std::string todayHere();  // "2026-03-08 (UTC+09:00)"

}  // namespace tarv::clock

namespace tarv::time {

struct DateTime {
  int year = 1970;
  int month = 1;
  int day = 1;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int millisecond = 0;
  std::string zone;  // "UTC" or "+0130"
};

// Times before 1970 and after 9999 give nothing.
std::optional<DateTime> utcDateTimeFromMs(std::int64_t milliseconds);
// By the zone's offset now, also for times under another one.
std::optional<DateTime> localDateTimeFromMs(std::uint64_t milliseconds);

// "2026-03-07T09:05:00Z", with `fraction` "2026-03-07T09:05:00.250Z"; nothing outside the same range.
std::optional<std::string> formatUtc(std::int64_t milliseconds, bool fraction = false);
std::string formatShortDate(const DateTime& date);  // "Mar 7, 2026"
std::string formatTimeOfDay(const DateTime& date);  // "09:05 +0100"
// "2 minutes", "90 s" or "250 ms", whichever is whole.
std::string formatWaitDuration(std::int64_t milliseconds);

}  // namespace tarv::time
