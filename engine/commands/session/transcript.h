// A conversation as `tarv session` prints it.
#pragma once

#include "engine/conversation/frame.h"

namespace tarv::session_cli {

struct Transcript {
  std::string id;
  std::string address;  // of a subagent; else empty
  std::uint64_t createdMs = 0;
  std::uint64_t updatedMs = 0;
  std::string language;
  std::vector<ConversationFrame> frames;  // all of them
  std::optional<std::uint64_t> tail;      // show only so many of the last ones

  std::size_t first() const { return tail && *tail < frames.size() ? frames.size() - *tail : 0; }
};

std::string transcriptText(const Transcript& transcript);
std::string transcriptJson(const Transcript& transcript);  // one line

}  // namespace tarv::session_cli
