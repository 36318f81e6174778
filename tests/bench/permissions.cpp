// How long a tool call waits for its permission when nobody has to be asked.
#include <fmt/core.h>

#include <chrono>

#include "engine/permissions/session_permissions.h"
#include "engine/shell/rows.h"
#include "engine/tools/rows.h"

using namespace tarv;

namespace {

// writeString adds the quotes and escapes the command, and the last brace is added on return: ls
// -a src becomes {"action":"run","command":"ls -a src"}.
ToolCall run(std::string_view command) {
  std::string arguments = R"({"action":"run","command":)";
  json::writeString(arguments, command);
  return {.id = "1", .name = "shell", .arguments = arguments + "}"};
}

}  // namespace

int main(int count, char** words) {
  const std::vector<ToolDef> tools{toolRows::readFile, shell::toolRow()};
  PermissionSetup setup{.workspace = count > 1 ? words[1] : ".", .tools = tools};
  // The order makes the two columns: this one is built while the setup has no rules, the other
  // after the fifty are in.
  SessionPermissions plain(setup);
  for (int i = 0; i < 50; ++i) {
    // The patterns run from tool0 to tool49, denied and allowed in turn. None fits a command
    // measured below, so the rules add work without deciding a call.
    setup.rules.push_back({"bash", fmt::format("tool{} *", i), i % 2 ? RuleAction::allow : RuleAction::deny});
  }
  SessionPermissions ruled(setup);

  const std::pair<const char*, ToolCall> calls[] = {
      {"ls -a src", run("ls -a src")},
      {"npm test", run("npm test")},
      {"cd a && make -j8 2>&1 | tail -n 20", run("cd a && make -j8 2>&1 | tail -n 20")},
      {"read_file", {.id = "1", .name = "read_file", .arguments = R"({"path":"src/main.cpp"})"}},
      {"git status", run("git status")},
  };
  fmt::print("{:<36}{:>12}{:>12}\n", "microseconds", "no rules", "50 rules");
  for (const auto& [name, call] : calls) {
    fmt::print("{:<36}", name);
    for (SessionPermissions* permissions : {&plain, &ruled}) {
      double best = 1e9;
      for (int round = 0; round < 20; ++round) {
        // One decision is too short to time well, so a hundred are timed together and divided: 250
        // microseconds for the batch are shown as 2.5.
        constexpr int times = 100;
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < times; ++i) (void)permissions->decideCall(call, PermissionMode::automatic);
        const std::chrono::duration<double, std::micro> took = std::chrono::steady_clock::now() - start;
        best = std::min(best, took.count() / times);
      }
      fmt::print("{:>12.1f}", best);
    }
    fmt::print("\n");
  }
}
