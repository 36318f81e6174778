// Sessions of the engine: started, opened anew or taken up again, for tasks of the main thread that wait for
// them.
#pragma once

#include "src/client/engine.h"
#include "src/state/acp.h"

namespace tarv::app {

// Starts an engine's process; called beside the main thread.
using StartEngine = std::function<std::expected<Engine, std::string>(EngineEvents)>;

struct SessionFailure {
  std::string text;
  bool needs_provider = false;  // no model can be asked before the user has set one up
};
template <class T>
using Session = std::expected<T, SessionFailure>;

// An engine that is ready for requests.
ui::Task<Session<Engine>> connect_engine(ui::App& app, StartEngine start, EngineEvents events,
                                         std::string folder);

struct NewSession {
  std::string id;
  Engine engine;
  std::vector<ConfigOption> options;
};
// With the user's last choices, and the thinking level that the folder asks for in its tarv.toon.
ui::Task<Session<NewSession>> open_session(ui::App& app, StartEngine start, EngineEvents events,
                                           std::string folder);

// Another engine takes the session over, with the settings and notes of now.
ui::Task<Session<NewSession>> move_session(ui::App& app, StartEngine start, EngineEvents events, Engine from,
                                           std::string id, std::string folder);

// The text of a tarv.toon, read for its "effort".
std::optional<std::string> effort_of(std::string_view toon);

}  // namespace tarv::app
