// The process entry: opens the desktop, or hands the command line to the engine.
#include <cstdio>
#include <string>

#include "engine/cli/start.h"
#include "native/folders.h"
#include "native/library.h"
#include "native/paths.h"

namespace {

using namespace tarv;

// Its library is loaded only now: every other command starts without it.
int openDesktop(int argumentCount, char** arguments) {
  const std::string program = native::ownExecutable();
  const std::string name = std::string(*paths::parent(program)) + "/libtarv_desktop.so";
  void* library = native::loadLibrary(name.c_str());
  void* open = library ? native::findSymbol(library, "tarvOpenDesktop") : nullptr;
  if (!open) {
    std::fputs("tarv: the desktop isn't installed here. Use a command such as `tarv ask`.\n", stderr);
    return 1;
  }
  return reinterpret_cast<int (*)(int, char**)>(open)(argumentCount, arguments);
}

}  // namespace

int main(int argumentCount, char** arguments) {
  const bool desktop = argumentCount < 2 || (argumentCount == 2 && std::string_view(arguments[1]) == "--gui");
  return desktop ? openDesktop(argumentCount, arguments) : cli::engineMain(argumentCount, arguments);
}
