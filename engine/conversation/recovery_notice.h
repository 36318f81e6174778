// One line for people about a model call that is tried again or was given up.
#pragma once

#include <string>

#include "engine/conversation/turn_events.h"

namespace tarv::conversation {

// "⚠ Connection lost · connection reset · stopped after 2 attempts". Empty where there is nothing to say.
std::string recoveryNotice(const ModelRecovery& recovery);

}  // namespace tarv::conversation
