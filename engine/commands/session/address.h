// Finds the session that an address names: "<id>", or "<id>/<agent>/<agent>" for a subagent's subagent.
#pragma once

#include "engine/sessions/saved_session.h"

namespace tarv::session_cli {

// Why there is none, in the user's words.
struct Problem {
  std::string_view code;
  std::string message;
};

struct AddressedSession {
  std::string id;
  sessions::SavedSession saved;
};
std::expected<AddressedSession, Problem> findSession(sessions::SessionStore& store,
                                                     const std::string& address);

}  // namespace tarv::session_cli
