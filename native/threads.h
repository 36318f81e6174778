// Threads where there may be none left: containers allow few.
#pragma once

#include <cstddef>
#include <memory>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace tarv::native {

// Empty where the system gives none: the work is not done then.
template <class Work>
std::jthread tryThread(Work&& work) {
  try {
    return std::jthread(std::forward<Work>(work));
  } catch (const std::system_error&) {
    return {};
  }
}

// Does the work on a thread of its own; without one here, before it returns.
template <class Work>
std::jthread threadOrHere(Work work) {
  const auto shared = std::make_shared<Work>(std::move(work));
  auto thread = tryThread([shared] { (*shared)(); });
  if (!thread.joinable()) (*shared)();
  return thread;
}

// Up to `count` threads more for a work that the caller does, too.
template <class Work>
void addHelpers(std::vector<std::jthread>& threads, std::size_t count, const Work& work) {
  for (; count > 0; --count) {
    auto thread = tryThread(work);
    if (!thread.joinable()) return;
    threads.push_back(std::move(thread));
  }
}

}  // namespace tarv::native
