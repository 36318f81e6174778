// What a session may record: the texts and sizes that every reader of a log can count on.
#pragma once

#include "engine/sessions/log_record.h"

namespace tarv::sessions {

// InvalidArgument, TooLarge. Refuses the kinds that only the journal itself writes.
Result<> checkEntry(const LogRecord& entry);

}  // namespace tarv::sessions
