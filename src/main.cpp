// The process entry: the desktop's window, one of its commands, or the engine's command line.
#include <cstdio>
#include <string>

#include "engine/cli/start.h"
#include "native/folders.h"
#include "native/job.h"
#include "native/library.h"
#include "native/paths.h"

namespace {

using namespace tarv;

// The desktop's libraries are loaded only here: everything else starts without them.
int callDesktop(const char* libraryName, const char* entry, int argumentCount, char** arguments) {
  const std::string program = native::ownExecutable();
  // Looked for beside the program itself, not in the system's library folders.
  const std::string path = std::string(*paths::parent(program)) + "/" + libraryName;
  void* library = native::loadLibrary(path.c_str());
  void* call = library ? native::findSymbol(library, entry) : nullptr;
  // A missing library and a missing entry end alike, with the message and status 1.
  if (!call) {
    std::fputs("tarv: the desktop isn't installed here. Use a command such as `tarv ask`.\n", stderr);
    return 1;
  }
  // The cast can't be checked: an entry must have exactly this signature.
  return reinterpret_cast<int (*)(int, char**)>(call)(argumentCount, arguments);
}

bool isDesktopCommand(std::string_view word, std::string_view next) {
  constexpr std::string_view words[] = {"provider-key",  "memory",        "import",     "telegram",
                                        "telegram-send", "copilot-token", "kimi-token", "remote-serve"};
  for (const std::string_view each : words) {
    if (word == each) return true;
  }
  // "login openrouter" belongs to the desktop's commands; "login" with any other word goes on to
  // the engine.
  return word == "login" && next == "openrouter";
}

}  // namespace

int main(int argumentCount, char** arguments) {
  native::answerAsKeeper(argumentCount, arguments);
  if (argumentCount > 1 && std::string_view(arguments[1]) == "--gui") {  // the desktop, or what follows
    // Cuts out the flag but keeps the program name in front: "tarv --gui ask" becomes "tarv ask"
    // with a count of 2. With the flag alone the count falls to 1, which opens the window below.
    arguments[1] = arguments[0];
    ++arguments;
    --argumentCount;
  }
  if (argumentCount < 2)
    return callDesktop("libtarv_desktop.so", "tarvOpenDesktop", argumentCount, arguments);
  // The arguments are passed on whole, so the command's word is still at index 1 there.
  if (isDesktopCommand(arguments[1], argumentCount > 2 ? arguments[2] : ""))
    return callDesktop("libtarv_commands.so", "tarvDesktopCommand", argumentCount, arguments);
  return cli::engineMain(argumentCount, arguments);
}
