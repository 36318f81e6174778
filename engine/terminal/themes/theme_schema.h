// The JSON Schema of tarv's theme files, for editors.
#pragma once

#include "engine/base/json/json.h"

namespace tarv::terminal {

json::Value themeSchema();

}  // namespace tarv::terminal
