/*
 * Takes one subagent, c1, through several pieces of work and checks after each step which work ids
 * owedReports still names. The helpers commit changed session trees or save the running turn, and
 * the search then reads what this has left in the log. Opening the session again at the end covers
 * work that was cut off.
 */
#include "engine/sessions/owed_reports.h"

#include <gmock/gmock.h>

#include "engine/conversation/prompt_tags.h"
#include "engine/sessions/session.h"
#include "engine/sessions/session_tree.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

class OwedReportsTest : public StoreTest {
 protected:
  OwedReportsTest() {
    session_ = std::move(*Session::create(store_, {.workspace = "/srv/work", .host = SessionHost::ask}, {}));
    id_ = session_->id();
    EXPECT_TRUE(session_->saveStep(turn_));
  }

  // The first call adds c1 to the tree; later ones give the same node new work.
  void begin(const std::string& work, std::optional<std::string> replaces = {}) {
    SessionTreeStore tree(*session_);
    SessionTree now = *tree.snapshot();
    if (now.nodes.empty()) {
      now.nodes.push_back(
          {.id = "c1", .persistent = PersistentAgent{.agent = "reader"}, .report = ReportCadence::final});
    }
    now.nodes[0].active = AgentMessage{.id = work, .text = "Read", .replaces = std::move(replaces)};
    EXPECT_TRUE(tree.commit(now));
  }
  void end(const std::string& work) {
    SessionTreeStore tree(*session_);
    SessionTree now = *tree.snapshot();
    now.nodes[0].active.reset();
    now.nodes[0].lastWorkId = work;
    now.nodes[0].lastOutcome = ChildOutcome::ok;
    now.nodes[0].reportDue = true;
    EXPECT_TRUE(tree.commit(now));
  }
  void tell(const std::string& work) {
    // turn_ keeps its steering, so each save also carries the reports told before.
    turn_.turn.steering.push_back({.text = std::string(conversation::subagentReport) +
                                           R"({"child_id":"c1","work_id":")" + work + "\"}\n",
                                   .sender = Sender::child});
    EXPECT_TRUE(session_->saveStep(turn_));
  }
  std::string owed() {
    const auto reports = session_->owedReports();
    EXPECT_TRUE(reports);
    std::string works;
    for (const OwedReport& report : *reports) works += report.workId + " ";
    // Each id is followed by a space: "w1 " is one owed report, an empty string none.
    return works;
  }

  std::unique_ptr<Session> session_;
  std::string id_;
  RecoveryCheckpoint turn_{.user = {.text = "Ask the others"}};
};

TEST_F(OwedReportsTest, AreThoseThatNobodyHasRead) {
  EXPECT_EQ(owed(), "");
  begin("w1");
  EXPECT_EQ(owed(), "");
  end("w1");
  EXPECT_EQ(owed(), "w1 ");
  tell("w1");
  EXPECT_EQ(owed(), "");
  begin("w2");
  end("w2");
  begin("w3", "w2");  // does the same work instead
  // w3 has replaced w2, whose report is no longer owed, and is itself only open.
  EXPECT_EQ(owed(), "");

  // tarv is killed, and the session opened again.
  session_.reset();
  session_ = std::move(*Session::open(store_, id_, {.host = SessionHost::ask}));
  // The test never ends w3, so opening the session must have recorded its end for the report to be
  // owed.
  EXPECT_EQ(owed(), "w3 ");
}

}  // namespace
}  // namespace tarv::sessions
