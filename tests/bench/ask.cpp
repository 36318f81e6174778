// What tarv ask costs from start to exit, with a model on this machine that answers at once: a one-line
// answer, and each tool call of a long run.
//   tools/build release tarv bench_ask && build/release/tests/bench/bench_ask
#include "native/std.h"

#include <fmt/core.h>
#include <sys/resource.h>

#include "engine/base/files/test_folder.h"
#include "native/folders.h"
#include "tests/support/scripted_model.h"

using namespace tarv;

namespace {

// Both the number of notes files and the number of tool results after which the model stops
// asking. The two must agree, or the model would name files that do not exist.
constexpr int calls = 100;

struct Times {
  double fast;     // the fastest tenth: what stands above it is other work on this machine
  double typical;  // median
};

// Needs at least one round. Of 60 sorted times it returns those at 6 and 30; of 5, the fastest and
// the middle one.
Times run(const TestFolder& home, std::string_view prompt, int rounds) {
  const std::string tarv = paths::resolve({*paths::parent(native::ownExecutable()), "../../tarv"});
  std::vector<double> times;
  for (int round = 0; round < rounds; ++round) {
    const auto start = std::chrono::steady_clock::now();
    auto child = native::spawn({.program = tarv,
                                .arguments = {"tarv", "ask", std::string(prompt)},
                                .folder = home.path(),
                                .environment = {{"HOME=" + home.path(), "PATH=/usr/bin:/bin"}}});
    if (!child || !child->wait().exitedWith(0)) {
      fmt::print("{} does not answer\n", tarv);
      std::exit(1);
    }
    // The time ends when the child has exited, before the reap.
    times.push_back(
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    child->reap();
  }
  std::ranges::sort(times);
  return {times[times.size() / 10], times[times.size() / 2]};
}

}  // namespace

int main() {
  test::ScriptedModel model({});
  model.otherwise([](const test::ModelRequest& request) {
    // The model keeps no count of its own: the results in the request tell how far the run is.
    // With none it asks for notes0.txt, with 99 for notes99.txt, and with 100 it gives its closing
    // answer. A new process therefore starts again at the first file.
    const bool works = request.body.contains("Read it") && request.toolResults().size() < calls;
    return works ? test::call("read_file",
                              fmt::format(R"({{"path":"notes{}.txt"}})", request.toolResults().size()))
                 : test::say("Hello, Ada.");
  });
  const TestFolder home;
  (void)fs::makeDir(home.folder(), ".tarv", 0700);
  for (std::size_t i = 0; i < calls; ++i)
    home.write(fmt::format("notes{}.txt", i), std::string(2000, 'x') + "\n");
  home.write(".tarv/settings.json",
             fmt::format(R"({{"provider":"local","models":{{"local":"scripted"}},"providers":{{"local":)"
                         R"({{"protocol":"openai-responses","base_url":"{}","auth":{{"type":"none"}}}}}}}})",
                         model.url()));

  const Times answer = run(home, "Say hello to Ada.", 60);
  rusage children;
  // This has to stand between the two runs. The peak is that of the largest child waited for so
  // far, so later the long runs would count too. Linux gives it in KiB, hence the division by
  // 1024.
  getrusage(RUSAGE_CHILDREN, &children);
  fmt::print("a one-line answer  {:.1f} ms, typically {:.1f} ms\n", answer.fast, answer.typical);
  fmt::print("its memory         {:.1f} MiB at most\n", static_cast<double>(children.ru_maxrss) / 1024);

  // Taking off the one-line answer removes the cost of starting and ending: 320 ms against 20 ms
  // makes 3 ms a call.
  const Times work = run(home, "Read it a hundred times.", 5);
  fmt::print("a tool call        {:.2f} ms, typically {:.2f} ms, with the model's side\n",
             (work.fast - answer.fast) / calls, (work.typical - answer.typical) / calls);
}
