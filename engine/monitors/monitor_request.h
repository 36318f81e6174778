// What the model asks of the monitor tool.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/tools/arguments.h"

namespace tarv {

struct MonitorRequest {
  enum class Action : std::uint8_t { start, list, stop };
  Action action = Action::start;
  std::string command;  // empty: a reminder
  std::string prompt;   // of a reminder
  std::string until;    // a line that it matches ends the monitor; empty: none does
  std::string every;    // as the model wrote it; empty: the command runs once and is followed
  std::uint64_t everyMs = 0;
  std::string label;
  std::string id;  // of stop
};

namespace monitors {

// "5m" as milliseconds: a whole number and s, m, h or d, from 30s to 30d. InvalidFormat, OutOfRange.
Result<std::uint64_t> parseEvery(std::string_view text);

// A mistake is left in the arguments.
MonitorRequest readRequest(tools::Arguments& arguments);

}  // namespace monitors
}  // namespace tarv
