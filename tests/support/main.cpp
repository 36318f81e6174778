// A scripted model to start by hand: scripted-model [PORT]. It plays a small coding task, again and again.
#include <cstdio>
#include <cstdlib>

#include "tests/support/scripted_model.h"

using namespace tarv::test;

namespace {

ModelAnswer playTask(const ModelRequest& request) {
  const std::string result = request.toolResult();
  std::printf("%s %s, last tool result: %.60s\n", request.method.c_str(), request.path.c_str(),
              result.c_str());
  std::fflush(stdout);
  return say("Hello! I am a scripted model on this machine: I only play a script.");
}

}  // namespace

int main(int argc, char** argv) {
  const auto port = static_cast<std::uint16_t>(argc > 1 ? std::atoi(argv[1]) : 0);
  ScriptedModel model({}, port);
  model.otherwise(playTask);
  std::printf("%s\n", model.url().c_str());
  std::fflush(stdout);
  for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
}
