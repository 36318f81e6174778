// The private git repository in which a project's file states are kept. The project's own repository is only
// read. Everything here runs beside the main thread.
#pragma once

#include "engine/base/cancel.h"
#include "src/checkpoints/checkpoints.h"
#include "src/text/outcome.h"

namespace tarv::checkpoints {

template <class T = void>
using Kept = std::expected<T, SkipReason>;

struct Limit {
  std::int64_t deadline;  // on clock::monotonicMs()
  CancelToken cancel;
};
Limit within_seconds(int seconds, CancelToken cancel = {});

// "1799999999999-4711-3": when, in which process, and the how manieth. No two have the same time.
std::string new_turn_id();
std::uint64_t turn_time(std::string_view id);

// Holds the stores and the lists of turns.
std::string stores_folder();

class Store {
 public:
  // Of the folder that a task works in; made when it is missing.
  static Kept<Store> prepare(const std::string& folder, const CancelToken& cancel);
  // The one that keeps this turn.
  explicit Store(const TurnCheckpoint& turn) : root_(turn.root), folder_(turn.store) {}

  const std::string& root() const { return root_; }  // what paths are relative to: the repository's top
  const std::string& project() const { return project_; }
  std::string project_path() const;  // below the root, as git takes it
  const std::string& folder() const { return folder_; }
  bool in_repository() const { return in_repository_; }

  // What the command prints. It runs in the root.
  Kept<std::string> git(std::vector<std::string> arguments, const Limit& limit, std::string input = {}) const;
  // The command line and environment of git, for a process that goes on.
  std::vector<std::string> command(std::vector<std::string> arguments) const;
  std::map<std::string, std::string, std::less<>> environment() const;

  // Names below refs/tarv keep what they stand for from being cleared away.
  Kept<> write_ref(const std::string& name, std::string_view object) const;
  void delete_ref(const std::string& name) const;
  bool is_damaged(
      const std::string& name) const;  // empty after a power failure: git then clears nothing away
  bool has_turn(const std::string& id) const;
  std::vector<std::string> names(const char* kind) const;  // "turn" or "open", the oldest first

 private:
  Store() = default;
  Kept<> set_up(const CancelToken& cancel) const;
  Kept<> write_excludes() const;
  std::string ref_path(std::string_view name) const;

  std::string root_, project_, folder_;
  std::string repository_;  // its common git folder
  bool in_repository_ = false;
};

}  // namespace tarv::checkpoints
