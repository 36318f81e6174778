// What a person, a parent agent or a host puts into a turn.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/conversation/image.h"

namespace tarv {

enum class Sender : std::uint8_t { user, parent, child };

struct UserInput {
  std::string text;
  std::vector<ImageEntry> images;
  std::string workId;  // the client's id of this piece of work; may be empty
  Sender sender = Sender::user;
  std::uint64_t inputSeq = 0;  // of the log record that accepted it; 0: none did

  bool operator==(const UserInput&) const = default;
};

}  // namespace tarv
