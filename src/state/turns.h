// Prompts on their way.
#pragma once

#include <set>

#include "native/cancel.h"
#include "native/std.h"

namespace tarv::app {

// Tells the desktop's tools when the turn they work for is over.
class TurnCancel {
 public:
  TurnCancel() = default;
  TurnCancel(TurnCancel&&) = default;
  TurnCancel& operator=(TurnCancel&&) = default;
  ~TurnCancel() {
    if (source_) source_->cancel();
  }
  CancelToken token() const { return source_->token(); }

 private:
  std::unique_ptr<CancelSource> source_ = std::make_unique<CancelSource>();
};

struct TurnStart {
  std::string prompt;  // its first 80 characters
  std::string folder;
  std::size_t ord = 0;  // which of the task's prompts
  bool dispatched = false;
  TurnCancel cancel = {};
};

struct TurnTables {
  std::map<std::string, TurnStart> starts;  // by task
  std::set<std::string> stopped;            // before their prompt left
};

}  // namespace tarv::app
