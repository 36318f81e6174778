// What a person, a parent agent or a host puts into a turn.
#pragma once

#include <string>
#include <vector>

#include "engine/conversation/image.h"

namespace tarv {

struct UserInput {
  std::string text;
  std::vector<ImageEntry> images;
  std::string workId;  // the client's id of this piece of work; may be empty
};

}  // namespace tarv
