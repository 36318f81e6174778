// The real tarv, run in a home and a workspace of its own:
//   ScriptedModel model({say("hello")});
//   Tarv tarv;
//   tarv.useModel(model);
//   EXPECT_EQ(tarv.run({"ask", "hi"}).output, "hello\n");
#pragma once

#include "engine/base/process.h"
#include "engine/base/test_folder.h"
#include "tests/support/scripted_model.h"

namespace tarv::test {

struct Ended {
  int status = -1;     // as a shell gives it: 128 and the signal's number for a killed one
  std::string output;  // standard output
  std::string errors;  // standard error
};

class Tarv {
 public:
  Tarv();
  static std::string program();  // its path

  const TestFolder home;  // HOME; the engine keeps its files in ".tarv" below
  const TestFolder workspace;

  // Everything that tarv sees of the environment. Add to it what a test needs.
  env::Map environment;
  std::int64_t timeoutMs = 30000;  // then it is killed and the test fails

  // In the workspace; the input is a pipe that ends after this text.
  Ended run(std::vector<std::string> arguments, std::string input = {}) const;

  // Makes the scripted model the one that tarv asks, as a connection that speaks this wire form.
  void useModel(const ScriptedModel& model, Wire wire = Wire::responses);
  // settings.json, next to what useModel has put there.
  void set(std::string_view key, json::Value value);

 private:
  json::Value settings_;
};

}  // namespace tarv::test
