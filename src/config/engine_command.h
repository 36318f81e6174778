// How the desktop starts the engine: this same program with a command word, and the user's choices in its
// environment.
#pragma once

#include "engine/base/system/process.h"
#include "src/text/outcome.h"

namespace tarv::config {

// TARV_BIN, else this program.
std::string engine_binary_path();

// Everything but the command word, which the caller appends to the arguments, the folder and the streams.
// Reads preferences and files afresh: a child keeps what held when it was started.
process::StartOptions engine_command();

// The proxy of the settings holds for this program's own requests, too.
void use_own_proxy();

// Runs `tarv` with the arguments to its end: its standard output, or what it says went wrong.
Outcome<std::string> run_engine_command(const std::string& folder, std::vector<std::string> arguments,
                                        const CancelToken& cancel = {});

// At which share of the context the engine compacts a conversation: 10 to 80.
int auto_compact_percent();

}  // namespace tarv::config
