// How a turn ended, and what a task is called after it.
#pragma once

#include "src/client/engine.h"
#include "src/state/task.h"

namespace tarv::app {

enum class TurnEnd : std::uint8_t { finished, stopped, cancelled };
TurnEnd turn_end_of(const EngineClient::Reply& reply);

// Whether commands of the task, or what they have started, still run and would end with its engine.
bool leaves_running(const json::Value& reply);

// From what the user asked first and what the agent answered. Empty when that says nothing, or holds a
// secret.
std::string title_from_conversation(const TaskState& task);

}  // namespace tarv::app
