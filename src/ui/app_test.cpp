/*
 * Exercises entities with their observers and event subscriptions, coroutine tasks, the executor,
 * and clicks through more than one window. Most cases work on a TestApp: they change an entity or
 * push time forward with advance(), then check what was recorded in a local vector or in another
 * entity. The two Executor cases build a bare Executor and use real threads, so they wait on
 * atomics or on its destructor.
 */
#include "src/ui/app.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/ui/task.h"
#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

using testing::ElementsAre;

// The handle to itself is weak; a strong one would keep the counter alive after its last outside
// handle has gone.
struct Counter {
  int count = 0;
  WeakEntity<Counter> self;
};
struct Reached {
  int count;
};

Entity<Counter> make_counter(App& app) {
  return app.create<Counter>([](Context<Counter>& cx) { return Counter{0, cx.weak()}; });
}

// Both watchers run after the update's function has returned: the observer reads 2, the final
// count, though the first notify came before the count was set at all. Two notifies give one call,
// and it comes before the event because the first notify was made before the emit.
TEST(App, AnUpdateTellsItsWatchersOnceAndAfterwards) {
  TestApp test;
  const auto counter = make_counter(test.app);
  std::vector<int> seen;
  auto watch = test.app.observe(counter, [&](App&) { seen.push_back(counter.read().count); });
  const auto events =
      test.app.subscribe<Reached>(counter, [&](const Reached& event, App&) { seen.push_back(-event.count); });
  counter.update(test.app, [](Counter& self, Context<Counter>& cx) {
    cx.notify();
    self.count = 1;
    cx.emit(Reached{7});
    cx.notify();
    self.count = 2;
  });
  EXPECT_THAT(seen, ElementsAre(2, -7));
  // Dropping the subscription ends the watch, so the next notify adds nothing to the two entries.
  watch = nullptr;
  counter.update(test.app, [](Counter&, Context<Counter>& cx) { cx.notify(); });
  EXPECT_EQ(seen.size(), 2U);
}

// Holds its own subscriptions, so they end together with the entity that they report to.
struct Sum {
  int total = 0, changes = 0;
  Subscription events, watch;
};

TEST(App, AnEntityHearsOfAnotherUntilItIsGone) {
  TestApp test;
  const auto counter = make_counter(test.app);
  auto sum = test.app.create<Sum>([&](Context<Sum>& cx) {
    return Sum{0, 0,
               cx.subscribe<Reached>(counter, [](Sum& self, const Reached& event,
                                                 Context<Sum>&) { self.total += event.count; }),
               cx.observe(counter, [](Sum& self, Context<Sum>&) { self.changes++; })};
  });
  const auto reach = [](Counter&, Context<Counter>& cx) {
    cx.emit(Reached{7});
    cx.notify();
  };
  counter.update(test.app, reach);
  EXPECT_EQ(sum.read().total, 7);
  EXPECT_EQ(sum.read().changes, 1);
  const WeakEntity<Sum> weak = sum;
  // This was the last strong handle. The second round of events must then find no handler to run,
  // and an update through the weak handle reports false.
  sum = {};
  counter.update(test.app, reach);
  EXPECT_FALSE(weak.update(test.app, [](Sum&, Context<Sum>&) {}));
}

TEST(App, AnEntityKnowsItselfWhileItIsMadeAndDiesWithItsLastHandle) {
  TestApp test;
  auto counter = make_counter(test.app);
  const WeakEntity<Counter> weak = counter.read().self;
  EXPECT_EQ(*weak.lock(), counter);
  counter = {};
  EXPECT_FALSE(weak.lock());
}

TEST(App, NestedAndEndlessUpdatesEndTheProgram) {
  TestApp test;
  const auto counter = make_counter(test.app);
  EXPECT_DEATH(counter.update(test.app,
                              [&](Counter&, Context<Counter>& cx) {
                                counter.update(cx, [](Counter&, Context<Counter>&) {});
                              }),
               "within its own update");
  // Each call of this observer queues the next notification, so the queue would never run empty.
  const auto watch = test.app.observe(counter, [&](App& app) { app.notify(counter); });
  EXPECT_DEATH(test.app.notify(counter), "without end");
}

// The timeline: 1 is read at once, the dropped task ends at 20 ms, and 2 follows. At 120 ms the
// worker's wait of 100 ms is over and gives 42, and closing the channel brings -1.
TEST(Task, WaitsComputesAndIsCancelledWithItsHandle) {
  TestApp test;
  App& app = test.app;
  std::vector<int> seen;
  const Channel<int> channel(app);
  auto reader = start_task(app, [&, channel]() -> Task<> {
    while (const auto value = co_await channel.receive()) seen.push_back(*value);
    seen.push_back(-1);
  });
  auto worker = start_task(app, [&]() -> Task<int> {
    co_await wait_ms(app, 100);
    co_return co_await run_in_background(app, [] { return 42; });
  });
  // The worker's handle moves into the task that awaits it, because a dropped handle would cancel
  // the work.
  auto waiting = start_task(
      app, [&, worker = std::move(worker)]() mutable -> Task<> { seen.push_back(co_await worker); });
  auto dropped = start_task(app, [&]() -> Task<> {
    co_await wait_ms(app, 50);
    seen.push_back(999);
  });
  channel.send(1);
  test.advance(20);
  // Cancels at 20 ms a wait that was due at 50 ms, so 999 never arrives.
  dropped = {};
  channel.send(2);
  test.advance(100);
  // A receive on the closed channel gives no value, which ends the reader's loop.
  channel.close();
  test.advance(1);
  EXPECT_THAT(seen, ElementsAre(1, 2, 42, -1));
  EXPECT_TRUE(reader.is_done() && waiting.is_done());
}

// The first call returns without waiting, so 20 / 2 = 10 is there after 1 ms. The second waits 10
// ms and adds 6 / 2 = 3.
TEST(Task, WaitsForCoroutinesThatItCalls) {
  TestApp test;
  const auto half = [&app = test.app](int value, double ms) -> Task<int> {
    if (ms > 0) co_await wait_ms(app, ms);
    co_return value / 2;
  };
  int sum = 0;
  const auto task = start_task(test.app, [&]() -> Task<> {
    sum += co_await half(20, 0);
    sum += co_await half(6, 10);
  });
  test.advance(1);
  EXPECT_EQ(sum, 10);
  test.advance(20);
  EXPECT_EQ(sum, 13);
  EXPECT_TRUE(task.is_done());
}

TEST(Executor, BackgroundWorkRunsBesideTheMainThread) {
  std::atomic<int> woken = 0;
  Executor executor([] { return 0.0; }, [&] { woken++; });
  std::thread::id there;
  std::atomic<bool> done = false;
  executor.in_background([&] {
    // Written before the post and read only after the posted function has run on this thread, so
    // it needs no lock.
    there = std::this_thread::get_id();
    executor.post([&] { done = true; });
  });
  while (woken == 0) std::this_thread::yield();
  while (!done) executor.run_due();
  EXPECT_NE(there, std::this_thread::get_id());
}

TEST(Executor, WhatIsToBeSavedIsSavedInOrderBeforeTheEnd) {
  std::string saved;
  {
    Executor executor([] { return 0.0; });
    for (const char letter : std::string("abcdef")) {
      executor.save([&saved, letter] {
        // The pause makes it likely that saves are still queued when the loop ends, so the check
        // shows that the destructor waits for them.
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        saved += letter;
      });
    }
  }
  EXPECT_EQ(saved, "abcdef");
}

struct Toggles {
  bool on = false;
  WindowHandle second;
  void toggle() { on = !on; }
  void open_second(Context<Toggles>& cx) {
    second = open_window(cx.app(), {.size = {200, 100}}, cx.entity());
  }
  Element render(Window&, Context<Toggles>& cx) const {
    return Box("root")
        .child(Box("switch").size(20).on_click(cx.listener(&Toggles::toggle)).child(on ? "on" : "off"))
        .child(Box("more").size(20).on_click(cx.listener(&Toggles::open_second)));
  }
};

TEST(TestApp, LooksAtEveryWindowAndOutlivesAMissingElement) {
  TestApp test;
  const auto view = test.app.create<Toggles>([](Context<Toggles>&) { return Toggles(); });
  test.open(view);
  test.click("more");
  ASSERT_EQ(test.app.windows().size(), 2U);
  // Both windows show the same entity, so a click in the second also changes the label in the
  // first.
  test.look_at(*test.app.windows()[1]).click("switch");
  EXPECT_EQ(test.text("switch"), "on");
  test.look_at(*test.window);
  EXPECT_EQ(test.text("switch"), "on");
  EXPECT_THROW(test.click("nothing"), std::runtime_error);
  view.update(test.app, [](Toggles& toggles, Context<Toggles>&) {
    toggles.second.reset();
  });  // else they keep each other
}

}  // namespace
}  // namespace tarv::ui
