// Prompts on their way, and what turns have done to files.
#pragma once

#include <set>

#include "native/std.h"
#include "src/checkpoints/capture.h"
#include "src/checkpoints/reminder.h"
#include "src/checkpoints/workers.h"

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
  std::shared_ptr<checkpoints::Capture> capture;  // of the files as they were
  std::string folder;                             // the task's, without links
  std::set<std::string> beside;                   // tasks that worked there at the same time
  std::vector<std::string> edited_beside = {};    // by those of them that have ended
  bool dispatched = false;
  TurnCancel cancel = {};
};

struct TurnTables {
  std::map<std::string, TurnStart> starts;  // by task
  std::set<std::string> stopped;            // before their prompt left
  std::map<std::string, int> late_looks;    // by folder: how many in a row no prompt could wait for

  std::map<std::string, checkpoints::Turns> checkpoints;  // by task
  std::map<std::pair<std::string, std::uint64_t>, checkpoints::UndoState> undo;
  std::map<std::string, checkpoints::ToldFiles> told;  // undone files that the prompt on its way names
  checkpoints::Workers workers;

  // Null when there is none.
  const checkpoints::TurnCheckpoint* find(const std::string& task, std::uint64_t turn) const;
};

}  // namespace tarv::app
