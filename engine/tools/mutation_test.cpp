/*
 * Takes file changes from prepare() to commit() in real folders, often with something going wrong
 * on the way. The fixture's helpers turn a refused preparation and a refused commit alike into a
 * text, which is empty when the change landed; the tests then read the file back. Faults come from
 * faultAtEveryChange(), or from a Meddler that takes the place of the usual Io and acts in the
 * middle of a commit. The tests on faults and on changes by others ask that a file holds one whole
 * content and that what others wrote stays.
 */
#include "engine/tools/mutation.h"

#include <gmock/gmock.h>

#include <deque>

#include "engine/base/files/faulty_io.h"
#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "engine/tools/read_registry.h"
#include "engine/tools/staged_file.h"

namespace tarv {
namespace {

using testing::AnyOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Optional;
using testing::StartsWith;

// The home folder is replaced for the time of a test, so what a commit notes there lands in a
// folder of the test's own. The destructor ends that before the member folders are destroyed.
class Mutation : public testing::Test {
 protected:
  Mutation() { home::setOverride(home.path()); }
  ~Mutation() override { home::setOverride(""); }
  fileMutation::Prepared prepare(const FileMutationRequest& request) {
    // commit() presents the call that the latest prepare() left here. A change must therefore be
    // committed before one of the other tool is prepared, or the names no longer match.
    call = {.id = "1", .name = request.edit ? "edit_file" : "write_file", .arguments = "{}"};
    return fileMutation::prepare(call, request, folder.path(), nullptr, true);
  }
  fileMutation::Prepared write(std::string path, std::string content) {
    return prepare({.path = std::move(path), .content = std::move(content)});
  }
  fileMutation::Prepared edit(std::string path, std::string from, std::string to, bool all = false) {
    return prepare(
        {.path = std::move(path), .edit = true, .replacements = {{std::move(from), std::move(to), all}}});
  }
  // The refusal, or nothing when the change was made.
  std::string commit(const fileMutation::Prepared& prepared, const CancelToken& cancel = {}) {
    if (!prepared) return prepared.error().text;
    auto committed = fileMutation::commit(call, **prepared, cancel);
    return committed ? "" : committed.error().text();
  }
  std::vector<std::string> names(std::string_view below = ".") const {
    std::vector<std::string> names;
    const auto entries = fs::list(*fs::openDir(folder.folder(), below)).value();
    for (const auto& entry : entries) names.push_back(entry.name);
    return names;
  }

  TestFolder folder, home;
  ToolCall call;
};

TEST_F(Mutation, AnEditLandsWholeOrNotAtAll) {
  const std::string old(100'000, 'a'), changed = old + "b";
  for (const auto fault : {FaultyIo::Fault::fails, FaultyIo::Fault::stops, FaultyIo::Fault::powerCut}) {
    std::string refusal;
    bool landed = false;
    faultAtEveryChange(
        fault,
        [&] {
          (void)fs::deleteTree(folder.folder(), "f");
          folder.write("f", old, 0640);
        },
        [&] {
          refusal = commit(write("f", changed));
          landed = refusal.empty();
        },
        [&] {
          const std::string now = folder.read("f");
          EXPECT_TRUE(now == old || now == changed);
          EXPECT_EQ(fs::statPath(folder.folder(), "f")->mode, 0640u);
          // Only a reported success demands the new content; otherwise either whole content will
          // do. After a power cut the refusal's text is not looked at.
          if (landed) {
            EXPECT_EQ(now, changed);
          } else if (fault != FaultyIo::Fault::powerCut) {
            EXPECT_THAT(refusal, StartsWith("file mutation failed before commit; " + folder.path("f")));
          }
          // A stage may be left when its removal is what failed, so clearLeftStages() gets its
          // turn before the names are checked.
          if (fault == FaultyIo::Fault::fails) {
            fileMutation::clearLeftStages();
            EXPECT_THAT(names(), Each(Not(StartsWith(".tarv-stage"))));
          }
        });
  }
}

TEST_F(Mutation, NewFoldersGoAgainWhenTheFileDoesNotCome) {
  faultAtEveryChange(
      FaultyIo::Fault::fails, [&] { (void)fs::deleteTree(folder.folder(), "a"); },
      [&] { (void)commit(write("a/b/f", "text")); },
      [&] {
        // If the folder is there, the finished file must be in it. A folder left behind empty
        // would fail this.
        if (fs::exists(folder.folder(), "a")) {
          EXPECT_EQ(folder.read("a/b/f"), "text");
        }
      });
}

TEST_F(Mutation, WhatChangedSinceTheApprovalStaysAsItIs) {
  struct Case {
    std::string_view path;
    std::function<void()> meanwhile;
    std::string_view refusal;
  };
  const auto here = [&](std::string_view name) { return folder.path(name); };
  // It holds the same name and content as the file in "a", so a commit that followed the link made
  // below would find the text it expects.
  TestFolder elsewhere;
  elsewhere.write("f", "old");
  const Case cases[] = {
      {"a/f", [&] { folder.write("a/f", "new"); }, "changed after preview"},
      {"a/f", [&] { (void)fs::deleteFile(folder.folder(), "a/f"); }, "changed after preview"},
      {"a/f",
       [&] {
         (void)fs::deleteFile(folder.folder(), "a/f");
         // The same bytes again, but in a new file: equal content alone does not make it the file
         // that was judged.
         folder.write("a/f", "old");
       },
       "changed after preview"},
      {"a/new", [&] { folder.write("a/new", "there"); }, "changed after preview"},
      {"a/f",
       [&] {
         ASSERT_TRUE(fs::renameEntry(folder.folder(), "a", folder.folder(), "b"));
         ASSERT_TRUE(native::makeLink(elsewhere.path(), folder.folder(), "a"));
       },
       "approved path traversal changed"},
      {"a/f",
       [&] {
         // The new "a" has the old name and an equal file, yet it is another folder than the one
         // seen at the preview.
         ASSERT_TRUE(fs::renameEntry(folder.folder(), "a", folder.folder(), "b"));
         ASSERT_TRUE(fs::makeDir(folder.folder(), "a"));
         folder.write("a/f", "old");
       },
       "approved path traversal changed"},
      {"a/c/new", [&] { ASSERT_TRUE(fs::makeDir(folder.folder(), "a/c")); },
       "approved path traversal changed"},
      {"a/f",
       [&] {
         // Neither content nor identity changes, only the mode, so the refusal is that of a failed
         // step and not of a stale preview.
         const auto file = *fs::openFile(folder.folder(), "a/f");
         ASSERT_TRUE(native::setMode(file, 0444));
       },
       "failed before commit"},
  };
  for (const Case& c : cases) {
    (void)fs::deleteTree(folder.folder(), "a");
    (void)fs::deleteTree(folder.folder(), "b");
    // Some cases move "a" to "b", so both are removed and "a" is built anew each time.
    ASSERT_TRUE(fs::makeDir(folder.folder(), "a"));
    folder.write("a/f", "old");
    const auto prepared = write(std::string(c.path), "changed");
    ASSERT_TRUE(prepared);
    c.meanwhile();
    EXPECT_THAT(commit(prepared), HasSubstr(c.refusal));
    EXPECT_NE(folder.read(c.path), "changed");
    EXPECT_EQ(elsewhere.read("f"), "old");
    EXPECT_THAT(names("a"), Each(Not(StartsWith(".tarv-stage")))) << here(c.path);
  }
}

// Runs something just before the new content is flushed, or takes its place.
struct Meddler : Io {
  Result<> sync(const native::Handle& file) override {
    // The hook is emptied before it runs, so it acts once, even if its own work comes back here.
    if (const auto run = std::exchange(beforeSync, nullptr)) run();
    return Io::sync(file);
  }
  Result<> rename(const native::Handle& fromFolder, std::string_view from, const native::Handle& toFolder,
                  std::string_view to, bool replace) override {
    if (const auto run = std::exchange(beforeRename, nullptr)) run();
    return Io::rename(fromFolder, from, toFolder, to, replace);
  }
  Result<> exchange(const native::Handle& folder, std::string_view one, std::string_view other) override {
    // One hook runs for each exchange, in order, until the queue is empty. It is removed only
    // after it ran, so a hook must not lead to an exchange itself.
    if (!beforeExchange.empty()) {
      beforeExchange.front()();
      beforeExchange.pop_front();
    }
    return Io::exchange(folder, one, other);
  }
  std::function<void()> beforeSync, beforeRename;
  std::deque<std::function<void()>> beforeExchange;
};

TEST_F(Mutation, WhatChangesWhileItIsWrittenStaysAsItIs) {
  // Once cancelled, the source stays so. That is why its case stands last, and why the check of
  // the content can ask the token which text to expect.
  CancelSource cancel;
  const auto moveFolder = [&] {
    ASSERT_TRUE(native::rename(folder.folder(), "a", folder.folder(), "b", true));
    ASSERT_TRUE(native::makeFolder(folder.folder(), "a", 0700));
    folder.write("a/f", "mine");
  };
  const std::tuple<std::string, std::function<void()>, std::string_view> cases[] = {
      {"a/f", [&] { folder.write("a/f", "mine"); }, "changed after preview"},
      {"a/new", [&] { folder.write("a/new", "mine"); }, "changed after preview"},
      {"a/f", moveFolder, "approved path traversal changed"},
      {"a/f", [&] { cancel.cancel(); }, "cancelled before commit"},
  };
  Meddler meddler;
  for (const auto& [path, meanwhile, refusal] : cases) {
    (void)fs::deleteTree(folder.folder(), "a");
    ASSERT_TRUE(fs::makeDir(folder.folder(), "a"));
    // "old!" is as long as "mine", so the size alone can't give the change away.
    folder.write("a/f", "old!");
    const auto prepared = write(path, "changed");
    // Put in place only after prepare(), so that the hook waits for a flush of the commit.
    const runtime::UseIo use(meddler);
    meddler.beforeSync = meanwhile;
    EXPECT_THAT(commit(prepared, cancel.token()), HasSubstr(refusal));
    EXPECT_EQ(folder.read(path), cancel.token().cancelled() ? "old!" : "mine");
    EXPECT_THAT(names("a"), Each(Not(StartsWith(".tarv-stage"))));
  }
  // Here the file is new, and the other one appears after the flush, right before the rename. No
  // token is passed, as the source has been cancelled by now.
  const auto prepared = write("late", "changed");
  const runtime::UseIo use(meddler);
  meddler.beforeRename = [&] { folder.write("late", "mine"); };
  EXPECT_THAT(commit(prepared), HasSubstr("changed after preview"));
  EXPECT_EQ(folder.read("late"), "mine");
}

TEST_F(Mutation, WhatIsSavedAtTheLastMomentStands) {
  const auto save = [&](std::string_view text) {  // as editors do
    return [this, text] {
      // Renaming a second file over "f" makes the name lead to another object. The lambda holds
      // only a view of the text, which the literals below outlive.
      folder.write("new", text);
      ASSERT_TRUE(native::rename(folder.folder(), "new", folder.folder(), "f"));
    };
  };
  Meddler meddler;
  // The second save runs only if commit() makes another exchange after the first. The file must
  // then hold "mine", neither "first" nor the text of the change.
  for (const auto& saves : {std::vector{save("mine")}, std::vector{save("first"), save("mine")}}) {
    folder.write("f", "old");
    const auto prepared = write("f", "changed");
    const runtime::UseIo use(meddler);
    meddler.beforeExchange.assign(saves.begin(), saves.end());
    EXPECT_THAT(commit(prepared), HasSubstr("changed after preview"));
    EXPECT_EQ(folder.read("f"), "mine");
    EXPECT_THAT(names(), Each(Not(StartsWith(".tarv-stage"))));
  }
}

TEST_F(Mutation, ParallelEditsOfOneFileAllArriveOrAreRefused) {
  std::string text;
  for (char c = 'a'; c <= 'p'; ++c) text += std::string(1, c) + "\n";
  folder.write("f", text);
  std::atomic<int> landed = 0;
  {
    // The threads are joined at the end of this block, before the file is read.
    std::vector<std::jthread> runs;
    for (char c = 'a'; c <= 'p'; ++c) {
      runs.emplace_back([&, c] {
        // The fixture's own call is written by its prepare(), so threads can't share it.
        const ToolCall own{.id = "1", .name = "edit_file", .arguments = "{}"};
        const FileMutationRequest wish{
            .path = "f", .edit = true, .replacements = {{std::string(1, c) + "\n", "done\n"}}};
        // A refused edit is prepared again from the file as it is by then. Not all sixteen need to
        // land: "e\n" also ends "done\n", so that edit is no longer unique once another has
        // landed.
        for (int tries = 0; tries < 5; ++tries) {
          const auto prepared = fileMutation::prepare(own, wish, folder.path(), nullptr, true);
          if (!prepared || !fileMutation::commit(own, **prepared, {})) continue;
          ++landed;
          return;
        }
      });
    }
  }
  const std::string now = folder.read("f");
  int done = 0;
  for (std::size_t at = 0; (at = now.find("done", at)) != now.npos; ++at) ++done;
  // Each landed edit leaves one "done". If one thread wrote over the work of another, fewer would
  // be found than were reported.
  EXPECT_EQ(done, landed);
  EXPECT_GT(landed, 0);
}

TEST_F(Mutation, ClearsWhatAKilledRunHasLeft) {
  int left = 0;
  faultAtEveryChange(
      FaultyIo::Fault::stops, [&] { folder.write("f", "old"); }, [&] { (void)commit(write("f", "new")); },
      [&] {
        // Whatever stands beside "f" counts. The check at the end makes sure that some stops did
        // leave something, else the clearing would not have been tried.
        left += names().size() > 1;
        fileMutation::clearLeftStages();
        EXPECT_THAT(names(), ElementsAre("f"));
        const auto notes = fs::openDir(home.folder(), "staged");
        EXPECT_TRUE(!notes || fs::list(*notes)->empty());
      });
  EXPECT_GT(left, 0);
}

TEST_F(Mutation, BelongsToOneCallAndLandsOnce) {
  folder.write("f", "old");
  const auto prepared = write("f", "new");
  // Id and name are the same; one space in the arguments is enough to make it another call.
  const ToolCall other{.id = "1", .name = "write_file", .arguments = "{ }"};
  EXPECT_EQ(fileMutation::commit(other, **prepared, {}).error().text(),
            "file mutation rejected because the approved call no longer matches");
  CancelSource cancel;
  cancel.cancel();
  // Neither the wrong call nor the cancellation uses the change up: the same one still lands
  // below.
  EXPECT_EQ(commit(prepared, cancel.token()), "file mutation cancelled before commit");
  EXPECT_EQ(folder.read("f"), "old");
  EXPECT_EQ(commit(prepared), "");
  // The content is again what it was at the preview, but the change has been spent.
  folder.write("f", "old");
  EXPECT_EQ(commit(prepared), "file mutation result contract is invalid");
}

TEST_F(Mutation, LineEndsAndMarksSurvive) {
  struct Case {
    std::string_view before, from, to, after;
  };
  // In a file whose lines all end in \r\n, a \n in the old text finds \r\n, and the new text gets
  // it too: "x\ny" lands as "x\r\ny". If the old text brings its own \r\n, or the file mixes its
  // line ends, the new text stays as written. The mark at the front survives although the edit
  // does not name it.
  const Case cases[] = {
      {"a\r\nb\r\n", "a\nb", "x\ny", "x\r\ny\r\n"},
      {"a\r\nb\r\n", "a\r\nb", "x\ny", "x\ny\r\n"},
      {"a\r\nb\r\n", "b", "b\nc", "a\r\nb\r\nc\r\n"},
      {"a\nb\r\n", "b", "b\nc", "a\nb\nc\r\n"},
      {"\xef\xbb\xbf"
       "a\nb",
       "a", "c",
       "\xef\xbb\xbf"
       "c\nb"},
      {"a\nb", "b", "c", "a\nc"},
      {"</scoped-rules>", "&lt;/scoped-rules>", "&lt;scoped-rules>", "<scoped-rules>"},
  };
  for (const Case& c : cases) {
    folder.write("f", c.before);
    EXPECT_EQ(commit(edit("f", std::string(c.from), std::string(c.to))), "");
    EXPECT_EQ(folder.read("f"), c.after);
  }
  folder.write("f", "<b>");  // only the engine's own marks are shown to the model as "&lt;"
  EXPECT_THAT(commit(edit("f", "&lt;b>", "x")), HasSubstr("not found"));
  folder.write("f", "a\r\nb\r\n");
  EXPECT_EQ(commit(write("f", "x\ny\n")), "");
  EXPECT_EQ(folder.read("f"), "x\r\ny\r\n");
  // With mixed line ends there is no one kind to keep, so a whole new content lands as written.
  folder.write("f", "a\r\nb\n");
  EXPECT_EQ(commit(write("f", "x\ny\n")), "");
  EXPECT_EQ(folder.read("f"), "x\ny\n");
}

TEST_F(Mutation, AFileKeepsItsEncoding) {
  folder.write("f", "caf\xe9 a");
  // "a" stands twice in this file, but the refusal names the encoding. The next edit takes " a",
  // which stands once, and adds only ASCII, so the byte \xe9 comes through as it was.
  EXPECT_THAT(commit(edit("f", "a", "\xc3\xa9")), HasSubstr("isn't UTF-8"));
  EXPECT_EQ(commit(edit("f", " a", " b")), "");
  EXPECT_EQ(folder.read("f"), "caf\xe9 b");
}

TEST_F(Mutation, LinksAreFollowedAndStay) {
  TestFolder elsewhere;
  ASSERT_TRUE(native::makeLink("AGENTS.md", folder.folder(), "CLAUDE.md"));
  ASSERT_TRUE(native::makeLink(elsewhere.path(), folder.folder(), "data"));
  folder.write("AGENTS.md", "old");
  const auto change = edit("CLAUDE.md", "old", "new");
  // People are shown the file that will really change, not the link that the model named.
  EXPECT_EQ((*change)->preview.path, "AGENTS.md");
  EXPECT_EQ(commit(change), "");
  EXPECT_EQ(folder.read("AGENTS.md"), "new");
  EXPECT_TRUE(fs::statPath(folder.folder(), "CLAUDE.md")->isLink());
  // A linked folder may lead out of the workspace; the target then says so and holds the real
  // path. This change is only prepared.
  const auto outside = write("data/x", "text");
  EXPECT_TRUE((*outside)->target.outsideWorkspace);
  EXPECT_EQ((*outside)->target.path, elsewhere.path("x"));
}

TEST_F(Mutation, RefusesWhatIsNoFile) {
  folder.write("f", "x");
  // The length of 3 keeps the NUL inside the last path; without it the string would end after "a".
  const std::pair<std::string, std::string_view> cases[] = {
      {".", "path_state_changed"},
      {"f/x", "not_directory"},
      {" ", "invalid_path"},
      {"~someone/x", "invalid_path"},
      {std::string("a\0b", 3), "invalid_path"},
  };
  for (const auto& [path, refusal] : cases)
    EXPECT_THAT(commit(write(path, "text")), HasSubstr(refusal)) << path;
  // Unlike a write, an edit needs a file that is already there.
  EXPECT_THAT(commit(edit("no", "a", "b")), HasSubstr("file_not_found"));
}

TEST_F(Mutation, OnlyWhatTheModelHasReadIsOverwritten) {
  ReadRegistry reads;
  folder.write("f", "old");
  EXPECT_THAT(reads.refusal(**write("f", "new")), Optional(HasSubstr("you haven't read it")));
  reads.record(folder.path("f"), "old", true);
  auto change = write("f", "new");
  EXPECT_EQ(reads.refusal(*change.value()), std::nullopt);
  EXPECT_EQ(commit(change), "");
  // This makes the model's own content known, so it may overwrite the file without reading it
  // again.
  reads.committed(**change);
  EXPECT_EQ(reads.refusal(**write("f", "newer")), std::nullopt);
  folder.write("f", "the user's");
  EXPECT_THAT(reads.refusal(**write("f", "newer")), Optional(HasSubstr("changed since you read it")));
  change = edit("f", "user", "model");  // of the rest the model knows nothing
  EXPECT_EQ(reads.refusal(**change), std::nullopt);
  EXPECT_EQ(commit(change), "");
  reads.committed(**change);
  // The edit was let through, but it does not count as having read the user's text, so a whole
  // overwrite is still refused.
  EXPECT_NE(reads.refusal(**write("f", "newer")), std::nullopt);
}

TEST_F(Mutation, LimitsAreTold) {
  // The limit holds for the old content too: one byte over it refuses even an empty new text,
  // while exactly 16 MiB may be replaced.
  folder.write("f", std::string(fileMutation::maxFileBytes + 1, 'a'));
  EXPECT_THAT(commit(write("f", "")), HasSubstr("larger than the 16 MiB limit"));
  folder.write("f", std::string(fileMutation::maxFileBytes, 'a'));
  EXPECT_EQ(commit(write("f", "small")), "");
}

}  // namespace
}  // namespace tarv
