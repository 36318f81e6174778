// Prompts on their way.
#pragma once

#include <set>

#include "native/std.h"

namespace tarv::app {

struct TurnStart {
  std::string prompt;  // its first 80 characters
  std::string folder;
  std::size_t ord = 0;  // which of the task's prompts
  bool dispatched = false;
};

struct TurnTables {
  std::map<std::string, TurnStart> starts;  // by task
  std::set<std::string> stopped;            // before their prompt left
};

}  // namespace tarv::app
