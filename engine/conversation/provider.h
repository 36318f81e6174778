// The model choice that a session saves.
#pragma once

#include "engine/base/provider_ref.h"

namespace tarv {

struct SessionBinding {
  ModelRef model;
  ReasoningEffort effort;
  bool fast = false;
  bool ultrafast = false;

  bool operator==(const SessionBinding&) const = default;
};

}  // namespace tarv
