// How many hooks a workspace has, and how many of them run.
#pragma once

#include "engine/hooks/hook_set.h"

namespace tarv {

struct HookSummary {
  bool enabled = false;  // experimental.hooks
  std::size_t total = 0;
  std::size_t trusted = 0, waiting = 0, changed = 0;
  std::size_t disabled = 0;  // not counted among the three
  std::size_t problems = 0;
  bool trustRefused = false;
};

namespace hooks {

HookSummary summarize(const HookSet& set, bool enabled);
// "[status] hooks=2 (1 trusted, 1 waiting for trust)", a whole line.
std::string statusLine(const HookSummary& summary);
std::string statusJson(const HookSummary& summary);

}  // namespace hooks
}  // namespace tarv
