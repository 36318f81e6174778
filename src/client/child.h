// The engine's own process, `tarv acp`.
#pragma once

#include "engine/base/system/process.h"
#include "src/client/engine.h"

namespace tarv {

// Starts the program of `command`, as config::engine_command() gives it. It ends when the last owner lets go
// of the engine, at the latest 1.5 seconds later, and with this process in any case. For a background thread.
std::expected<Engine, std::string> spawn_engine_child(process::StartOptions command, EngineEvents events);

// Ends every engine and waits for it. The application's last act: nothing hears of any engine after it.
void shutdown_engines();

}  // namespace tarv
