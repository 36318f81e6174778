/*
 * Reads the clock and sleeps through runtime::io(), and turns milliseconds since 1970 into
 * calendar dates and texts. utcDateTimeFromMs does the calendar work for both zones: local times
 * are made by adding the zone's offset in seconds to the moment and converting the sum as if it
 * were UTC. It also sets the range, so the functions built on it give nothing or fall back to UTC
 * outside 1970 to 9999.
 */
#include "engine/base/system/clock.h"

#include <fmt/format.h>

#include "engine/base/files/io.h"
#include "native/clock.h"

namespace tarv::clock {

constexpr std::int64_t millisecond = 1'000'000;

std::int64_t now() {
  return runtime::io().now();
}
std::int64_t nowMs() {
  return now() / millisecond;
}
std::int64_t monotonicMs() {
  return runtime::io().monotonic() / millisecond;
}
void sleepMs(std::int64_t milliseconds) {
  runtime::io().sleep(milliseconds * millisecond);
}

std::string todayUtc() {
  return time::formatUtc(nowMs())->substr(0, 10);
}

std::string todayHere() {
  const std::int64_t seconds = nowMs() / 1000;
  // Without a known offset the day is that of UTC, shown as +00:00.
  const int ahead = native::utcOffset(seconds).value_or(0);
  const int minutes = std::abs(ahead) / 60;
  // At 20:00 UTC on March 7 an offset of 32'400 seconds gives March 8 and +09:00. The sign is
  // written apart because the minutes come from the absolute value.
  return fmt::format("{} (UTC{}{:02}:{:02})", time::formatUtc((seconds + ahead) * 1000)->substr(0, 10),
                     ahead < 0 ? '-' : '+', minutes / 60, minutes % 60);
}

}  // namespace tarv::clock

namespace tarv::time {

namespace {

constexpr std::int64_t lastMs = 253'402'300'799'999;  // the end of the year 9999

}  // namespace

std::optional<DateTime> utcDateTimeFromMs(std::int64_t milliseconds) {
  using namespace std::chrono;
  if (milliseconds < 0 || milliseconds > lastMs) return std::nullopt;
  sys_time<std::chrono::milliseconds> moment{std::chrono::milliseconds(milliseconds)};
  auto midnight = floor<days>(moment);
  year_month_day date(midnight);
  hh_mm_ss time(moment - midnight);
  return DateTime{
      .year = static_cast<int>(date.year()),
      .month = static_cast<int>(static_cast<unsigned>(date.month())),
      .day = static_cast<int>(static_cast<unsigned>(date.day())),
      .hour = static_cast<int>(time.hours().count()),
      .minute = static_cast<int>(time.minutes().count()),
      .second = static_cast<int>(time.seconds().count()),
      .millisecond = static_cast<int>(time.subseconds().count()),
      .zone = "UTC",
  };
}

std::optional<DateTime> localDateTimeFromMs(std::uint64_t milliseconds) {
  // Checked while still unsigned, so a huge value can't turn negative in the cast.
  if (milliseconds > static_cast<std::uint64_t>(lastMs)) return std::nullopt;
  auto moment = static_cast<std::int64_t>(milliseconds);
  // Asked for the moment itself, so a July time gets its summer offset even when read in winter.
  auto offset = native::utcOffset(moment / 1000);
  // An unknown offset, or one of a whole day or more, falls back to UTC, and the zone then says
  // so.
  if (!offset || std::abs(*offset) >= 86'400) return utcDateTimeFromMs(moment);
  auto local = utcDateTimeFromMs(moment + *offset * 1000);
  // Near either end the shift can leave the range: 1 ms after 1970 began, an offset of -3600
  // seconds gives a negative time.
  if (!local) return utcDateTimeFromMs(moment);
  int minutes = std::abs(*offset) / 60;
  local->zone = fmt::format("{}{:02}{:02}", *offset < 0 ? '-' : '+', minutes / 60, minutes % 60);
  return local;
}

std::optional<std::string> formatUtc(std::int64_t milliseconds, bool fraction) {
  auto time = utcDateTimeFromMs(milliseconds);
  if (!time) return std::nullopt;
  std::string text = fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", time->year, time->month, time->day,
                                 time->hour, time->minute, time->second);
  // Without the fraction the milliseconds are cut off, not rounded.
  if (fraction) text += fmt::format(".{:03}", time->millisecond);
  return text + 'Z';
}

std::string formatShortDate(const DateTime& date) {
  constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
  // Three letters a month: March is 3, so its name starts at 6. The month must lie between 1 and
  // 12.
  return fmt::format("{} {}, {}", months.substr(static_cast<std::size_t>(date.month - 1) * 3, 3), date.day,
                     date.year);
}

std::string formatTimeOfDay(const DateTime& date) {
  return fmt::format("{:02}:{:02} {}", date.hour, date.minute, date.zone);
}

std::string formatWaitDuration(std::int64_t milliseconds) {
  // The largest unit that divides evenly wins: 90'000 is no whole number of minutes and becomes
  // "90 s", while 0 becomes "0 minutes".
  if (milliseconds % 60'000 == 0) {
    return fmt::format("{} minute{}", milliseconds / 60'000, milliseconds == 60'000 ? "" : "s");
  }
  if (milliseconds % 1000 == 0) return fmt::format("{} s", milliseconds / 1000);
  return fmt::format("{} ms", milliseconds);
}

}  // namespace tarv::time
