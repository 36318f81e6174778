// The user's projects and tasks.
#pragma once

#include <set>

#include "src/state/task.h"
#include "src/tasks/threads.h"

namespace tarv::app {

struct WorkState {
  std::map<std::string, TaskState> tasks;   // the loaded ones, by id
  std::optional<std::string> open_session;  // the task that shows; it may still be loading
  std::string cwd;                          // the project's folder, also while no task is open
  std::vector<ProjectGroup> projects;       // what the sidebar lists
  std::vector<std::string> recent;          // the least recent first
  std::set<std::string> unseen, archived, pinned;
  std::map<std::string, Message> drafts;  // unsent, by the begun task's id or the next task's folder

  TaskState* active_thread();
  const TaskState* active_thread() const;
  // The open task's folder, else `cwd`.
  const std::string& active_folder() const;
  TaskState* task(std::string_view id);
  void forget(const std::string& id);        // a task that is gone
  ThreadEntry* listed(std::string_view id);  // in the sidebar
};

}  // namespace tarv::app
