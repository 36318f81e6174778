// The files that tools keep for a session beside the store: what commands have written, pages that were read.
#pragma once

#include "engine/sessions/store.h"

namespace tarv::sessions {

// The folder may not be there yet.
std::string toolFolder(const SessionStore& store, std::string_view id);

// False when something was left out: what can't be read, and links.
bool copyToolFiles(const SessionStore& store, const std::string& from, const std::string& to);
Result<> removeToolFiles(const SessionStore& store, const std::string& id);

}  // namespace tarv::sessions
