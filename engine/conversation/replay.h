// What a provider wants back with an answer that it gave: signed reasoning, ids of its output items.
#pragma once

#include <string>

#include "engine/base/provider_ref.h"

namespace tarv {

struct ProviderReplay {
  ModelRef source;    // sent only to this model again: base::bindingMatches
  std::string parts;  // JSON text of at most 4 MiB, read only by the backend that made it

  bool operator==(const ProviderReplay&) const = default;
};

}  // namespace tarv
