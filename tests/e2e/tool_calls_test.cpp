// Many tool calls in one answer, through the whole program.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

TEST(ToolCalls, TwentyOfOneAnswerComeBackInTheirOrder) {
  ModelAnswer many = say("I do it all at once.");
  std::vector<std::string> expected;
  const auto add = [&](const char* tool, std::string arguments, std::string answer) {
    many.call(tool, std::move(arguments));
    expected.push_back(std::move(answer));
  };
  for (int i = 0; i < 10; ++i)
    add("read_file", fmt::format(R"({{"path":"{}.txt"}})", i), fmt::format("number {}", i));
  add("edit_file", R"({"path":"0.txt","old_string":"number","new_string":"figure"})", "edited 0.txt");
  add("edit_file", R"({"path":"0.txt","old_string":"figure 0","new_string":"figure 1"})", "edited 0.txt");
  add("shell", R"({"action":"run","command":"cat 0.txt; echo from the shell > new.txt"})", "figure 1");
  add("read_file", R"({"path":"0.txt"})", "figure 1");
  add("read_file", R"({"file_path":"new.txt"})", "from the shell");
  add("fly", "{}", "Unsupported tool: fly");
  add("read_file", R"({"path":)", "Tool arguments ended before the JSON was complete");
  add("write_file", R"({"path":"last.txt","content":"done"})", "wrote last.txt");
  add("read_file", R"({"path":"rules/a.txt"})", "Scoped project instructions were added");
  add("glob_files", R"({"pattern":"last*"})", "last.txt");

  ScriptedModel model({many, call("read_file", R"({"path":"rules/a.txt"})"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  for (int i = 0; i < 10; ++i) tarv.workspace.write(fmt::format("{}.txt", i), fmt::format("number {}\n", i));
  ASSERT_TRUE(fs::makeDir(tarv.workspace.folder(), "rules", 0700));
  tarv.workspace.write("rules/AGENTS.md", "Speak softly.\n");
  tarv.workspace.write("rules/a.txt", "and carry a big stick\n");

  const Ended ended = tarv.run({"ask", "--full-access", "do it"});
  EXPECT_EQ(ended.status, 0) << ended.errors;
  ASSERT_EQ(model.requests().size(), 3u);
  const std::vector<std::string> results = model.request(1).toolResults();
  ASSERT_EQ(results.size(), expected.size());
  for (std::size_t i = 0; i < results.size(); ++i)
    EXPECT_NE(results[i].find(expected[i]), std::string::npos) << i << ": " << results[i];
  EXPECT_NE(model.request(1).body.find("Speak softly."), std::string::npos);
  EXPECT_NE(model.request(2).toolResults().back().find("a big stick"), std::string::npos);
  EXPECT_EQ(tarv.workspace.read("last.txt"), "done");
}

TEST(ToolCalls, AProjectsRulesAreSentUnlessTheUserForbidsIt) {
  const std::pair<const char*, json::Value> settings[] = {
      {"context", true},
      {"context", false},
      {"permission", json::Object{{"read", json::Object{{"AGENTS.md", "deny"}}}}}};
  for (const auto& [key, value] : settings) {
    ScriptedModel model({say("Done.")});
    Tarv tarv;
    tarv.useModel(model);
    tarv.set(key, value);
    tarv.workspace.write("AGENTS.md", "Speak softly.");
    tarv.run({"ask", "hi"});
    EXPECT_EQ(model.request(0).body.contains("Speak softly."), value.boolean() == true)
        << json::toText(value);
  }
}

// A long result comes with a name, under which the model finds the line that it did not see.
TEST(ToolCalls, LongResultsCanBeReadAgain) {
  std::string text;
  for (int i = 1; i <= 300; ++i) text += fmt::format("line {} {}\n", i, std::string(200, 'x'));
  ScriptedModel model({});
  model.otherwise([](const ModelRequest& request) {
    const std::vector<std::string> results = request.toolResults();
    if (results.empty()) return call("read_file", R"({"path":"long.txt"})");
    if (results.size() == 2) return say("Found.");
    const std::string_view opening = "handle=\"";
    const std::size_t start = results[0].find(opening) + opening.size();
    const std::string handle = results[0].substr(start, results[0].find('"', start) - start);
    return call("read_tool_result", fmt::format(R"({{"handle":"{}","query":"line 150 "}})", handle));
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("long.txt", text);
  const Ended ended = tarv.run({"ask", "--full-access", "find line 150"});
  EXPECT_EQ(ended.output, "Found.\n") << ended.errors;
  const std::vector<std::string> results = model.requests().back().toolResults();
  ASSERT_EQ(results.size(), 2u);
  EXPECT_LE(results[0].size(), 32768u);
  EXPECT_EQ(results[0].find("line 150 "), std::string::npos);
  EXPECT_NE(results[1].find("line 150 xxx"), std::string::npos) << results[1];
}

}  // namespace
}  // namespace tarv::test::e2e
