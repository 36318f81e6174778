// Turns of an agent, played by hand, with real git.
#include "src/checkpoints/undo.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "engine/base/files/home.h"
#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"
#include "native/birth.h"
#include "native/clock.h"
#include "src/checkpoints/capture.h"
#include "src/checkpoints/object_reader.h"
#include "src/checkpoints/turns_file.h"

namespace tarv::checkpoints {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Each test gets a folder of its own with `home`, where the stores go, beside `work`, the project.
// They lie side by side because a project that holds the stores is refused. write() and remove()
// play both the user and the agent, turn() wraps such work into a checkpoint, and change() and
// conflict() play the user's answers to Undo.
class UndoTurn : public testing::Test {
 protected:
  UndoTurn() {
    home::setOverride(folder_.path("home"));
    for (const char* name : {"home", "work"}) EXPECT_TRUE(fs::makeDir(folder_.folder(), name, 0700));
    project_ = folder_.path("work");
    folder_.write("work/old.txt", "old\n");
  }
  // The override outlives the object unless it is taken back, and would reach the next test.
  ~UndoTurn() override { home::setOverride(""); }

  void git(std::vector<std::string> arguments) const {
    process::RunOptions options;
    // The name and address come with each call, so that a commit works on a machine where git has
    // none set up.
    options.arguments = {"git", "-c", "user.name=Ada", "-c", "user.email=ada@example.org"};
    options.arguments.insert(options.arguments.end(), arguments.begin(), arguments.end());
    options.folder = project_;
    const auto result = process::run(options);
    ASSERT_TRUE(result && result->succeeded()) << (result ? result->errorOutput : "");
  }
  void write(const std::string& name, std::string_view text) const {
    const std::string path = paths::join({project_, name});
    // Makes the folders above too, so that a test can name a deep path at once.
    ASSERT_TRUE(fs::makePathRecursive(*paths::parent(path)));
    ASSERT_TRUE(fs::writeFile(fs::here, path, text));
  }
  std::string read(const std::string& name) const {
    // A missing or unreadable file reads as "(none)", a text that the tests don't write.
    return fs::readFile(fs::here, paths::join({project_, name})).value_or("(none)");
  }
  void remove(const std::string& name) const {
    ASSERT_TRUE(fs::deleteTree(fs::here, paths::join({project_, name})));
  }
  bool stands(const std::string& name) const { return fs::exists(fs::here, paths::join({project_, name})); }

  // A turn of the task "t" that does `work`; `edited` are the files that its own tools have named.
  TurnCheckpoint turn(const std::function<void()>& work, std::vector<std::string> edited = {},
                      const std::function<void()>& later = {}) const {
    Capture capture;
    // The state before the turn is taken here, so this must come ahead of `work`.
    capture.open(project_, {});
    work();
    EndedTurn ended{.folder = project_, .prompt = "Go", .used_tools = true, .edited = std::move(edited)};
    // Stamped between `work` and `later`: what `later` writes is newer than the turn's end, though
    // close() still finds it on the disk.
    ended.ended = clock::now();
    if (later) later();
    TurnCheckpoint out = capture.close(ended);
    // Undo looks the turn up in this list when it saves its record.
    EXPECT_TRUE(add_turn("t", out));
    return out;
  }
  // "A path" for a new file, "D path" for a deleted one, "M path" for any other.
  static std::vector<std::string> changes(const TurnCheckpoint& turn) {
    std::vector<std::string> out;
    for (const CheckpointFile& each : turn.changes)
      out.push_back((!each.before ? "A " : !each.after ? "D " : "M ") + each.path);
    return out;
  }
  // Undo or Redo by a user who agrees to everything.
  static TurnCheckpoint change(const TurnCheckpoint& turn) {
    // Asks first, then agrees to exactly the conflict that came back. Without a conflict the first
    // call has already done the work. The next step needs the returned turn, as it carries the new
    // `undone` list.
    auto done = undo_or_redo("t", turn, UndoMode::check);
    if (!done && std::holds_alternative<Conflict>(done.error()))
      done = undo_or_redo("t", turn, UndoMode::all, std::get<Conflict>(done.error()));
    if (!done) {
      ADD_FAILURE() << "state " << done.error().index();
      return turn;
    }
    EXPECT_THAT(done->failed, IsEmpty());
    return std::move(done->turn);
  }
  // What the user is asked; it changes the files when there is nothing to ask.
  static Conflict conflict(const TurnCheckpoint& turn) {
    const auto done = undo_or_redo("t", turn, UndoMode::check);
    // An error other than a conflict makes std::get throw, which fails the test.
    return done ? Conflict() : std::get<Conflict>(done.error());
  }

  TestFolder folder_;
  std::string project_;
};

// One turn with many kinds of change: new, deleted, edited, made executable, a link pointed
// elsewhere, and a file replaced by a folder. It is undone and redone, and the disk is checked
// after both.
TEST_F(UndoTurn, PutsEveryKindOfChangeBackAndBringsItAgain) {
  // The store's excludes name .env, so it is no part of the turn. It must outlive the removal of
  // made.txt beside it.
  write("kept/empty/.env", "secret");  // ignored
  write("gone/file", "gone\n");
  // Only the owner may read it, and the undo must bring this mode back along with the content.
  ASSERT_TRUE(native::setMode(*fs::openFile(fs::here, project_ + "/gone/file"), 0600));
  write("tool.sh", "echo\n");
  write("place", "a file\n");
  ASSERT_TRUE(runtime::io().makeLink("old.txt", fs::here, project_ + "/link"));
  const TurnCheckpoint made = turn([&] {
    write("old.txt", "new\n");
    // Blanks, a line break, quotes and a letter beyond ASCII: a name that git would quote in its
    // ordinary output.
    write("fresh/deep/a b\n\"ü\".txt", "made\n");
    write("kept/empty/made.txt", "made\n");
    remove("gone");
    remove("place");
    write("place/inside", "a folder\n");
    ASSERT_TRUE(native::setMode(*fs::openFile(fs::here, project_ + "/tool.sh"), 0755));
    remove("link");
    ASSERT_TRUE(runtime::io().makeLink("elsewhere", fs::here, project_ + "/link"));
  });
  // `place` goes as a file and comes back as a folder with a file inside, so undo can't handle the
  // two in just any order.
  EXPECT_THAT(changes(made),
              ElementsAre("A fresh/deep/a b\n\"ü\".txt", "D gone/file", "A kept/empty/made.txt", "M link",
                          "M old.txt", "D place", "A place/inside", "M tool.sh"));

  const TurnCheckpoint undone = change(made);
  EXPECT_EQ(read("old.txt"), "old\n");
  EXPECT_EQ(read("gone/file"), "gone\n");
  EXPECT_EQ(fs::statPath(fs::here, project_ + "/gone/file")->mode, 0600) << "it may hold a secret";
  EXPECT_EQ(read("place"), "a file\n");
  EXPECT_EQ(*fs::readLink(fs::here, project_ + "/link"), "old.txt");
  EXPECT_EQ(fs::statPath(fs::here, project_ + "/tool.sh")->mode & 0111, 0);
  EXPECT_EQ(read("kept/empty/.env"), "secret");
  // The emptied `fresh` is removed only where the file system tells when a folder was born, which
  // shows that the turn made it. Elsewhere it stays.
  const bool tells_birth = native::bornNs(folder_.folder()).has_value();
  EXPECT_EQ(stands("fresh"), !tells_birth);
  ASSERT_TRUE(undone.undone);
  // One entry for each of the eight changes above.
  EXPECT_EQ(undone.undone->size(), 8);
  EXPECT_TRUE(load_turns("t")->at(made.ord).undone) << "the next window knows";

  // A full redo empties the list, and run() then unsets it.
  EXPECT_FALSE(change(undone).undone);
  EXPECT_EQ(read("old.txt"), "new\n");
  EXPECT_EQ(read("fresh/deep/a b\n\"ü\".txt"), "made\n");
  EXPECT_FALSE(stands("gone/file"));
  EXPECT_EQ(read("place/inside"), "a folder\n");
  EXPECT_NE(fs::statPath(fs::here, project_ + "/tool.sh")->mode & 0111, 0);
  // No temporary file of a replacement may be left in the project's top folder.
  const auto entries = fs::list(*fs::openDir(fs::here, project_));
  for (const fs::Entry& entry : *entries) EXPECT_FALSE(entry.name.starts_with(".tarv-undo-")) << entry.name;
}

// Three files, three cases: both.txt changes after the turn, lock.json was not named by a tool and
// counts as shared, and mine.txt raises no question. The test then gives an answer that is out of
// date, and after it one that spares the files in question.
TEST_F(UndoTurn, AsksBeforeItTouchesWhatOthersWrote) {
  write("both.txt", "1\n");
  const TurnCheckpoint made = turn(
      [&] {
        write("both.txt", "2\n");
        write("mine.txt", "mine\n");
        write("lock.json", "{}\n");  // by a command
      },
      {"both.txt", project_ + "/mine.txt"});
  write("both.txt", "the user's\n");
  const Conflict found = conflict(made);
  EXPECT_THAT(found.changed_since, ElementsAre("both.txt"));
  EXPECT_THAT(found.shared, ElementsAre("lock.json"));
  EXPECT_EQ(read("mine.txt"), "mine\n") << "nothing has changed yet";

  // The user agrees, but to these files only.
  write("mine.txt", "mine and the user's\n");
  // `found` covers both.txt and lock.json. mine.txt has changed since, so the old answer isn't
  // enough: the conflict comes back with both changed files, and nothing on the disk is touched.
  const auto asked_again = undo_or_redo("t", made, UndoMode::all, found);
  ASSERT_FALSE(asked_again);
  EXPECT_THAT(std::get<Conflict>(asked_again.error()).changed_since, ElementsAre("both.txt", "mine.txt"));
  EXPECT_EQ(read("both.txt"), "the user's\n");
  write("mine.txt", "mine\n");

  const auto others = undo_or_redo("t", made, UndoMode::other_files);
  ASSERT_TRUE(others);
  // These are both.txt and lock.json. mine.txt has the turn's content again, so it is undone,
  // which for a new file means removed.
  EXPECT_EQ(others->kept, 2);
  EXPECT_EQ(read("both.txt"), "the user's\n");
  EXPECT_TRUE(stands("lock.json"));
  EXPECT_FALSE(stands("mine.txt"));
}

// old.txt is named by a tool, yet it was written again after the end, so it counts as shared.
// made.txt was left as the agent wrote it and does not.
TEST_F(UndoTurn, WhatIsWrittenAfterTheTurnIsNotTheAgents) {
  const auto work = [&] {
    write("old.txt", "agent\n");
    write("made.txt", "agent\n");
  };
  const TurnCheckpoint made = turn(work, {"old.txt", "made.txt"}, [&] {
    // 50 ms, given in nanoseconds, so that the next write falls clearly after `ended`.
    native::sleepFor(50'000'000);  // file systems keep rough times
    write("old.txt", "agent and user\n");
  });
  EXPECT_THAT(made.shared, ElementsAre("old.txt"));
}

// Follows old.txt through three steps. The undo replaces "agent and user" by "old", the redo
// replaces "later" by "agent and user", and the last undo brings "later". Each text that is
// replaced becomes the target of the step after it.
TEST_F(UndoTurn, NeverLosesWhatTheUserWroteSince) {
  const TurnCheckpoint made = turn([&] {
    write("old.txt", "agent\n");
    write("made.txt", "agent\n");
  });
  write("old.txt", "agent and user\n");
  write("made.txt", "agent and user\n");
  TurnCheckpoint now = change(made);
  EXPECT_EQ(read("old.txt"), "old\n");
  EXPECT_FALSE(stands("made.txt"));
  write("old.txt", "later\n");
  // A redo expects "old" on the disk and wants "agent and user"; "later" is neither, so it asks.
  EXPECT_THAT(conflict(now).changed_since, ElementsAre("old.txt"));
  // Taken from the list and not from `now`, which shows that the record on the disk is enough for
  // a redo.
  now = change(load_turns("t")->at(made.ord));
  EXPECT_EQ(read("old.txt"), "agent and user\n");
  EXPECT_EQ(read("made.txt"), "agent and user\n");
  // During the redo note() has put "later" into the change's before state, which is what this undo
  // restores.
  change(now);
  EXPECT_EQ(read("old.txt"), "later\n");
}

// The files here stood in the project before the turn but could not be recorded then. The turn
// takes away what hid them, and if they were then taken for new ones, the undo would delete them.
TEST_F(UndoTurn, LeavesAloneWhatStoodThereBeforeItCouldBeKept) {
  write(".gitignore", "data/\n*.o\n");
  write("data/precious", "years of work");
  write("a.o", "built");
  // One byte over the limit: 20971521.
  write("large.bin", std::string(largest_file + 1, 'x'));
  // HEAD, objects and refs are what git looks for in a repository's folder. Together they make
  // `sub` a repository without a call of git.
  write("sub/.git/HEAD", "ref: refs/heads/main\n");
  ASSERT_TRUE(fs::makePathRecursive(project_ + "/sub/.git/objects"));
  ASSERT_TRUE(fs::makePathRecursive(project_ + "/sub/.git/refs"));
  write("sub/file", "of another repository");
  const TurnCheckpoint made = turn([&] {
    write(".gitignore", "");
    remove("sub/.git");
    write("large.bin", "small now");
    write("huge.bin", std::string(largest_file + 1, 'x'));
  });
  // Undo works from this list alone, so a file that is missing here can't be removed below.
  EXPECT_THAT(changes(made), ElementsAre("M .gitignore"));
  EXPECT_EQ(made.skipped, 2);
  change(made);
  // huge.bin is the turn's own work, but it is too large to be kept, so it has to stay as well.
  for (const char* name : {"data/precious", "a.o", "large.bin", "huge.bin", "sub/file"})
    EXPECT_TRUE(stands(name));
}

// The turn makes `app` a repository of its own, so app/b.txt isn't among the changes although a
// tool named it; left_out tells of it instead.
TEST_F(UndoTurn, TellsOfOtherRepositories) {
  const TurnCheckpoint made = turn(
      [&] {
        write("old.txt", "new\n");
        write("app/b.txt", "made\n");
        git({"init", "-q", "app"});
      },
      {"old.txt", "app/b.txt"});
  EXPECT_THAT(changes(made), ElementsAre("M old.txt"));
  EXPECT_TRUE(made.left_out);
  EXPECT_EQ(made.skipped, 0) << "it is no large file";
  // The mark must also survive the way through the list on the disk.
  EXPECT_TRUE(load_turns("t")->at(made.ord).left_out);
  // `app` still stands there, but this turn wrote and named only old.txt, so nothing of its work
  // is left out.
  EXPECT_FALSE(turn([&] { write("old.txt", "newer\n"); }, {"old.txt"}).left_out);
}

// A folder on the way to a file is replaced by a link that leads out of the project. The undo must
// report that file as failed and write nothing through the link, while the call as a whole still
// succeeds.
TEST_F(UndoTurn, FollowsNoLinks) {
  write("docs/a.txt", "a\n");
  folder_.write("outside.txt", "outside\n");
  ASSERT_TRUE(fs::makeDir(folder_.folder(), "elsewhere", 0700));
  const TurnCheckpoint made = turn([&] { write("docs/a.txt", "b\n"); });
  remove("docs");
  ASSERT_TRUE(runtime::io().makeLink(folder_.path("elsewhere"), fs::here, project_ + "/docs"));
  // conflict() names docs/a.txt, as it no longer has its content. Agreeing to it takes the
  // question away, so that only the refusal to follow the link is left.
  const auto done = undo_or_redo("t", made, UndoMode::all, conflict(made));
  ASSERT_TRUE(done);
  EXPECT_THAT(done->failed, ElementsAre("docs/a.txt"));
  EXPECT_FALSE(fs::exists(folder_.folder(), "elsewhere/a.txt"));

  TurnCheckpoint forged = made;
  // A path that climbs out of the root must be refused as well, even when it comes from the turn's
  // own record.
  forged.changes.front().path = "../outside.txt";
  EXPECT_THAT(undo_or_redo("t", forged, UndoMode::all, conflict(forged))->failed,
              ElementsAre("../outside.txt"));
  EXPECT_EQ(folder_.read("outside.txt"), "outside\n");
}

// The task's folder lies inside a repository whose config names a program and whose attributes ask
// for conversion. Taking, undoing and redoing a turn must not run the program, must convert
// nothing, and must leave the index byte for byte as it was.
TEST_F(UndoTurn, LeavesTheUsersRepositoryAsItIs) {
  git({"init", "-q"});
  write("sub/tracked.txt", "1\n");
  git({"add", "-A"});
  git({"commit", "-q", "-m", "First"});
  write("sub/tracked.txt", "2\n");
  // What the repository names must not run, and what it converts stays as it is.
  write(".gitattributes", "* text eol=crlf filter=evil\n");
  // Once started, the script leaves the file `ran` outside the project as a trace.
  write("evil.sh", "#!/bin/sh\ntouch '" + folder_.path("ran") + "'\n");
  ASSERT_TRUE(native::setMode(*fs::openFile(fs::here, project_ + "/evil.sh"), 0755));
  for (const char* key : {"core.fsmonitor", "filter.evil.clean", "filter.evil.smudge"})
    git({"config", key, project_ + "/evil.sh"});
  write("no-hooks/post-index-change", read("evil.sh"));
  ASSERT_TRUE(native::setMode(*fs::openFile(fs::here, project_ + "/no-hooks/post-index-change"), 0755));
  (void)fs::deleteFile(folder_.folder(), "ran");
  // Read after the last git call of the set-up, to be compared at the end.
  const auto index = fs::readFile(fs::here, project_ + "/.git/index");

  // From here the task works in a subfolder. Recorded paths stay relative to the repository's top,
  // and beside.txt, which lies above the subfolder, isn't recorded.
  project_ += "/sub";
  const TurnCheckpoint made = turn([&] {
    // With the `text` attribute in force git would store this without the carriage return, and the
    // redo below would bring back other bytes.
    write("tracked.txt", "3\r\n");
    write("../beside.txt", "outside the task's folder\n");
  });
  EXPECT_THAT(changes(made), ElementsAre("M sub/tracked.txt"));
  change(made);
  EXPECT_EQ(read("tracked.txt"), "2\n");
  change(load_turns("t")->at(made.ord));
  EXPECT_EQ(read("tracked.txt"), "3\r\n");
  // project_ now ends in /sub, so the index is named from the test's own folder.
  EXPECT_EQ(*fs::readFile(fs::here, folder_.path("work/.git/index")), *index);
  EXPECT_FALSE(fs::exists(folder_.folder(), "ran"));
}

TEST_F(UndoTurn, SaysWhyATurnCantBeUndone) {
  const auto why = [&](const std::string& folder) {
    Capture capture;
    capture.open(folder, {});
    return capture.close({.folder = folder, .used_tools = true}).why;
  };
  EXPECT_EQ(why(folder_.path()), SkipReason::home) << "it holds the checkpoints";
  const std::string path = getenv("PATH");
  // This one folder has no git in it, so the lookup in Store::git fails before any process starts.
  setenv("PATH", folder_.path().c_str(), 1);
  EXPECT_EQ(why(project_), SkipReason::no_git);
  setenv("PATH", path.c_str(), 1);
  EXPECT_EQ(why(project_), SkipReason::no_git) << "it isn't tried again at every prompt";

  ASSERT_TRUE(fs::makeDir(folder_.folder(), "many", 0700));
  // 0 to 10000 makes 10001 files.
  for (int i = 0; i <= 10'000; i++) folder_.write("many/" + std::to_string(i), "");
  EXPECT_EQ(why(folder_.path("many")), SkipReason::too_large);

  // The prompt didn't wait: the agent may have begun.
  ASSERT_TRUE(fs::makeDir(folder_.folder(), "late", 0700));
  Capture late;
  late.give_up();
  late.open(folder_.path("late"), {});
  EXPECT_EQ(late.close({.folder = folder_.path("late"), .used_tools = true}).why, SkipReason::slow);
  // A name left below open/ would go on keeping objects for a turn that never came.
  EXPECT_THAT(Store::prepare(folder_.path("late"), {})->names("open"), IsEmpty());
}

// The turn made here and 50 more are 51; prune keeps 40, so the oldest, which is this one, is
// gone. Its undo must end with a message and leave the file as it is.
TEST_F(UndoTurn, OldTurnsGo) {
  const TurnCheckpoint made = turn([&] { write("old.txt", "1\n"); });
  const Store store = *Store::prepare(project_, {});
  EXPECT_THAT(store.names("open"), IsEmpty());
  // The names can all stand for one object, since names() lists the turns' folders and doesn't
  // look at what they hold.
  for (int i = 0; i < 50; i++)
    ASSERT_TRUE(store.write_ref("turn/" + new_turn_id() + "/after", made.changes[0].after->object));
  prune(store);
  EXPECT_EQ(store.names("turn").size(), 40);
  const auto done = undo_or_redo("t", made, UndoMode::check);
  ASSERT_FALSE(done);
  EXPECT_EQ(std::get<std::string>(done.error()), "The saved files for this turn have expired.");
  EXPECT_EQ(read("old.txt"), "1\n");
}

TEST_F(UndoTurn, ALargeStoreGivesUpTheOldestTurnsOnly) {
  // Noise hardly compresses, so each of the four turns adds about 300000 bytes to the store. The
  // default seed gives the same bytes in each run.
  std::minstd_rand random;
  std::vector<TurnCheckpoint> made;
  for (int i = 0; i < 4; i++) {
    std::string noise(300'000, ' ');
    std::ranges::generate(noise, [&] { return static_cast<char>(random() >> 8); });
    made.push_back(turn([&] { write("old.txt", noise); }));
  }
  const Store store = *Store::prepare(project_, {});
  // Dated back by two minutes, so that the objects don't look newly written when the store is
  // pruned.
  const auto earlier = std::filesystem::file_time_type::clock::now() - std::chrono::minutes(2);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(store.folder() + "/objects"))
    std::filesystem::last_write_time(entry, earlier);
  // An empty file is what is_damaged() looks for; pruning has to get past it.
  ASSERT_TRUE(fs::writeFile(fs::here, store.folder() + "/refs/tarv/open/" + new_turn_id(), ""))
      << "after a power failure";
  prune(store, 1050);
  EXPECT_THAT(store.names("turn"), ElementsAre(made[2].id, made[3].id));
  prune(store, 1);
  EXPECT_THAT(store.names("turn"), ElementsAre(made[3].id)) << "the newest one stays";
  // The turn that stayed must still have its objects, or change() reports a failure.
  change(made[3]);
}

// The store's index is cut to the four letters that open git's index format. The next turn must
// still be recorded in full and give no reason in `why`.
TEST_F(UndoTurn, ADamagedIndexIsMadeAnew) {
  turn([&] { write("old.txt", "1\n"); });
  const Store store = *Store::prepare(project_, {});
  ASSERT_TRUE(fs::writeFile(fs::here, store.folder() + "/index", "DIRC"));
  const TurnCheckpoint made = turn([&] { write("old.txt", "2\n"); });
  EXPECT_EQ(made.why, std::nullopt);
  EXPECT_THAT(changes(made), ElementsAre("M old.txt"));
}

// Stands in for a git whose answers are one object behind.
TEST_F(UndoTurn, TakesNoOtherObjectsContent) {
  // Prepared while the real git is in PATH, because setting up the store needs it.
  const Store store = *Store::prepare(project_, {});
  const std::string asked(40, 'a'), other(40, 'b');
  // The answers have the form of git's batch output: name, type and size, then the content. The
  // first request for `asked` is answered with `other`, the second with the right name but one
  // request late.
  write("bin/git", "#!/bin/sh\nread id; printf '" + other + " blob 5\\nwrong\\n'\n" + "read id; printf '" +
                       asked + " blob 4\\nlate\\n'\n");
  ASSERT_TRUE(native::setMode(*fs::openFile(fs::here, project_ + "/bin/git"), 0755));
  const std::string path = getenv("PATH");
  setenv("PATH", (project_ + "/bin:" + path).c_str(), 1);
  auto reader = ObjectReader::start(store);
  // Put back at once: the script is already running as the reader's process, and nothing else
  // should find it.
  setenv("PATH", path.c_str(), 1);
  ASSERT_TRUE(reader);
  EXPECT_EQ(reader->read(asked), std::nullopt);
  // The name is right this time, but after one mismatch the reader must give out nothing more.
  EXPECT_EQ(reader->read(asked), std::nullopt) << "nothing more can be trusted";
}

// Two cases in which there would be no way back: git is missing, or the turn has left the task's
// list. In both the undo must leave the file as it stands.
TEST_F(UndoTurn, ReplacesNothingThatItCouldNotBringAgain) {
  const TurnCheckpoint made = turn([&] { write("old.txt", "agent\n"); });
  const std::string path = getenv("PATH");
  setenv("PATH", folder_.path().c_str(), 1);
  const auto without_git = undo_or_redo("t", made, UndoMode::check);
  setenv("PATH", path.c_str(), 1);
  ASSERT_FALSE(without_git);
  EXPECT_EQ(std::get<std::string>(without_git.error()), "Undo needs Git, which is not installed.");

  write("old.txt", "the user's\n");
  // With the list empty save_turn() finds no entry to write to, so replace_edited() gives up
  // before it touches the file.
  ASSERT_TRUE(change_turns("t", [](Turns& turns) { turns.clear(); }));  // as the oldest ones go
  const auto done = undo_or_redo("t", made, UndoMode::all, conflict(made));
  ASSERT_TRUE(done);
  EXPECT_THAT(done->failed, ElementsAre("old.txt"));
  EXPECT_EQ(read("old.txt"), "the user's\n");
}

// While the list can't be parsed, loading and changing both fail and the file keeps its bytes;
// once it is whole again it loads as before. forget_task then removes the list and the turn's
// names in the store.
TEST_F(UndoTurn, AListThatCantBeReadStays) {
  turn([&] { write("old.txt", "1\n"); });
  const std::string list = "home/checkpoints/turns/t.json";
  const std::string before = folder_.read(list);
  // Without its last character the JSON array isn't closed.
  const std::string damaged = before.substr(0, before.size() - 1);
  folder_.write(list, damaged);
  EXPECT_FALSE(load_turns("t"));
  EXPECT_FALSE(change_turns("t", [](Turns& turns) { turns.clear(); }));
  EXPECT_EQ(folder_.read(list), damaged);
  folder_.write(list, before);
  EXPECT_EQ(load_turns("t")->size(), 1);
  forget_task("t");
  EXPECT_FALSE(fs::exists(folder_.folder(), list));
  EXPECT_THAT(Store::prepare(project_, {})->names("turn"), IsEmpty());
  // list_name() refuses this name, which would lead out of the folder of lists.
  EXPECT_FALSE(add_turn("../t", {}));
}

}  // namespace
}  // namespace tarv::checkpoints
