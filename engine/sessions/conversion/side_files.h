// Files that an earlier format kept beside a session's records: saved outputs, logs of commands, pages,
// pictures.
#pragma once

#include <span>

#include "engine/sessions/conversion/left_out.h"
#include "engine/sessions/session.h"

namespace tarv::sessions {

// Stores all files in `from` with the session, to be read again by their paths there, and answers which
// they are. `passOver` names entries that are no such files. What can't be carried over is added to
// `leftOut`.
Result<std::vector<std::string>> carrySideFiles(Session& session, const fs::Folder& from,
                                                std::span<const std::string_view> passOver,
                                                std::vector<LeftOutFile>& leftOut);

}  // namespace tarv::sessions
