// A turn's two looks at the project: when it begins and when it has ended. The folder's worker does both.
#pragma once

#include <memory>
#include <mutex>
#include <set>

#include "src/checkpoints/staging.h"

namespace tarv::checkpoints {

// What is known of a turn that has ended.
struct EndedTurn {
  std::string folder;  // the task's
  std::string prompt;
  bool used_tools = false;                 // that can change files
  std::vector<std::string> edited;         // by the agent's tools, as they name the files
  std::vector<std::string> edited_beside;  // by tasks that worked at the same time
  std::int64_t ended = 0;                  // on clock::now(): what is written later isn't the agent's
};

class Capture {
 public:
  // The project as it is now.
  void open(const std::string& folder, const CancelToken& cancel);
  bool has_looked() const { return has_looked_; }
  // The prompt leaves without it: what is found from now on may be the agent's work.
  void give_up();
  // What the turn has changed. Once only.
  TurnCheckpoint close(const EndedTurn& turn);

 private:
  struct Before {
    Store store;
    StagedTree tree;  // with what the project ignores among the skipped
  };
  Kept<Before> look(const std::string& folder, const CancelToken& cancel) const;
  Kept<> compare(const Before& before, const EndedTurn& turn, TurnCheckpoint& out) const;

  const std::string id_ = new_turn_id();
  std::atomic<bool> has_looked_ = false;
  std::mutex mutex_;
  std::optional<Kept<Before>> before_;
};

// Gets a folder's store ready, so that the first prompt needn't wait.
void warm(const std::string& folder, const CancelToken& cancel);

// Removes turns that are old or too many, and what only they needed. The newest one always stays.
void prune(const Store& store, std::uint64_t largest_kib = 1 << 20);
// Removes the stores of projects that nobody has worked in for a month.
void prune_stale_stores();

}  // namespace tarv::checkpoints
