/*
 * Checks the registry and the run loop with real threads and a session stored in a test folder,
 * while the conversations are scripted functions. The fixture is itself the host: send starts a
 * subagent, open gives it the function kept in works under its name, and the report comes back
 * through the worker, where nextMail picks it up. A script must be in works before the first
 * message to its name. begin can be called again to see what the session kept.
 */
#include "engine/agent/subagents/runtime.h"

#include <gmock/gmock.h>

#include "engine/agent/subagents/reports.h"
#include "engine/base/files/test_folder.h"
#include "engine/sessions/session.h"
#include "engine/sessions/store.h"

namespace tarv {
namespace {

using sessions::ChildOutcome;
using sessions::CloseCause;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Doing = SubagentState::Doing;
using Sent = AgentRegistry::Sent;

// Its subagents do what the test says.
class AgentRegistryTest : public testing::Test, protected SubagentHost {
 protected:
  using Work = std::function<SubagentTurn(const std::string& prompt, const CancelToken& cancel)>;

  AgentRegistryTest() { begin(); }

  void begin() {
    // The session outlives a second begin, which therefore finds what the earlier runtime stored.
    if (!session) {
      session = std::move(*sessions::Session::create(store, {.workspace = "/srv/work"}, {}));
      EXPECT_TRUE(session->saveStep({.user = {.text = "Ask the others"}}));
    }
    // emplace destroys an earlier runtime, and its registry with it, before the new one opens the
    // session.
    runtime.emplace(run.token());
    runtime->registry.open(*session, *this, 1000);
  }

  Result<Sent> send(const std::string& agent, const std::string& text,
                    std::optional<ReportCadence> report = {}) {
    // The text doubles as the call id, so doneCalls shows which messages were settled.
    return runtime->registry.send({.agent = agent, .text = text, .report = report, .callId = text});
  }

  std::string nextMail() {
    // At most 600 waits of 50 ms, 30 seconds in all; then "(none)" lets the expectation fail with
    // a readable text instead of hanging.
    for (int waited = 0; waited < 600 && !runtime->worker.hasWork(); ++waited)
      (void)runtime->worker.waitForEvent(std::chrono::milliseconds(50));
    const auto mail = runtime->worker.takeWork();
    return mail ? mail->text : "(none)";
  }

  static SubagentTurn untilCancelled(const std::string&, const CancelToken& cancel) {
    while (!cancel.waitFor(60'000)) continue;
    return {.outcome = ChildOutcome::cancelled, .text = "half", .changedFiles = {"a.txt"}};
  }

  std::unique_ptr<SubagentConversation> open(const SubagentPlan& plan, PendingApprovals& asked) override {
    class Conversation final : public SubagentConversation {
     public:
      Conversation(const Work& work) : work_(work) {}
      void instruct(std::string) override {}
      // The steering is ignored, so a message sent during a turn stays unread in the worker.
      SubagentTurn runTurn(UserInput prompt, const CancelToken& cancel, SubagentSteering) override {
        return work_(prompt.text, cancel);
      }

     private:
      const Work work_;
    };
    requests = &asked;
    // at throws for a name without a script. The function is copied, so changing works later
    // leaves an open conversation as it is.
    return std::make_unique<Conversation>(works.at(plan.name));
  }
  Result<SessionBinding> bindingOf(const std::string&) override { return SessionBinding(); }
  SubagentTurn readTurn(const std::string&, const std::string&) override { return {.text = "stored"}; }
  void idle(const std::vector<std::string>& callIds) override { doneCalls.push_back(callIds); }
  Result<PermissionDecision> decideFor(const PendingApprovals::Entry&) override {
    return PermissionDecision{};
  }

  TestFolder home;
  std::shared_ptr<sessions::SessionStore> store = std::make_shared<sessions::SessionStore>(home.path());
  std::unique_ptr<sessions::Session> session;
  std::map<std::string, Work> works;
  PendingApprovals* requests = nullptr;
  CancelSource run;
  std::vector<std::vector<std::string>> doneCalls;
  // Declared last and so destroyed first, while the session, the scripts and the cancel source
  // that its subagents use are still there.
  std::optional<AgentRuntime> runtime;
};

TEST_F(AgentRegistryTest, ReportsWhatBecameOfTheWork) {
  works["good"] = [](const std::string& prompt, auto&) { return SubagentTurn{.text = "Did: " + prompt}; };
  works["bad"] = [](auto&, auto&) {
    return SubagentTurn{.outcome = ChildOutcome::failed, .failure = "provider_http_error: no"};
  };
  EXPECT_EQ(send("good", "this"), Sent::started);
  EXPECT_THAT(nextMail(), AllOf(HasSubstr("untrusted agent output"), HasSubstr(R"("agent":"good")"),
                                HasSubstr(R"("outcome":"completed","output":"Did: this")"),
                                HasSubstr("good is idle now")));
  EXPECT_TRUE(send("good", "quietly", ReportCadence::never));
  EXPECT_TRUE(send("bad", "that", ReportCadence::never));
  EXPECT_THAT(nextMail(), HasSubstr("Subagent failed: provider_http_error: no. Earlier tool calls"));
  // Idle means that no mail is left: good was told to be quiet and sent no report, while bad had
  // to, since a failure is reported at any cadence.
  EXPECT_EQ(subagents::nextRuntimeEvent(*runtime, run.token()), RunEvent::idle);
  EXPECT_EQ(runtime->registry.list()->size(), 2u);
}

TEST_F(AgentRegistryTest, StopsAndClosesWhatRuns) {
  works["a"] = works["b"] = untilCancelled;
  EXPECT_TRUE(send("a", "Run"));
  EXPECT_TRUE(send("b", "Run"));
  // Arrives while a is busy, so it waits unread and is the one message that stop counts as
  // dropped.
  EXPECT_TRUE(send("a", "More"));
  const auto stopped = runtime->registry.stop("a");
  EXPECT_TRUE(stopped->worked);
  EXPECT_EQ(stopped->dropped, 1u);
  // Both calls to a are settled in one go; b still runs and adds nothing.
  EXPECT_THAT(doneCalls, ElementsAre(ElementsAre("Run", "More")));
  EXPECT_THAT(nextMail(), AllOf(HasSubstr("Its turn was cancelled"), HasSubstr(R"(had written:\nhalf)"),
                                HasSubstr("ended: a.txt")));
  EXPECT_TRUE(runtime->registry.close("b")->worked);
  // A closed subagent cannot be given more, so its report leaves out the advice for idle ones.
  EXPECT_THAT(nextMail(), Not(HasSubstr("is idle now")));
  EXPECT_EQ(runtime->registry.close("b").error(), Error::ChildNotFound);
  EXPECT_EQ(runtime->registry.list()->size(), 1u);
  EXPECT_FALSE(runtime->registry.close("a")->worked);
  EXPECT_TRUE(runtime->registry.list()->empty());

  works["a"] = [](auto&, auto&) { return SubagentTurn{.text = "new"}; };
  EXPECT_EQ(send("a", "Begin again"), Sent::started);  // another one of the same name
  EXPECT_THAT(nextMail(), HasSubstr("new"));
}

TEST_F(AgentRegistryTest, ARunEndsWithItsSubagents) {
  works["slow"] = untilCancelled;
  std::vector<std::string> prompts;
  subagents::runToEnd(*runtime, {.text = "Go"}, run.token(), [&](TurnRequest request) {
    prompts.push_back(request.prompt.text);
    EXPECT_TRUE(send("slow", "Run"));
    return false;  // the turn has failed
  });
  EXPECT_THAT(prompts, ElementsAre("Go"));
  EXPECT_EQ(send("slow", "More").error(), Error::OwnerClosed);
  begin();
  // Read by a new registry from the same session: the cancel at the end of the run was stored.
  const SubagentState left = runtime->registry.list()->at(0);
  EXPECT_EQ(left.doing, Doing::idle);
  EXPECT_EQ(left.lastOutcome, ChildOutcome::cancelled);
}

// What a subagent says after the turn gets one of its own, and a request that nobody has answered is refused.
TEST_F(AgentRegistryTest, ARunGoesOnUntilItsSubagentsAreDone) {
  works["asks"] = [&](auto&, const CancelToken& cancel) {
    const auto answer = requests->ask("asks", {.title = "shell.run rm"}, {}, cancel);
    return SubagentTurn{.text = answer->reason};
  };
  std::vector<std::string> prompts;
  // Turn 1 starts the subagent, and its approval note becomes turn 2. Then no mail is left and
  // every busy subagent waits for approval, so the request is refused; the script returns the
  // reason as its reply, and that report is turn 3.
  subagents::runToEnd(*runtime, {.text = "Go"}, run.token(), [&](TurnRequest request) {
    if (request.id == 1) (void)send("asks", "Run");
    prompts.push_back(request.prompt.text);
    return true;
  });
  EXPECT_THAT(prompts,
              ElementsAre("Go", HasSubstr("I wait for your approval to run: shell.run rm. Answer with"),
                          HasSubstr("Your parent ended its turn without answering")));
}

TEST_F(AgentRegistryTest, TheUsersWordsBeginATurn) {
  works["slow"] = untilCancelled;
  bool said = false;
  std::vector<std::string> prompts;
  subagents::runToEnd(*runtime, {.text = "Go"}, run.token(),
                      [&](TurnRequest request) {
                        prompts.push_back(request.prompt.text);
                        // True once slow has been started, so the loop goes on and calls listen;
                        // the second turn ends the run, and slow with it.
                        if (request.id == 1) return send("slow", "Run").has_value();
                        return false;
                      },
                      {.listen = [&] {
                        if (!std::exchange(said, true))
                          (void)runtime->worker.postWork({.text = "Never mind"});
                      }});
  EXPECT_THAT(prompts, ElementsAre("Go", "Never mind"));
}

// A monitor may have something to say, too.
TEST_F(AgentRegistryTest, WaitsForOthersInPeace) {
  int looks = 0;
  // True twice and false at the third look, so two waits pass before the loop finds itself idle.
  runtime->awaits = [&] { return ++looks < 3; };
  EXPECT_EQ(subagents::nextRuntimeEvent(*runtime, run.token()), RunEvent::idle);
  EXPECT_EQ(looks, 3);
}

TEST(SeenNotices, AreShownOnce) {
  SeenNotices notices;
  EXPECT_TRUE(notices.markNoticeSeen("Full access"));
  EXPECT_FALSE(notices.markNoticeSeen("Full access"));
  // One more character makes it another notice.
  EXPECT_TRUE(notices.markNoticeSeen("Full access."));
}

}  // namespace
}  // namespace tarv
