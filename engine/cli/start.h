// The engine's front door: from the process's arguments to its exit status.
#pragma once

namespace tarv::cli {

// Call it once, first thing in main, before any thread runs. Answers the exit status.
int engineMain(int argumentCount, char** arguments);

}  // namespace tarv::cli
