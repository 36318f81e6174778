/*
 * Finds tasks by id, in the table of loaded ones or in the sidebar's projects, and clears away
 * what is kept about one. The open task is looked up anew by its id on each call, so an id without
 * a task gives null and the folder falls back to `cwd`.
 */
#include "src/state/work.h"

namespace tarv::app {

TaskState* WorkState::task(std::string_view id) {
  const auto found = tasks.find(std::string(id));
  return found == tasks.end() ? nullptr : &found->second;
}

TaskState* WorkState::active_thread() {
  return open_session ? task(*open_session) : nullptr;
}
const TaskState* WorkState::active_thread() const {
  const auto found = open_session ? tasks.find(*open_session) : tasks.end();
  return found == tasks.end() ? nullptr : &found->second;
}

const std::string& WorkState::active_folder() const {
  const TaskState* task = active_thread();
  return task ? task->folder : cwd;
}

void WorkState::forget(const std::string& id) {
  tasks.erase(id);
  drafts.erase(id);
  std::erase(recent, id);
  for (auto* marks : {&unseen, &archived, &pinned}) marks->erase(id);
  for (ProjectGroup& project : projects)
    std::erase_if(project.threads, [&](const ThreadEntry& thread) { return thread.id == id; });
}

// Looks at threads and their direct forks; null when neither has the id.
ThreadEntry* WorkState::listed(std::string_view id) {
  for (ProjectGroup& project : projects) {
    for (ThreadEntry& thread : project.threads) {
      if (thread.id == id) return &thread;
      for (ThreadEntry& fork : thread.children) {
        if (fork.id == id) return &fork;
      }
    }
  }
  return nullptr;
}

}  // namespace tarv::app
