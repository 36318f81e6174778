// Which files a turn's tool calls have read, searched and changed.
#pragma once

#include <vector>

#include "engine/conversation/turn.h"

namespace tarv::turn {

// Adds what a finished call has touched, if anything. A change makes earlier reads of the file stale.
void recordFileTouch(std::vector<FileChange>& files, const ToolCall& call, bool failed, bool wholeFileSeen);

}  // namespace tarv::turn
