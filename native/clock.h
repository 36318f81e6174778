// The machine's clocks, in nanoseconds.
#pragma once

#include <cstdint>
#include <optional>

namespace tarv::native {

std::int64_t wallClock();       // since 1970-01-01 UTC
std::int64_t monotonicClock();  // common to all processes; nobody sets it
void sleepFor(std::int64_t nanoseconds);

// Seconds that local time is ahead of UTC at that moment; nothing when the system has no answer.
std::optional<int> utcOffset(std::int64_t seconds);

}  // namespace tarv::native
