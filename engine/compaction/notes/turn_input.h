// The turns that a compaction removes, as its notes are written from them.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "engine/conversation/frame.h"

namespace tarv::compaction {

struct TurnPart {
  enum class Kind : std::uint8_t {
    added,   // the user said it while the assistant worked
    answer,  // text of the assistant
    engine,  // tarv's own words to the model
    call,
    result
  };
  Kind kind = Kind::answer;
  std::string text;           // of a call its arguments
  std::string callId = {};    // calls and results
  std::string toolName = {};  // likewise
  std::string savedAs = {};   // results: where the whole output is; empty when the text says so
  bool failed = false;
};

struct TurnInput {
  std::string user;
  std::vector<TurnPart> parts;
};

// Summaries are left out.
std::vector<TurnInput> readTurns(std::span<const ConversationFrame> frames);

}  // namespace tarv::compaction
