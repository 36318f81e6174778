// Texts too long for the compacted conversation keep their beginning and their end.
#pragma once

#include "engine/compaction/state.h"

namespace tarv::compaction {

// A line in the middle tells how much was left out, and under which name the whole text is saved; the name
// may be empty. The text stays as it is where that would save nothing.
std::string clipText(std::string_view text, std::uint64_t limit, std::string_view savedAs = {});

// Shortens the longest texts of the state's turns until its block takes at most so many tokens, if it can.
void fitBlock(State& state, std::uint64_t tokens);

}  // namespace tarv::compaction
