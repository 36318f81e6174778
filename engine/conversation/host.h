// Who runs a session.
#pragma once

#include <cstdint>

namespace tarv {

enum class SessionHost : std::uint8_t { app, ask, acp, sdk, child };

}  // namespace tarv
