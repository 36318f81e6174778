/*
 * Checks that the jobs of one folder run singly and in the order they were submitted, with two
 * hundred jobs spread over two folders.
 */
#include "src/checkpoints/workers.h"

#include <gtest/gtest.h>

namespace tarv::checkpoints {
namespace {

TEST(Workers, DoOneThingAtATimeInAFolder) {
  std::atomic<int> at_work = 0;
  std::vector<int> done[2];
  {
    Workers workers;
    ui::Executor executor([] { return 0.0; });
    for (int i = 0; i < 200; i++) {
      workers.submit(executor, i % 2 == 0 ? "a" : "b", [&, i] {
        // Two folders may work side by side, so two is the limit.
        EXPECT_LE(++at_work, 2);
        done[i % 2].push_back(i);
        at_work--;
      });
    }
    while (!workers.are_idle()) std::this_thread::yield();
  }
  for (const std::vector<int>& each : done) {
    EXPECT_EQ(each.size(), 100);
    EXPECT_TRUE(std::ranges::is_sorted(each));
  }
}

}  // namespace
}  // namespace tarv::checkpoints
