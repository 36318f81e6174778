// Where the updates of a session go: to the client, or into a page of its history.
#pragma once

#include <string_view>

#include "engine/base/error.h"

namespace tarv::acp {

class UpdateSink {
 public:
  virtual ~UpdateSink() = default;

  // An `update` object of updates.h. `messageId`: of the message that it is a piece of, where that matters.
  virtual Result<> send(std::string_view update, std::string_view messageId = {}) = 0;
};

}  // namespace tarv::acp
