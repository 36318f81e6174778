// The last word on an error that ended a command.
#pragma once

#include "engine/base/system/output.h"

namespace tarv::cli {

// Tells the user about it, unless nobody is there to read, and answers the exit status.
int reportError(Error error, output::Sink& err);

}  // namespace tarv::cli
