// The first request to every engine: what the desktop can do for it, and how its agent is to work.
#pragma once

#include "engine/base/json/json.h"

namespace tarv {

// `folder` is the one that the engine will work in.
json::Value initialize_params(const std::string& folder);
// `_meta` of the requests that open a session: also the MCP servers of the user's settings.
json::Value session_meta();

}  // namespace tarv
