// How long a run waits for its settings: everything loaded afresh, from a settings file as full as they get.
#include <fmt/format.h>

#include <chrono>
#include <cstdlib>

#include "engine/agent/run_settings.h"
#include "engine/base/files/test_folder.h"

using namespace tarv;

namespace {

// 32 connections with their models, every kind of setting, and entries for many workspaces; just under 64
// KiB.
std::string fullSettings(const std::string& workspace) {
  // The text ends inside the models object, after its first entry. That is why the entries added
  // next can all begin with a comma, and why the line after them closes the object.
  std::string text = R"({"provider": "c7", "theme": "dark", "effort": "high", "permission_mode": "ask",
    "permission": {"bash": {"git *": "allow", "rm *": "deny"}, "edit": "ask"}, "provider_order": ["a", "b"],
    "tool_placement": {"monitor": "always"}, "context_limits": {"skill_file_bytes": 4096},
    "shortcuts": {"ctrl+1": "/fast", "alt+m": "/effort low"}, "sound": {"max": true}, "models": {"codex": "m")";
  for (int i = 0; i < 32; ++i) text += fmt::format(R"(, "c{}": "model-{}")", i, i);
  text += "}, \"providers\": {";
  for (int i = 0; i < 32; ++i) {
    text += fmt::format(
        R"({}"c{}": {{"protocol": "openai-chat-completions", "base_url": "https://host{}.example.com/v1",
        "auth": {{"type": "bearer", "env": "BENCH_KEY"}}, "headers": {{"X-Team": {{"env": "TEAM"}}}}, "model_metadata": {{)",
        i > 0 ? ", " : "", i, i);
    for (int m = 0; m < 4; ++m) {
      text += fmt::format(R"({}"model-{}": {{"context_window": 200000, "max_output_tokens": 8192,
          "supports_tool_use": true, "reasoning_efforts": {{"low": {{"effort": "low"}}, "high": {{"effort": "high"}}}}}})",
                          m > 0 ? ", " : "", m);
    }
    // This text does not go through fmt, so both braces are real: they close model_metadata and
    // the connection.
    text += "}}";
  }
  // Here fmt turns the doubled brace into one, which closes providers. The entry for the workspace
  // sets 20 steps, the number main looks for.
  text += fmt::format(R"(}}, "workspaces": {{"{}": {{"max_agent_steps": 20}})", workspace);
  // An entry is about 40 bytes long, so the text passes 65,000 by little and stays below 65,536
  // even with its last two braces.
  for (int i = 0; text.size() < 65000; ++i)
    text += fmt::format(R"(, "/srv/project-{}": {{"context": true}})", i);
  return text + "}}";
}

}  // namespace

int main() {
  const TestFolder home;
  (void)fs::makeDir(home.folder(), ".tarv", 0700);
  (void)fs::makeDir(home.folder(), "work");
  const std::string settings = fullSettings(home.path("work"));
  home.write(".tarv/settings.json", settings);
  home.write("work/.tarv.json", R"({"max_tool_result_bytes": 65536})");
  // Both variables must be set before the first load: HOME leads to the settings just written, and
  // BENCH_KEY is the variable the connections name for their key.
  setenv("HOME", home.path().c_str(), 1);
  setenv("BENCH_KEY", "key", 1);

  const auto run = [&] {
    const auto start = std::chrono::steady_clock::now();
    const auto loaded = run::loadCommandSettings({.workspace = home.path("work")});
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    // Checked after the clock has stopped. A notice counts as a failure, so a time is never
    // reported for settings that were accepted in part; the 20 shows that the workspace's own
    // entry was applied.
    if (!loaded || !loaded->notices.empty() || !loaded->credential.credential ||
        loaded->maxAgentSteps != 20) {
      fmt::print("the settings did not load\n");
      std::exit(1);
    }
    return time.count();
  };
  // Kept apart because later loads can profit from what the first leaves in memory.
  const double first = run();
  double best = first;
  for (int i = 0; i < 200; ++i) best = std::min(best, run());
  fmt::print("{} bytes of settings: first load {:.2f} ms, best of 200 {:.2f} ms\n", settings.size(), first,
             best);
}
