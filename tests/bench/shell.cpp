// What the shell tool adds to a command: to its start, and to 1 GB of output over the same command into a
// file.
//   bench_shell; bench_shell 'command that writes much'
#include <fmt/core.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>

#include "engine/base/files/test_folder.h"
#include "engine/base/system/process.h"
#include "engine/conversation/tool_context.h"
#include "engine/shell/replay_text.h"
#include "engine/shell/rows.h"
#include "engine/shell/sessions.h"
#include "native/job.h"

using namespace tarv;
using Clock = std::chrono::steady_clock;

namespace {

// Reorders its own copy. Of 5 values it gives the third, of 200 the one at index 100; an empty
// vector has no median to read.
double median(std::vector<double> values) {
  std::ranges::nth_element(values, values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2));
  return values[values.size() / 2];
}

template <class Work>
double milliseconds(Work work) {
  const auto start = Clock::now();
  work();
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

struct Bench {
  Bench() {
    // One temporary folder serves as workspace and as session folder, so output() can delete the
    // logs of a run there.
    context.workspaceRoot = context.sessionFolder = folder.path();
    context.shellSessions = &sessions;
  }

  // The handle of the whole output, if it was kept.
  std::string tool(const std::string& command) {
    // The command travels as JSON text through parse and run, so reading the arguments is part of
    // what the tool is charged with.
    const json::Value call(json::Object{
        {"action", "run"}, {"profile", "clean"}, {"command", command}, {"yield_time_ms", 300000}});
    auto request = shell::toolRow().parse(context, json::toText(call));
    auto output = (*request)->run(context);
    // An empty handle also comes back when the command succeeded but no replay was kept.
    if (output && !output->failed) return output->replay ? output->replay->handle : "";
    fmt::print("failed: {}\n", output ? output->text : errorName(output.error()));
    return {};
  }

  static void direct(std::vector<std::string> arguments) {
    process::RunOptions options;
    options.arguments = std::move(arguments);
    (void)process::run(options);
  }
  static void shell(const std::string& command) {
    // Without start-up files, bash costs the same whatever the user has configured.
    direct({"/bin/bash", "--noprofile", "--norc", "-c", command});
  }

  void start() {
    std::vector<double> program, plain, tools;
    // The three ways take turns, so a slow spell of the machine falls on all of them.
    for (int i = 0; i < 200; ++i) {
      program.push_back(milliseconds([] { direct({"/bin/true"}); }));
      plain.push_back(milliseconds([] { shell("true"); }));
      tools.push_back(milliseconds([&] { tool("true"); }));
    }
    fmt::print("true: {:.2f} ms directly, {:.2f} ms in bash, {:.2f} ms through the tool\n", median(program),
               median(plain), median(tools));
  }

  void output(const std::string& command) {
    const std::string file = folder.path("out");
    std::vector<double> plain, tools, reads;
    for (int i = 0; i < 5; ++i) {
      // The braces make the redirection cover the whole command, even several joined by
      // semicolons: "a; b" becomes "{ a; b; } > file". They are doubled because fmt reads single
      // ones as fields.
      plain.push_back(milliseconds([&] { shell(fmt::format("{{ {}; }} > {}", command, file)); }));
      (void)fs::deleteFile(fs::here, file);
      std::string handle;
      tools.push_back(milliseconds([&] { handle = tool(command); }));
      // Needs the handle from the tool run just before it, and must come before the logs are
      // deleted below.
      reads.push_back(milliseconds(
          [&] { (void)commandReplay::window(context.sessionFolder, handle, 500'000'000, 4096); }));
      (void)fs::deleteTree(folder.folder(), "logs");
    }
    // Counts this process alone, not the commands it starts. The maximum is in KiB and never
    // falls, so a later output() also reports the peak of earlier ones.
    rusage use{};
    ::getrusage(RUSAGE_SELF, &use);
    // The percentage is the tool's extra time over the plain run: 1030 ms against 1000 ms is +3.0
    // %.
    fmt::print(
        "{:<40} {:>6.0f} ms into a file, {:>6.0f} ms through the tool: {:+.1f} %; {} MiB at most; {:.0f} ms "
        "to read a part back\n",
        command, median(plain), median(tools), 100 * (median(tools) / median(plain) - 1),
        use.ru_maxrss / 1024, median(reads));
  }

  // Members go in reverse order: the context that points to the sessions first, then the sessions,
  // and the folder last.
  TestFolder folder;
  ShellSessionRegistry sessions;
  ToolContext context;
};

}  // namespace

int main(int argc, char** argv) {
  // Runs before the bench is built and before any argument is taken for a command.
  native::answerAsKeeper(argc, argv);
  Bench bench;
  if (argc > 1) {
    for (int i = 1; i < argc; ++i) bench.output(argv[i]);
    return 0;
  }
  bench.start();
  // The numbers with their line ends come to about 1.009 GB in many short lines; the next command
  // gives 1 GB without a single line end.
  bench.output("seq 1 112000000");
  bench.output("head -c 1000000000 /dev/zero");
}
