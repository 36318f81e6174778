// How long tarv takes to start and end, next to an empty C++ program. Both take turns, so that what else runs
// on the machine slows them alike.
//   tools/build release tarv bench_empty bench_start && build/release/tests/bench/bench_start
#include <sys/resource.h>

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <vector>

#include "native/folders.h"
#include "native/paths.h"
#include "native/process.h"

using namespace tarv;

namespace {

double run(const native::SpawnOptions& options) {
  const auto start = std::chrono::steady_clock::now();
  auto child = native::spawn(options);
  if (!child || !child->wait().exitedWith(0)) {
    fmt::print("{} does not run\n", options.program);
    std::exit(1);
  }
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
  child->reap();
  return taken.count();
}

// The fastest tenth: what stands above it is other work on this machine.
double typical(std::vector<double>& times) {
  const auto tenth = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 10);
  std::nth_element(times.begin(), tenth, times.end());
  return *tenth;
}

}  // namespace

int main() {
  const std::string folder(*paths::parent(native::ownExecutable()));
  const std::string empty = folder + "/bench_empty";
  const std::string tarv = paths::resolve({folder, "../../tarv"});
  const native::SpawnOptions programs[] = {
      {.program = empty, .arguments = {"empty"}},
      {.program = tarv, .arguments = {"tarv", "--version"}},
      {.program = tarv, .arguments = {"tarv", "--help"}},
  };
  std::vector<double> times[std::size(programs)];
  for (int round = 0; round < 1000; ++round) {
    for (std::size_t i = 0; i < std::size(programs); ++i) times[i].push_back(run(programs[i]));
  }
  const double base = typical(times[0]);
  fmt::print("empty program   {:.2f} ms\n", base);
  fmt::print("tarv --version  {:.2f} ms, {:.2f} times\n", typical(times[1]), typical(times[1]) / base);
  fmt::print("tarv --help     {:.2f} ms, {:.2f} times\n", typical(times[2]), typical(times[2]) / base);

  rusage children;  // a child starts with this program's own size, so that it may be less
  getrusage(RUSAGE_CHILDREN, &children);
  fmt::print("memory          {:.1f} MiB at most\n", static_cast<double>(children.ru_maxrss) / 1024);
}
