// Tells the user of hooks that don't run because nobody has agreed to them.
#pragma once

#include "engine/hooks/hook_set.h"

namespace tarv::hooks {

struct TrustNotices {
  std::string waiting;  // may be empty, as may be the other
  std::string changed;
};
TrustNotices trustNotices(const HookSet& set);

}  // namespace tarv::hooks
