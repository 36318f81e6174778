// The tools that the desktop carries out for the engine's model.
#pragma once

#include "src/tools/background_tasks.h"

namespace tarv::app_tools {

struct ToolCall {
  std::string name;
  json::Value input;    // an object
  std::string session;  // the task's id
  std::string folder;   // the task's
  CancelToken cancel;   // the turn's
  // Puts a question to the user and waits for the answer, on the tool's thread. The engine hands calls on
  // without asking, and its rules don't know these tools.
  std::function<bool(const std::string& title, const std::string& subject)> ask;
};

// Whether it can be done here and the user has not switched it off.
bool is_offered(std::string_view name);
// The `tools` of `initialize`: those that are offered.
json::Value tool_catalogue();

// Who answers a call.
enum class AnsweredBy : std::uint8_t {
  nobody,  // "Method not found"
  window,  // TarvApp, on the main thread: it changes what shows
  here,    // ToolRunner
};
AnsweredBy answered_by(std::string_view name);

// Each call runs on a thread of its own, so that one that waits keeps nothing else waiting.
class ToolRunner {
 public:
  ToolRunner();
  ~ToolRunner();  // waits for what runs: cancel the turns first
  ToolRunner(const ToolRunner&) = delete;

  // `answer` gets the text for the model, on that thread: post it to the main one.
  void start(ToolCall call, std::function<void(std::string)> answer);

 private:
  struct Run;

  BackgroundTasks background_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<Run>> runs_;
};

}  // namespace tarv::app_tools
