// Commands that the model starts and looks after later. They live as long as the desktop runs.
#pragma once

#include "engine/base/json/json.h"
#include "engine/base/system/process.h"

namespace tarv::app_tools {

class BackgroundTasks {
 public:
  BackgroundTasks() = default;
  ~BackgroundTasks();  // ends all that run
  BackgroundTasks(const BackgroundTasks&) = delete;

  // `input` is the call's; its "action" one of start, status, wait, stop and list. `folder` is the task's.
  // The answer is for the model. Waiting takes up to ten minutes, or until the token is cancelled.
  std::string handle(const json::Value& input, const std::string& folder, const CancelToken& cancel = {});

 private:
  struct Task;
  std::string start(const json::Value& input, const std::string& folder);
  std::string wait(Task& task, const json::Value& input, const CancelToken& cancel);
  std::string list();
  std::shared_ptr<Task> find(std::string_view id);
  void forget_oldest();

  std::mutex mutex_;
  std::vector<std::shared_ptr<Task>> tasks_;  // in the order of their start
  int started_ = 0;
};

}  // namespace tarv::app_tools
