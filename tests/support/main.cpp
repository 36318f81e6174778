// A scripted model to start by hand: scripted-model [PORT]. It prints its address, then a line for each call.
// Whatever it is asked, it mends the folder that tools/try makes.
#include <cstdio>
#include <cstdlib>

#include "tests/support/scripted_model.h"

using namespace tarv::test;

namespace {

// How far the work has come shows in the number of tool results, so each new conversation starts over.
ModelAnswer mendTheProgram(const ModelRequest& request) {
  const auto results = request.toolResults();
  std::printf("%s %s with %zu tool results\n", request.method.c_str(), request.path.c_str(), results.size());
  std::fflush(stdout);
  switch (results.size()) {
    case 0:
      return think("First the program and its test.")
          .say("I look at the program and its test.")
          .call("read_file", R"({"path":"greet.sh"})")
          .call("read_file", R"({"path":"test.sh"})");
    case 2:
      return say("There is a letter missing in the greeting.")
          .call("edit_file", R"({"path":"greet.sh","old_string":"Helo","new_string":"Hello"})");
    case 3:
      return say("Now the test.").call("shell", R"({"action":"run","command":"sh test.sh"})");
    default:
      return say("The greeting was misspelt; it is mended in `greet.sh`, and I ran the test.")
          .usage(900, 40, 600);
  }
}

}  // namespace

int main(int argc, char** argv) {
  ScriptedModel model({}, static_cast<std::uint16_t>(argc > 1 ? std::atoi(argv[1]) : 0));
  model.otherwise(mendTheProgram);
  std::printf("%s\n", model.url().c_str());
  std::fflush(stdout);
  for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
}
