// What the user's agents have used, from the session logs on this computer. Reads all of them: not for the
// main thread.
#pragma once

#include "native/std.h"

namespace tarv::threads {

struct Amount {
  std::uint64_t calls = 0, input = 0, output = 0;  // tokens; the input holds what came from a cache
  double cost = 0;                                 // in dollars, estimated where the log doesn't say
};
struct ModelUsage : Amount {
  std::string provider, model;
};
struct TaskUsage : Amount {
  std::string title;
  std::uint64_t last_ms = 0;
};
struct UsageStats {
  static constexpr std::size_t days = 280;
  std::vector<ModelUsage> by_model;         // the most tokens first
  std::vector<TaskUsage> by_task;           // the latest first
  std::array<std::uint64_t, days> daily{};  // tokens by day, in UTC; today is the last
  Amount week, total;
  std::size_t sessions = 0;
};
UsageStats read_usage_stats();

// Of a million tokens in and out.
struct Price {
  double input, output;
};
Price price_of(std::string_view provider, std::string_view model);

}  // namespace tarv::threads
