// The best of a few rounds, as megabytes a second.
#pragma once

#include <fmt/core.h>

#include <algorithm>
#include <chrono>

template <class Work>
void measure(const char* name, std::size_t bytes, Work work) {
  double best = 1e9;
  for (int round = 0; round < 7; ++round) {
    auto start = std::chrono::steady_clock::now();
    work();
    best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  fmt::print("{:<16}{:>6.0f} MB/s\n", name, static_cast<double>(bytes) / 1e6 / best);
}
