/*
 * Checks the calendar conversion at the edges of its range, on leap days and under several time
 * zones, and then the texts made from it. The helper local() sets TZ for one conversion and unsets
 * it again, so each check names its own zone.
 */
#include "engine/base/system/clock.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>

namespace tarv::time {

namespace {

constexpr std::uint64_t last = 253'402'300'799'999;

std::string local(const char* zone, std::uint64_t milliseconds) {
  ::setenv("TZ", zone, 1);
  auto time = localDateTimeFromMs(milliseconds);
  ::unsetenv("TZ");
  if (!time) return "unknown";
  return fmt::format("{}-{}-{} {}:{}:{}.{} {}", time->year, time->month, time->day, time->hour, time->minute,
                     time->second, time->millisecond, time->zone);
}

}  // namespace

TEST(Time, LocalTime) {
  EXPECT_EQ(local("UTC0", 0), "1970-1-1 0:0:0.0 +0000");
  EXPECT_EQ(local("UTC0", last), "9999-12-31 23:59:59.999 +0000");
  EXPECT_EQ(local("UTC0", last + 1), "unknown");
  // In TZ the sign counts westwards, so -5:30 lies east of UTC and shows as +0530.
  EXPECT_EQ(local("XXX-5:30", 951'782'400'000), "2000-2-29 5:30:0.0 +0530");
  // Midnight on March 1 in UTC, three hours earlier in this zone. The year 2100 has no leap day,
  // so that is February 28.
  EXPECT_EQ(local("XXX3", 4'107'542'400'000), "2100-2-28 21:0:0.0 -0300");
  // The offset of that day, not of today's.
  EXPECT_EQ(local("CET-1CEST,M3.5.0,M10.5.0/3", 951'782'400'000), "2000-2-29 1:0:0.0 +0100");
  EXPECT_EQ(local("CET-1CEST,M3.5.0,M10.5.0/3", 964'915'200'000), "2000-7-30 2:0:0.0 +0200");
  // Where the zone would leave the range, UTC stands in.
  EXPECT_EQ(local("XXX-1", last), "9999-12-31 23:59:59.999 UTC");
  // An hour west of the first millisecond would be in 1969.
  EXPECT_EQ(local("XXX1", 1), "1970-1-1 0:0:0.1 UTC");
}

TEST(Time, Texts) {
  EXPECT_EQ(formatUtc(1'772'874'300'250), "2026-03-07T09:05:00Z");
  EXPECT_EQ(formatUtc(1'772'874'300'250, true), "2026-03-07T09:05:00.250Z");
  EXPECT_EQ(formatUtc(-1), std::nullopt);
  EXPECT_EQ(formatShortDate(*utcDateTimeFromMs(1'772'874'300'250)), "Mar 7, 2026");
  EXPECT_EQ(formatTimeOfDay({.hour = 9, .minute = 5, .zone = "+0100"}), "09:05 +0100");
  EXPECT_EQ(formatWaitDuration(60'000), "1 minute");
  EXPECT_EQ(formatWaitDuration(120'000), "2 minutes");
  EXPECT_EQ(formatWaitDuration(90'000), "90 s");
  // Neither whole minutes nor whole seconds, so it stays in milliseconds.
  EXPECT_EQ(formatWaitDuration(1'500), "1500 ms");
}

}  // namespace tarv::time
