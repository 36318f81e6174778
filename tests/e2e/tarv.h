// The real tarv, run in a home and a workspace of its own:
//   ScriptedModel model({say("hello")});
//   Tarv tarv;
//   tarv.useModel(model);
//   EXPECT_EQ(tarv.run({"ask", "hi"}).output, "hello\n");
#pragma once

#include "engine/base/files/test_folder.h"
#include "engine/base/system/process.h"
#include "tests/support/scripted_model.h"

namespace tarv::test::e2e {

struct Ended {
  int status = -1;     // as a shell gives it: 128 and the signal's number for a killed one
  std::string output;  // standard output
  std::string errors;  // standard error
};

// Runs a line of shell commands; further arguments are $0, $1 ...
std::string shell(std::vector<std::string> arguments);
// A test fails on text that is no JSON.
json::Value parsed(const std::string& text);
// "(none)" without such a member.
std::string text(const json::Value& object, std::string_view name);
// Whether it comes true in time.
bool within(std::int64_t milliseconds, const std::function<bool()>& holds);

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

  // At a terminal, by a person who types the answer once they read `question`: what they see. The command is
  // a line for the shell; `typedBefore` they type at once. After the last answer they hang up, which a
  // program that asks once more may miss: `later` has further questions and answers in turn.
  std::string runAtTerminal(const std::string& command, const std::string& question,
                            const std::string& answer, const std::string& typedBefore = {},
                            const std::vector<std::string>& later = {}) const;
  // Without waiting for its end. What it writes is for the caller to read.
  process::Child start(std::vector<std::string> arguments) const;

  // Makes the scripted model the one that tarv asks, as a connection that speaks this wire form. `more` are
  // further members of its definition.
  void useModel(const ScriptedModel& model, Wire wire = Wire::responses, json::Object more = {});
  // settings.json, next to what useModel has put there.
  void set(std::string_view key, json::Value value);

 private:
  json::Value settings_;
};

}  // namespace tarv::test::e2e
