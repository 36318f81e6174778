// Where folders of the previous format go once the store holds all of them.
#pragma once

#include "engine/base/files/files.h"

namespace tarv::sessions {

// Takes the session's folder out of `previous` in one step, then deletes it. `reason` is for the trace. False
// when it stays where it is.
bool moveToTrash(const fs::Folder& previous, const std::string& id, std::string_view reason);

// What crashes have left there.
void emptyTrash(const fs::Folder& previous);

}  // namespace tarv::sessions
