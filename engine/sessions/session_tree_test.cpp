/*
 * Checks that a tree of subagents survives the way through the session's log, and that commits
 * which would lose work are refused. The fixture keeps one session with a SessionTreeStore on top;
 * a new store on the same session has no cache and must read the records, while reopen also
 * replaces the session, as after a crash. The ChildData tests need no session: they check the
 * texts inside the records, how these are shortened to fit and which forms are accepted.
 */
#include "engine/sessions/session_tree.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/sessions/child_data.h"
#include "engine/sessions/session.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

using testing::HasSubstr;
using testing::Not;

class SessionTreeTest : public StoreTest {
 protected:
  SessionTreeTest() {
    auto created = Session::create(store_, {.workspace = "/srv/work", .host = SessionHost::ask}, {});
    session_ = std::move(*created);
    id_ = session_->id();
    EXPECT_TRUE(session_->saveStep({.user = {.text = "Ask the others"}}));
    tree_.emplace(*session_);
  }
  // Opens the session again, as after a crash.
  void reopen() {
    // The store refers to the session, so it goes first. The session is dropped without close(),
    // which leaves its work open in the log.
    tree_.reset();
    session_.reset();
    auto opened = Session::open(store_, id_, {.host = SessionHost::ask});
    ASSERT_TRUE(opened);
    session_ = std::move(*opened);
    tree_.emplace(*session_);
  }
  SessionTree now() {
    auto tree = tree_->snapshot();
    // On failure the test is marked as failed and goes on with an empty tree, where nodes.at(0)
    // throws instead of reading past the end.
    EXPECT_TRUE(tree);
    return tree.value_or(SessionTree());
  }
  std::string log() { return read(id_ + "/log.jsonl"); }

  std::unique_ptr<Session> session_;
  std::string id_;
  std::optional<SessionTreeStore> tree_;
};

AgentMessage work(std::string id) {
  // The text starts with a blank line and has spaces around its first real line, so that its
  // summary, "Run the tests", differs from it.
  AgentMessage work{.id = std::move(id), .receiver = "tester", .text = "\n Run the tests \nand fix them"};
  work.fingerprint.fill(0xab);
  work.permissionMode = PermissionMode::fullAccess;
  work.rootUserMessages = {"Make it green"};
  work.rootUserEvidenceComplete = true;
  return work;
}

SessionTreeNode child(std::string id) {
  return {.id = std::move(id),
          .persistent = PersistentAgent{"tester", "Be brief"},
          .phase = ChildPhase::running,
          .report = ReportCadence::final,
          .startedWith = StartedWith{.from = StartedFrom::mod, .mod = "qa", .tools = {{"read_file"}}},
          .active = work("w1"),
          .workGeneration = 1};
}

// Moves the active work into the fields about the last one, as a commit demands of work that has
// ended. The caller still has to commit the tree.
void end(SessionTreeNode& node, ChildOutcome outcome, std::optional<std::string> failure = std::nullopt) {
  node.lastWorkId = node.active->id;
  node.lastRequestFingerprint = node.active->fingerprint;
  node.lastOutcome = outcome;
  node.lastFailure = std::move(failure);
  node.active.reset();
  node.phase = ChildPhase::idle;
}

TEST_F(SessionTreeTest, KeepsWhatASubagentWorksOn) {
  SessionTree tree = now();
  tree.nodes = {child("c1")};
  ASSERT_TRUE(tree_->commit(tree));
  // A new store without a cache: what follows is read from the session's records, not from the
  // tree just committed.
  tree_.emplace(*session_);
  SessionTreeNode node = now().nodes.at(0);
  // Only these are not in the log.
  AgentMessage expected = work("w1");
  expected.text = "Run the tests";
  SessionTreeNode stored = child("c1");
  stored.persistent->instructions.clear();
  stored.summary = expected.text;
  stored.active = expected;
  EXPECT_EQ(node, stored);

  reopen();
  node = now().nodes.at(0);
  // Nobody ended the work before the session was opened again, so it counts as interrupted.
  // Somebody waits for its report and hasn't heard of it, hence reportDue.
  EXPECT_EQ(node.phase, ChildPhase::interrupted);
  EXPECT_EQ(node.lastWorkId, "w1");
  EXPECT_EQ(node.lastRequestFingerprint, expected.fingerprint);
  EXPECT_EQ(node.reportDue, true);
}

TEST_F(SessionTreeTest, RecordsEndsBeforeTheNextBeginning) {
  SessionTree tree = now();
  tree.nodes = {child("c1")};
  ASSERT_TRUE(tree_->commit(tree));
  SessionTreeNode& node = tree.nodes[0];
  end(node, ChildOutcome::failed, "no tests");
  // One commit both ends w1 and begins w2. The end has to be in the log first, which the positions
  // compared below show.
  node.active = work("w2");
  ASSERT_TRUE(tree_->commit(tree));
  EXPECT_THAT(log(), HasSubstr(R"("work_id":"w1","outcome":"failed","data":{"failure":"no tests"})"));
  EXPECT_LT(log().find(R"("outcome":"failed")"), log().find(R"("work_id":"w2")"));

  end(node, ChildOutcome::interrupted);
  ASSERT_TRUE(tree_->commit(tree));
  // Nothing was set on the node but the outcome. The explicit false keeps a reader from taking
  // this end for one that still has to be reported.
  EXPECT_THAT(log(), HasSubstr(R"("outcome":"interrupted","data":{"report":false})"));

  // Closed while it has nothing to do.
  node.phase = ChildPhase::finished;
  node.closedBy = Sender::user;
  // No work is active, so the close is written as one more beginning and end of w2. After
  // reopening, the phase and who closed it must come from that.
  ASSERT_TRUE(tree_->commit(tree));
  reopen();
  EXPECT_EQ(now().nodes.at(0).phase, ChildPhase::finished);
  EXPECT_EQ(now().nodes.at(0).closedBy, Sender::user);
}

TEST_F(SessionTreeTest, RefusesToLoseWork) {
  SessionTree tree = now();
  tree.nodes = {child("c1")};
  ASSERT_TRUE(tree_->commit(tree));
  std::string before = log();

  SessionTree without{.parentId = id_};
  EXPECT_EQ(tree_->commit(without), fail(Error::InvalidState));
  SessionTree dropped = tree;
  // The work is gone, but lastWorkId doesn't say that it ended.
  dropped.nodes[0].active.reset();
  EXPECT_EQ(tree_->commit(dropped), fail(Error::InvalidState));
  SessionTree lost = tree;
  // Here the work did end, but with an outcome that no run can report.
  end(lost.nodes[0], ChildOutcome::lost);
  EXPECT_EQ(tree_->commit(lost), fail(Error::InvalidState));
  SessionTree foreign = tree;
  foreign.parentId = "another";
  EXPECT_EQ(tree_->commit(foreign), fail(Error::InvalidParentId));
  // None of the four refused commits wrote a record, and the cached tree still has its active
  // work.
  EXPECT_EQ(log(), before);
  EXPECT_TRUE(now().nodes.at(0).active);
}

TEST_F(SessionTreeTest, LeavesOutWhatItCannotRead) {
  // Three degrees of damage: c1 has no object at all, c2 has a readable name but a bad
  // fingerprint, and c3 has no data, which is allowed. So one node remains and two children are
  // unreadable, the second with its name.
  ASSERT_TRUE(session_->recordChildren({ChildSpawned{"c1", "w1", "[]"},
                                        ChildSpawned{"c2", "w2", R"({"agent":"tester","fingerprint":"?"})"},
                                        ChildSpawned{"c3", "w3", std::nullopt}}));
  EXPECT_EQ(now().nodes.size(), 1u);
  auto unreadable = tree_->takeUnreadable();
  ASSERT_EQ(unreadable.size(), 2u);
  EXPECT_EQ(unreadable[0].agent, std::nullopt);
  EXPECT_EQ(unreadable[1].agent, "tester");
  EXPECT_TRUE(tree_->takeUnreadable().empty());
}

TEST(ChildData, CutsWhatTheRootUserSaidFirst) {
  SessionTreeNode node = child("c1");
  // 200 messages of 100 bytes are 20,000 bytes, far more than the 4096 that the data may have. The
  // messages are left out altogether, and the evidence no longer counts as complete, although
  // work() said so.
  node.active->rootUserMessages.assign(200, std::string(100, 'x'));
  std::string data = writeSpawnData(node);
  EXPECT_LE(data.size(), 4096u);
  EXPECT_THAT(data, HasSubstr(R"("root_user_evidence_complete":false,"started_with":{"v":1,"from":"mod")"));
  EXPECT_THAT(data, Not(HasSubstr("xxx")));
  // This text nearly fills the limit by itself. It must give way too, but the id of the replaced
  // work has to stay.
  node.active->rootUserIntentContext = std::string(4000, 'y');
  node.active->replaces = "w0";
  data = writeSpawnData(node);
  EXPECT_LE(data.size(), 4096u);
  EXPECT_EQ(readSpawnData(data, "c1")->work.replaces, "w0");
}

TEST(ChildData, BelievesOnlySourcesInTheirOwnForm) {
  // A mod must be named exactly when the source is one, and its name can't begin with a dash. The
  // order of the members counts as well: "v" has to come first. Null lists, unknown members and
  // other versions are refused.
  struct {
    std::string_view sources;
    bool good;
  } cases[] = {
      {R"({"v":1,"from":"home","permission_mode":"auto"})", true},
      {R"({"v":1,"from":"mod","mod":"qa-2","tools":[],"mcp_servers":["db"]})", true},
      {R"({"v":1,"from":"mod"})", false},
      {R"({"v":1,"from":"mod","mod":"-qa"})", false},
      {R"({"v":1,"from":"home","mod":"qa"})", false},
      {R"({"v":1,"from":"project","permission_mode":"auto"})", false},
      {R"({"v":1,"from":"builtin","tools":["read_file"]})", false},
      {R"({"v":1,"from":"home","permission_mode":"full-access"})", false},
      {R"({"from":"home","v":1})", false},
      {R"({"v":1,"from":"home","tools":null})", false},
      {R"({"v":1,"from":"home","extra":1})", false},
      {R"({"v":2,"from":"home"})", false},
  };
  for (const auto& c : cases) {
    auto read = readSpawnData(fmt::format(R"({{"agent":"a","started_with":{}}})", c.sources), "c1");
    // Bad sources don't make the rest unreadable: the spawn data is accepted and only startedWith
    // stays empty.
    ASSERT_TRUE(read);
    EXPECT_EQ(read->startedWith.has_value(), c.good) << c.sources;
    if (c.good) {
      // What was accepted is written back byte for byte the same.
      EXPECT_EQ(writeConfigSources(*read->startedWith), c.sources);
    }
  }
}

TEST(ChildData, KnowsWhichEndsNobodyHeardOf) {
  // Tells whether the end still has to be reported. `awaited` says whether anybody asked for a
  // report.
  auto due = [](std::optional<std::string> data, ChildOutcome outcome, bool awaited = true) {
    return readCloseData(data, outcome, Sender::parent, awaited).report;
  };
  // Without data only an interruption that somebody waits for is due. An explicit "report" decides
  // by itself, and a closed subagent has nothing due even when it was interrupted.
  EXPECT_EQ(due({}, ChildOutcome::interrupted), true);
  EXPECT_EQ(due({}, ChildOutcome::interrupted, false), false);
  EXPECT_EQ(due({}, ChildOutcome::ok), false);
  EXPECT_EQ(due(R"({"report":true})", ChildOutcome::ok), true);
  EXPECT_EQ(due(R"({"report":false})", ChildOutcome::lost), false);
  EXPECT_EQ(due(R"({"closed":true})", ChildOutcome::interrupted), false);

  CloseRecord end{.by = Sender::user, .cause = CloseCause::userStop, .unrun = 2};
  // Only members that are set are written; there is no "report" here until the next line sets it.
  EXPECT_EQ(writeCloseRecord(end), R"({"by":"user","cause":"user_stop","unrun":2})");
  end.report = false;
  EXPECT_EQ(readCloseData(writeCloseRecord(end), ChildOutcome::cancelled, Sender::parent, true), end);
  // 305 bytes, which is too long. The euro sign takes bytes 252 to 254 and is dropped whole rather
  // than split; with the dots the result has 255 bytes.
  std::string failure = std::string(252, 'a') + "\u20ac" + std::string(50, 'b');
  EXPECT_EQ(readCloseData(writeCloseRecord({.failure = failure}), ChildOutcome::failed, {}, true).failure,
            std::string(252, 'a') + "...");
}

TEST(ChildData, SummarizesARequestInOneLine) {
  std::string line(120, 'a');
  // The summary is the first line that isn't blank, without the spaces around it. 100 bytes fit,
  // but 120 are cut to 97. In the case with euro signs 97 would fall inside the first one, so the
  // cut moves back to 96. Text that isn't valid UTF-8 gives an empty summary that doesn't count as
  // truncated.
  struct {
    std::string text;
    std::string summary;
    bool truncated;
  } cases[] = {
      {"\n \t Fix it \r\nnow", "Fix it", false},
      {line.substr(0, 100), line.substr(0, 100), false},
      {line, line.substr(0, 97), true},
      {std::string(96, 'a') + "\u20ac\u20ac", std::string(96, 'a'), true},
      {"\xff", "", false},
      {"\n\n", "", false},
  };
  for (const auto& c : cases) {
    RequestSummary summary = summarizeRequest(c.text);
    EXPECT_EQ(summary.text, c.summary);
    EXPECT_EQ(summary.truncated, c.truncated) << c.text;
    // A text is its own summary exactly when summarizing leaves it unchanged, as with the line of
    // 100 bytes.
    EXPECT_EQ(isOwnSummary(c.text), c.text == c.summary);
  }
}

}  // namespace
}  // namespace tarv::sessions
