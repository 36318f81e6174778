// What the model reads of its monitors.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/system/process.h"

namespace tarv::monitors {

struct Event {
  std::string_view id;
  std::string_view label;
  std::string output;         // that is new
  std::string_view reminder;  // in place of output
  std::string status;         // how a scheduled run ended
  std::string_view file;      // with all of the output
  std::string ended;          // why this was the last event; empty: more may come
};
// The first line says that no user wrote it.
std::string eventText(const Event& event);

// "it exited with code 1"; nothing is known of a command that could not be started or was lost.
std::string endText(const std::optional<process::ExitStatus>& end);

// For a command that ended at once: why, and what it printed.
std::string notStartedText(std::string_view output, std::string_view reason);

}  // namespace tarv::monitors
