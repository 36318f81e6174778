// The text that the model reads in place of the turns that a compaction removed.
#pragma once

#include "engine/compaction/state.h"

namespace tarv::compaction {

// Without the turns for who measures them apart.
std::string renderBlock(const State& state, bool withTurns = true);

// A summary with the marker as the block, or what follows the marker when that can't be read; nothing for any
// other text.
std::optional<std::string> expandSummary(std::string_view summary);

// Helpers of the block that notes are written with too.
// The ids that a note says it replaces: "... (replaces D3, D4 and F1)."
std::vector<std::string_view> replacedIds(std::string_view text);
// "T3", or "T3–T9"
void writeIdRange(std::string& out, char kind, std::uint64_t first, std::uint64_t last);
// "User 3"; without a number "User".
void writeSpeaker(std::string& out, std::string_view label, std::uint64_t number);
void writeAddedMessage(std::string& out, std::string_view message);

}  // namespace tarv::compaction
