#include "engine/base/redact.h"

// LATER: goes away when engine/base/redact.cpp is there.
[[gnu::weak]] std::string tarv::redact::redactSecrets(std::string_view text) {
  return std::string(text);
}
