// The images and outputs that a previous session keeps as files beside its log.
#pragma once

#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Gives each image its bytes and each result the output that the model read. What can't be had is noted in
// `unavailable`.
void restoreKeptFiles(const fs::Folder& folder, PreviousSession& session);

}  // namespace tarv::sessions
