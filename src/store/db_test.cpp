/*
 * Exercises the store on real files in a temporary folder that stands in for the home folder. The
 * process's AppDb opens only at first use, so a test can lay out files beforehand, and close()
 * followed by another call acts as a restart. Some tests build a second AppDb on the same folder
 * to play another window or to watch a failed opening.
 */
#include "src/store/db.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/home.h"
#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"

namespace tarv::db {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Moves the clock three seconds on, past the 2000 ms that write waits between tries of the file.
struct LaterIo : Io {
  std::int64_t monotonic() override { return Io::monotonic() + 3'000'000'000; }
};

class Db : public testing::Test {
 protected:
  // Must come before the first use of app_db(), which takes its folder from here.
  Db() { home::setOverride(folder_.path()); }
  ~Db() override {
    // Closes the database while folder_ still exists: members are destroyed only after this body.
    close();
    home::setOverride("");
  }

  std::vector<std::string> files() {
    std::vector<std::string> names;
    const auto entries = fs::list(folder_.folder()).value();
    for (const auto& entry : entries) names.push_back(entry.name);
    return names;
  }

  TestFolder folder_;
};

TEST_F(Db, KeepsEverythingAcrossARestart) {
  // The number 1.50 and the key order b, a show that the JSON text comes back unchanged.
  const json::Value object = json::parse(R"({"b":1.50,"a":["x"]})").value();
  ASSERT_TRUE(set_pref("custom_theme", object));
  ASSERT_TRUE(put_in_list("pinned_threads", "one", true));
  ASSERT_TRUE(put_in_list("pinned_threads", "two", true));
  ASSERT_TRUE(put_in_list("pinned_threads", "one", false));
  ASSERT_TRUE(save_draft("/work", "hello"));
  ASSERT_TRUE(save_draft("/gone", "x"));
  // An empty text removes the draft saved just before.
  ASSERT_TRUE(save_draft("/gone", ""));
  ASSERT_TRUE(set_project_pinned("/work", true));
  ASSERT_TRUE(set_project_style("/work", "rocket", {}));
  // Icon and colour are set in separate calls after the pin, so each must leave the others alone.
  // This colour is above the signed 32-bit range and must survive the way through the table.
  ASSERT_TRUE(set_project_style("/work", {}, 0xff00aa11));
  ASSERT_TRUE(save_threads({{"a", "/work", "Old", 1}, {"c", "/work", "New", 5}, {"b", "/work", "New", 5}}));
  close();
  EXPECT_EQ(json::toText(*get_pref("custom_theme")), R"({"b":1.50,"a":["x"]})");
  EXPECT_THAT(pref_list("pinned_threads"), ElementsAre("two"));
  EXPECT_EQ(get_draft("/work"), "hello");
  EXPECT_EQ(get_draft("/gone"), std::nullopt);
  const Project project = project_style("/work");
  EXPECT_EQ(project.icon, "rocket");
  EXPECT_EQ(project.color, 0xff00aa11);
  EXPECT_TRUE(project.pinned);
  std::vector<std::string> ids;
  for (const ThreadRow& row : threads()) ids.push_back(row.id);
  // b and c share the time 5 and are ordered by id; a, at 1, is last.
  EXPECT_THAT(ids, ElementsAre("b", "c", "a"));
  EXPECT_EQ(app_db().take_problem(), std::nullopt);
}

TEST_F(Db, TakesOverTheOlderStateFileOnce) {
  // Holds values of wrong types on purpose: a number as icon, a negative colour and a project that
  // is no object. They must not spoil the entry for /a.
  folder_.write("app.json", R"({"onboarded":true,"language":"en","theme":"x",
    "projects":{"/a":{"icon":"cat","color":3},"/b":{"icon":5,"color":-1},"/c":7}})");
  EXPECT_EQ(get_pref("onboarded")->boolean(), true);
  EXPECT_EQ(preferences().text("language"), "en");
  EXPECT_EQ(get_pref("theme"), std::nullopt);
  EXPECT_EQ(project_style("/a").icon, "cat");
  EXPECT_EQ(project_style("/a").color, 3u);
  EXPECT_EQ(project_style("/b").icon, std::nullopt);
  close();
  // By now tarv.db exists, so a new app.json must not be taken over.
  folder_.write("app.json", R"({"notifications":false})");
  EXPECT_EQ(get_pref("notifications"), std::nullopt);
}

TEST_F(Db, TwoWindowsKeepEachOthersLists) {
  // Has its own connection and cache, as another process would.
  AppDb other(folder_.path());
  ASSERT_TRUE(put_in_list("worktrees", "mine", true));
  // Changes only the file: the cache of app_db() still lists just "mine", so the next call must
  // build on the file's value to keep "theirs".
  ASSERT_TRUE(other.write([](sqlite::Connection& connection) {
    return connection.run("UPDATE prefs SET value='[\"mine\",\"theirs\"]' WHERE key='worktrees'");
  }));
  ASSERT_TRUE(put_in_list("worktrees", "new", true));
  EXPECT_THAT(pref_list("worktrees"), ElementsAre("mine", "theirs", "new"));
}

TEST_F(Db, SkipsRowsThatCantBeRead) {
  ASSERT_TRUE(set_pref("sound", false));
  ASSERT_TRUE(app_db().write([](sqlite::Connection& connection) {
    // A bare dark is not JSON, so load skips that row; the numeric icon is read as text.
    return connection.runAll(
        "INSERT INTO prefs VALUES('theme', 'dark'); INSERT INTO projects(path, icon) VALUES('/a', 5);");
  }));
  close();
  EXPECT_EQ(get_pref("theme"), std::nullopt);
  EXPECT_EQ(preferences().flag("sound", true), false);
  EXPECT_EQ(project_style("/a").icon, "5");
}

TEST_F(Db, KeepsADamagedFileAndWhatItStillHolds) {
  ASSERT_TRUE(set_pref("sound", false));
  ASSERT_TRUE(save_draft("/work", "half a thought"));
  // About 150,000 bytes of values, so that the damage below hits part of the file and leaves the
  // rest readable.
  for (int i = 0; i < 300; ++i) ASSERT_TRUE(set_pref("filler" + std::to_string(i), std::string(500, 'x')));
  close();
  std::string bytes = folder_.read("tarv.db");
  ASSERT_GT(bytes.size(), 100'000u);
  // Overwrites 40,000 bytes, and leaves the start and the last 20,000 as they were.
  std::fill(bytes.end() - 60'000, bytes.end() - 20'000, '\xee');
  folder_.write("tarv.db", bytes);

  // This first use opens the file, finds the damage and copies the draft into a new one.
  EXPECT_EQ(get_draft("/work"), "half a thought");
  EXPECT_THAT(app_db().take_problem().value_or(""),
              HasSubstr("was damaged. Tarv kept it as tarv.db.damaged-"));
  EXPECT_THAT(files(), testing::Contains(HasSubstr("tarv.db.damaged-")));
  ASSERT_TRUE(set_pref("sound", true));
  close();
  // After the restart the replacement opens like any other file, with nothing to report.
  EXPECT_EQ(preferences().flag("sound", false), true);
  EXPECT_EQ(app_db().take_problem(), std::nullopt);
}

TEST_F(Db, BeginsAnewWhenTheFileIsNoDatabase) {
  folder_.write(
      "tarv.db",
      "something else entirely, longer than a header of SQLite would be ............................");
  EXPECT_EQ(get_pref("sound"), std::nullopt);
  EXPECT_THAT(app_db().take_problem().value_or(""), HasSubstr("was damaged"));
  ASSERT_TRUE(set_pref("sound", true));
}

TEST_F(Db, GoesOnInMemoryAndSavesOnceTheFileCanBeUsed) {
  // A folder in the file's place stands for any reason why it can't be opened.
  ASSERT_TRUE(fs::makeDir(folder_.folder(), "tarv.db"));
  AppDb db(folder_.path());
  EXPECT_THAT(db.take_problem().value_or(""), HasSubstr("kept in memory"));
  // The work captures a pointer, which is enough for literals: they still exist when it is
  // replayed.
  const auto store = [](const char* value) {
    return [value](sqlite::Connection& connection) {
      return connection.run("INSERT OR REPLACE INTO prefs VALUES('theme', ?1)", std::string_view(value));
    };
  };
  ASSERT_TRUE(db.write(store("1")));
  ASSERT_TRUE(fs::deleteTree(folder_.folder(), "tarv.db"));
  LaterIo later;
  const runtime::UseIo use(later);
  // An unrelated change sets off the new try, which replays the stored theme first.
  ASSERT_TRUE(db.write([](sqlite::Connection& connection) { return connection.run("DELETE FROM drafts"); }));
  // Read through the process's own AppDb, which opens the file only now: the value must have
  // reached the disk.
  EXPECT_EQ(get_pref("theme")->integer(), 1);
}

}  // namespace
}  // namespace tarv::db
