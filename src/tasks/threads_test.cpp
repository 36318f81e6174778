/*
 * Tests the task list, the session logs and the title helpers against a home folder made for each
 * test. The fixture points home at its own temporary folder; the tests fill it with index entries,
 * preferences and logs, and read them back through the public functions. Groups are compared as
 * one line of text from show(), which makes order and nesting visible at once. The last test needs
 * no fixture and checks the labels for ages.
 */
#include "src/tasks/threads.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "src/store/db.h"
#include "src/tasks/session_log.h"
#include "src/tasks/titles.h"

namespace tarv::threads {
namespace {

using testing::ElementsAre;

class Threads : public testing::Test {
 protected:
  Threads() {
    // folder_ is a member and so exists before this body runs. Home has to point there before a
    // test touches the store.
    home::setOverride(folder_.path("home"));
    EXPECT_TRUE(fs::makePathRecursive(folder_.path("home/sessions/v2")));
    for (const char* name : {"home", "home/sessions", "home/sessions/v2"})
      EXPECT_TRUE(fs::makePrivate(*fs::openDir(folder_.folder(), name)));
  }
  // This body runs before folder_ is destroyed, so the database is closed while the folder is
  // still there.
  ~Threads() override {
    db::close();
    home::setOverride("");
  }

  // A failed ASSERT ends just this helper, not the test that called it.
  void log(const std::string& id, std::string_view lines) {
    ASSERT_TRUE(fs::makePathRecursive(folder_.path("home/sessions/v2/" + id)));
    folder_.write("home/sessions/v2/" + id + "/log.jsonl", lines);
  }
  // "project: title, title > child; ..."
  static std::string show(const std::vector<ProjectGroup>& groups) {
    std::string text;
    for (const ProjectGroup& group : groups) {
      text += group.name + ":";
      for (const ThreadEntry& thread : group.threads) {
        text += " " + thread.title;
        for (const ThreadEntry& child : thread.children) text += ">" + child.title;
      }
      text += ";";
    }
    return text;
  }

  TestFolder folder_;
};

// The id doubles as the title, so that show() names the entries.
ThreadEntry entry(std::string id, std::string folder, std::uint64_t updated,
                  std::optional<std::string> parent = {}) {
  return {
      .id = id, .title = id, .workspace = std::move(folder), .parent = std::move(parent), .updated = updated};
}

TEST_F(Threads, GroupsByProject) {
  // In seconds, while "new" is given in milliseconds. Both must sort on one scale: tree at t + 9,
  // new at t + 5, old at t.
  const std::uint64_t t = 1'700'000'000;
  ASSERT_TRUE(fs::makeDir(folder_.folder(), "empty"));
  project::remember_project(folder_.path("empty"));
  project::remember_project("/gone");
  db::set_project_pinned("/b", true).value();
  ASSERT_TRUE(db::set_pref("worktrees", json::parse(R"([{"project":"/a","root":"/trees/1"}])").value()));
  project::set_project_hidden("/hidden/", true);
  const auto groups = build_project_groups(
      {entry("old", "/a", t), entry("sub", "/a", t, "new"), entry("new", "/a//", (t + 5) * 1000),
       entry("tree", "/trees/1/x", t + 9), entry("lost", "/a", t, "nobody"), entry("pinned", "/b", t - 9),
       entry("secret", "/hidden", t)});
  // b leads by its pin, though its task is the oldest. "tree" gets to a through the worktree,
  // "lost" names a parent that isn't listed, and "/gone" is no folder.
  EXPECT_EQ(show(groups), "b: pinned;a: tree new>sub old;empty:;");
}

TEST_F(Threads, ListsTheEnginesSessionsAndTheirTitles) {
  const auto now = static_cast<std::uint64_t>(clock::nowMs());
  for (const char* id : {"one", "two"})
    ASSERT_TRUE(fs::makeDir(folder_.folder(), std::string("home/sessions/v2/") + id));
  ASSERT_EQ(problem_of(write_index_entry("one", "/a", "Fix the \"login\"", now, 1)), "");
  ASSERT_EQ(problem_of(write_index_entry("two", "/a", "You are Tarv, and", now, 1)), "");
  ASSERT_EQ(problem_of(write_index_entry("gone", "/a", "No folder", now, 1)), "");
  // "two" is left out for the start of its title, "gone" for want of a folder.
  EXPECT_EQ(show(parse_index_records()), "a: Fix the \"login\";");
  // Reads the rows that the call above saved, so the order of the two matters.
  EXPECT_EQ(show(read_cached_threads()), "a: Fix the \"login\";");
}

TEST_F(Threads, ReadsConversationsFromTheirLogs) {
  std::string lines =
      R"({"kind":"item","type":"user","data":{"text":"<system-reminder>x</system-reminder>\nhi"}})"
      "\n";
  lines += R"({"kind":"item","type":"tool_result","data":{"text":"Needle"}})"
           "\n";
  lines += R"({"kind":"item","type":"assistant","data":{"text":"Größe \"x\""}})"
           "\n";
  lines += R"({"kind":"item","type":"user","data":{"text":"please fix the login page"}})"
           "\n";
  // Ends in an unfinished record, which must not spoil the lines before it.
  log("one", lines + R"({"kind":"item","type":"assist)");
  std::vector<std::string> texts;
  for (const LoggedMessage& message : load_transcript_tail("one"))
    texts.push_back((message.from_user ? "U " : "A ") + message.text);
  EXPECT_THAT(texts, ElementsAre("U hi", "A Größe \"x\"", "U please fix the login page"));
  EXPECT_THAT(load_transcript_tail("../home"), testing::IsEmpty());

  log("two", R"({"type":"user","data":{"text":"hello"}})"
             "\n");
  // Folding evens out letter case but doesn't make "ß" of "SS".
  EXPECT_THAT(search_session_logs("GRÖSSE \"X"), testing::IsEmpty());
  EXPECT_THAT(search_session_logs("GRÖßE \"X"), ElementsAre("one"));
  // The word is in the log, but in a tool's result.
  EXPECT_THAT(search_session_logs("needle"), testing::IsEmpty());

  // A placeholder gives way to the log, where "hi" is passed over as a greeting.
  EXPECT_EQ(resolve_title("one", "Untitled session", 1), "Fix the login page");
  EXPECT_EQ(resolve_title("two", "", 1), "Quick chat");
  // Without a log the last five characters of the id have to do.
  EXPECT_EQ(resolve_title("3/456789", " ", 1), "Session · 56789");
  EXPECT_EQ(resolve_title("one", "Can you hear me", 1), "Can you hear me") << "the user's own title";
}

TEST(Titles, Ages) {
  const std::uint64_t now = static_cast<std::uint64_t>(clock::nowMs()) / 1000;
  const std::pair<std::uint64_t, const char*> cases[] = {
      {5, "now"}, {3660, "1h"}, {2 * 86400, "2d"}, {40 * 86400, "1mo"}, {400 * 86400, "1y"}};
  for (const auto& [age, label] : cases) {
    EXPECT_EQ(relative_time(now - age), label);
    // The same moment in nanoseconds must give the same label.
    EXPECT_EQ(relative_time((now - age) * 1'000'000'000), label);
  }
  EXPECT_EQ(relative_time(0), "");
}

}  // namespace
}  // namespace tarv::threads
