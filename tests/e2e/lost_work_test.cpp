// Runs that work on the same files, are killed or find the disk full. TARV_TEST_ROUNDS=300 tries longer.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <random>

#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/number.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;
using testing::Not;

// Runs the real tarv program against a scripted model and checks that no finished work is lost
// when two runs share a file, a run is killed or a session can't be saved. Each test gives a Tarv,
// with its home and workspace, to a ScriptedModel whose answers make it change files. What the
// runs printed is then compared with the files in the workspace and with the requests the model
// received. rounds() sets how often the first two tests repeat; a variable that is unset or isn't
// a number leaves the usual count.
int rounds(int usual) {
  return text::parseNumber<int>(env::get("TARV_TEST_ROUNDS").value_or("")).value_or(usual);
}

// Each run changes a line of its own; what it is told as done stands in the file.
TEST(LostWork, EditsOfOneFileByTwoRunsAreNotLost) {
  const int pairs = rounds(6) / 2;
  Tarv tarv;
  std::string text;
  for (int line = 0; line < 2 * pairs; ++line) text += fmt::format("line {}.\n", line);
  tarv.workspace.write("f", text);
  ScriptedModel model({});
  // Two runs ask at the same time, so the answer is worked out from the request itself and not
  // taken from a queue. Once the tool has answered, its result is repeated as the run's output,
  // which the test reads below.
  model.otherwise([](const ModelRequest& request) -> ModelAnswer {
    const auto results = request.toolResults();
    if (results.size() == 1) return say(results[0]);
    const std::size_t at = request.body.find("Change line ") + 12;
    const std::string line = request.body.substr(at, request.body.find('.', at) - at);
    return call("edit_file",
                fmt::format(R"({{"path":"f","old_string":"line {0}.","new_string":"done {0}."}})", line));
  });
  tarv.useModel(model);
  int edited = 0;
  for (int pair = 0; pair < pairs; ++pair) {
    std::vector<Ended> ends(2);
    {
      // The threads are joined where this block ends, so both elements of ends are written before
      // the file is read.
      std::vector<std::jthread> runs;
      for (int one = 0; one < 2; ++one)
        runs.emplace_back([&, one] {
          ends[one] = tarv.run({"ask", fmt::format("Change line {}.", 2 * pair + one)});
        });
    }
    const std::string now = tarv.workspace.read("f");
    for (int one = 0; one < 2; ++one) {
      ASSERT_EQ(ends[one].status, 0) << ends[one].errors;
      // A run whose edit was turned down still ends with 0, because the model just repeats the
      // tool's result. It isn't counted as edited.
      if (!ends[one].output.starts_with("edited")) continue;
      ++edited;
      EXPECT_THAT(now, HasSubstr(fmt::format("done {}.", 2 * pair + one)));
    }
  }
  // An edit overwritten later would make this smaller than edited, and one made but reported as
  // failed would make it larger.
  std::size_t done = 0;
  const std::string now = tarv.workspace.read("f");
  for (std::size_t at = 0; (at = now.find("done", at)) != now.npos; ++at) ++done;
  EXPECT_EQ(done, edited);
  EXPECT_GE(edited, pairs);
}

// Whenever a run is killed: files are old or new, the session goes on with all that was done, and nothing of
// tarv's own is left among the user's files.
TEST(LostWork, AKillLeavesWholeFilesAndASessionThatGoesOn) {
  std::mt19937 random(std::random_device{}());
  Tarv tarv;
  std::atomic<bool> resumed = false;
  ScriptedModel model({});
  const std::string large(300'000, 'x');
  // Each request swaps the word back: with 0 results "one" becomes "two", with 1 result "two"
  // becomes "one". A run therefore goes on editing until it is killed, while a resumed one ends at
  // once.
  model.otherwise([&](const ModelRequest& request) -> ModelAnswer {
    if (resumed) return say("Done.");
    const std::size_t step = request.toolResults().size();
    const char* words[] = {"one", "two"};
    return say("Changing. ")
        .call("edit_file", fmt::format(R"({{"path":"f","old_string":"{}","new_string":"{}"}})",
                                       words[step % 2], words[(step + 1) % 2]));
  });
  tarv.useModel(model);
  for (int round = 0; round < rounds(6); ++round) {
    tarv.workspace.write("f", large + "one");
    resumed = false;
    // Requests of earlier rounds stay in the list, so only a higher count shows that this run has
    // reached the model. The kill then comes 0 to 299 ms later, at a different point of the edits
    // each time.
    const std::size_t before = model.requests().size();
    const process::Child run = tarv.start({"ask", fmt::format("Prompt {}.", round)});
    ASSERT_TRUE(within(20'000, [&] { return model.requests().size() > before; }));
    clock::sleepMs(random() % 300);
    shell({"kill -9 $0", std::to_string(run.pid())});
    (void)run.wait();
    const std::string left = tarv.workspace.read("f");
    ASSERT_TRUE(left == large + "one" || left == large + "two") << left.size();
    resumed = true;
    // The killed run has been waited for, so the count stands still: last - 1 is its final
    // request, and last will be the first of the resumed run.
    const std::size_t last = model.requests().size();
    const auto read = model.request(last - 1).toolResults();
    const Ended again = tarv.run({"ask", "--resume", "last", "and?"});
    ASSERT_EQ(again.output, "Done.\n") << again.errors;
    const auto known = model.request(last).toolResults();
    // The resumed session may know more than the killed run had sent, as an edit can finish after
    // the last request. What was sent must come first and unchanged.
    ASSERT_GE(known.size(), read.size());
    EXPECT_TRUE(std::ranges::equal(read, std::span(known).first(read.size())));
    EXPECT_THAT(model.request(last).body, HasSubstr(fmt::format("Prompt {}.", round)));
    EXPECT_THAT(shell({"ls -A $0", tarv.workspace.path()}), Not(HasSubstr(".tarv-stage")));
  }
}

TEST(LostWork, WhatCannotBeSavedIsDoneAllTheSame) {
  ScriptedModel model({call("write_file", R"({"path":"a.txt","content":"new"})"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  // A plain file where a folder is needed makes saving fail for every user, root included, which
  // taking away permissions would not.
  ASSERT_TRUE(fs::makePathRecursive(tarv.home.path(".tarv/sessions/v2")));
  tarv.home.write(".tarv/sessions/v2/.tmp", "a file where new sessions are made");
  const Ended run = tarv.run({"ask", "go"});
  EXPECT_EQ(run.output, "Done.\n") << run.errors;
  EXPECT_THAT(run.errors, HasSubstr("this turn is not saved"));
  EXPECT_EQ(tarv.workspace.read("a.txt"), "new");
}

// In a container the first change copies the folder to another layer.
TEST(LostWork, TheFirstChangeInAnOverlayFolderArrives) {
  ScriptedModel model(
      {call("edit_file", R"({"path":"f","old_string":"old","new_string":"new"})"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  for (const char* name : {"low/src", "up", "work", "both"})
    ASSERT_TRUE(fs::makePathRecursive(tarv.home.path(name)));
  tarv.home.write("low/src/f", "old");
  // The mount lives in a namespace of its own and goes away with the shell. If mounting fails,
  // exit comes before tarv starts, so the model gets no request and the test is skipped. The file
  // f is only in the lower layer, so the edit is what brings src into the upper one.
  const std::string seen = shell(
      {"unshare -m sh -c 'mount -t overlay overlay -o lowerdir=$0/low,upperdir=$0/up,workdir=$0/work $0/both "
       "|| exit; cd $0/both/src && HOME=$0 $1 ask go && cat f' \"$0\" \"$1\" 2>&1",
       tarv.home.path(), Tarv::program()});
  if (model.requests().empty()) GTEST_SKIP() << "no overlay can be mounted here: " << seen;
  EXPECT_THAT(seen, testing::EndsWith("Done.\nnew")) << seen;
}

}  // namespace
}  // namespace tarv::test::e2e
