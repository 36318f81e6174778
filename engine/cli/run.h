// Runs a command line: what applies to every command is checked here, then the command's handler takes over.
#pragma once

#include <string>

#include "engine/cli/catalogue.h"

namespace tarv::cli {

struct Outcome {
  int status = 0;
  bool launch = false;  // the line asks for an interactive session, and nothing has run
  std::string resumes;  // which one to go on with, as `tarv ask --resume` takes it; may be empty
};

// The arguments are those after the program name. An error is for the caller to report.
Result<Outcome> runCommandLine(args::Args args, output::Sink& out, output::Sink& err);

// For slash commands: runs the line in this process, with both outputs in one text, and answers the exit
// status.
int runCaptured(args::Args args, std::string& text);

// The handler of a command, or null while the command is not available. The table stands in handlers.cpp.
CommandHandler findHandler(Command command);

}  // namespace tarv::cli
