// The process entry: hands the command line to the engine.
#include "engine/cli/start.h"

int main(int argumentCount, char** arguments) {
  return tarv::cli::engineMain(argumentCount, arguments);
}
