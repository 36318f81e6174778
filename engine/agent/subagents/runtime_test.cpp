#include "engine/agent/subagents/runtime.h"

#include <gmock/gmock.h>

#include "engine/agent/subagents/child_bindings.h"
#include "engine/base/files/test_folder.h"
#include "engine/sessions/session.h"
#include "engine/sessions/session_tree.h"

namespace tarv {
namespace {

using sessions::ChildPhase;
using sessions::SessionTreeNode;
using testing::ElementsAre;

SessionTreeNode node(std::string id, ChildPhase phase) {
  return {.id = id, .persistent = sessions::PersistentAgent{.agent = "agent-" + id}, .phase = phase};
}

class AgentRuntimeTest : public testing::Test {
 protected:
  AgentRuntimeTest() {
    session = std::move(*sessions::Session::create(store, {.workspace = "/srv/work"}, {}));
    EXPECT_TRUE(session->saveStep({.user = {.text = "Ask the others"}}));
    tree.emplace(*session);
    runtime.emplace(run.token(), "", &*tree);
  }

  // A subagent at work on a thread of its own.
  std::shared_ptr<SubagentRecord> start(const std::string& id, std::function<void(SubagentRecord&)> work) {
    auto agent = std::make_shared<SubagentRecord>(id, "agent-" + id);
    runtime->registry.addPending(id);
    EXPECT_TRUE(runtime->registry.addAgent(agent));
    agent->thread = std::jthread([this, agent = agent.get(), work = std::move(work)] {
      work(*agent);
      runtime->registry.removePending(agent->id);
    });
    return agent;
  }

  void setTree(std::vector<SessionTreeNode> nodes) {
    EXPECT_TRUE(tree->commit({.parentId = session->id(), .nodes = std::move(nodes)}));
  }

  TestFolder home;
  std::shared_ptr<sessions::SessionStore> store = std::make_shared<sessions::SessionStore>(home.path());
  std::unique_ptr<sessions::Session> session;
  std::optional<sessions::SessionTreeStore> tree;
  CancelSource run;
  std::optional<AgentRuntime> runtime;
};

TEST_F(AgentRuntimeTest, WaitsOnlyForWhatCanCome) {
  EXPECT_TRUE(subagents::isIdle(*runtime));
  EXPECT_EQ(subagents::nextRuntimeEvent(*runtime, run.token()), RunEvent::idle);

  runtime->registry.queueMessage({.id = "m1", .receiver = "agent-a"});
  EXPECT_TRUE(runtime->registry.inQueuedMessages("agent-a"));
  EXPECT_FALSE(subagents::isIdle(*runtime));
  std::jthread taker([&] { runtime->registry.removeQueuedMessage("m1"); });
  EXPECT_EQ(subagents::nextRuntimeEvent(*runtime, run.token()), RunEvent::idle);

  runtime->registry.addPending("a");
  std::jthread speaker([&] { EXPECT_TRUE(runtime->worker.postWork({.text = "I am done"})); });
  EXPECT_EQ(subagents::nextRuntimeEvent(*runtime, run.token()), RunEvent::work);
  runtime->worker.takeWork();
  std::jthread user([&] { run.cancel(); });
  EXPECT_EQ(subagents::nextRuntimeEvent(*runtime, run.token()), RunEvent::stop);
}

// What a subagent says after the turn gets one of its own, and a request that nobody will answer is refused.
TEST_F(AgentRuntimeTest, RunsUntilTheSubagentsAreDone) {
  setTree({node("a", ChildPhase::running)});
  const auto work = [&](SubagentRecord& agent) {
    setTree({node("a", ChildPhase::awaitingApproval)});
    const auto answer = runtime->registry.requests().ask(agent.name, {}, {}, {});
    EXPECT_TRUE(runtime->worker.postWork({.text = answer->reason, .sender = Sender::child}));
  };
  std::vector<std::string> prompts;
  subagents::runToEnd(*runtime, {.text = "Go"}, run.token(), [&](TurnRequest request) {
    prompts.push_back(request.prompt.text);
    EXPECT_EQ(request.id, prompts.size());
    if (request.id == 1) start("a", work);
    return true;
  });
  EXPECT_THAT(prompts, ElementsAre("Go",
                                   "Your parent ended its turn without answering, so this request was "
                                   "refused."));
  EXPECT_EQ(runtime->registry.addAgent(std::make_shared<SubagentRecord>("b", "b")).error(),
            Error::OwnerClosed);
}

TEST_F(AgentRuntimeTest, EndsItsSubagentsThreads) {
  const auto untilClosed = [](SubagentRecord& agent) {
    while (agent.worker.waitForEvent(std::chrono::minutes(1)) != AgentWorker::WakeReason::stopped)
      agent.worker.takeWork();
  };
  const auto agent = start("a", untilClosed);
  start("b", untilClosed);
  runtime->registry.destroyAgent("a");
  EXPECT_FALSE(agent->thread.joinable());
  runtime.reset();  // and with it the other one
}

TEST_F(AgentRuntimeTest, TellsWhatEachSubagentDoes) {
  AgentRegistry& registry = runtime->registry;
  for (const char* id : {"asks", "questions", "works", "starts"})
    EXPECT_TRUE(registry.addAgent(std::make_shared<SubagentRecord>(id, id)));
  for (const char* id : {"asks", "questions", "works"}) registry.addPending(id);
  const auto questions = std::make_shared<SubagentRecord>("q", "q");
  questions->openQuestions = 1;
  EXPECT_TRUE(registry.addAgent(questions));
  registry.addPending("q");
  std::jthread asker([&] { (void)registry.requests().ask("asks", {}, {}, run.token()); });
  while (!registry.requests().anyWaiting()) std::this_thread::yield();

  const std::vector<BusyAgent> busy = registry.listBusyAgents();
  EXPECT_THAT(
      busy, ElementsAre(BusyAgent{"asks", BusyAgent::For::approval}, BusyAgent{"q", BusyAgent::For::answer}));
  run.cancel();

  for (const auto& [id, phase, state] : std::vector<std::tuple<const char*, ChildPhase, ChildState>>{
           {"asks", ChildPhase::running, ChildState::awaitsApproval},
           {"q", ChildPhase::running, ChildState::awaitsAnswer},
           {"works", ChildPhase::running, ChildState::working},
           {"works", ChildPhase::awaitingApproval, ChildState::awaitsApproval},
           {"starts", ChildPhase::running, ChildState::idle},
           {"gone", ChildPhase::running, ChildState::needsRestart},
           {"gone", ChildPhase::interrupted, ChildState::interrupted},
           {"gone", ChildPhase::finished, ChildState::finished},
           {"gone", ChildPhase::idle, ChildState::idle}}) {
    EXPECT_EQ(registry.classifyTarget(node(id, phase), busy), state) << id;
  }
}

TEST_F(AgentRuntimeTest, NamesTheSubagentsThatStayOpen) {
  SessionTreeNode single = node("single", ChildPhase::idle);
  single.persistent.reset();
  setTree({node("a", ChildPhase::idle), node("b", ChildPhase::idle), node("c", ChildPhase::idle), single});
  runtime->registry.addPending("b");
  runtime->registry.startClosing("c");
  EXPECT_THAT(*runtime->registry.listChildren(false), ElementsAre("agent-a", "agent-b"));
  EXPECT_THAT(*runtime->registry.listChildren(true), ElementsAre("agent-b"));
}

TEST_F(AgentRuntimeTest, RemembersWhatWasSaidOnce) {
  EXPECT_EQ(runtime->registry.rememberNamedText("op", "first"), "first");
  EXPECT_EQ(runtime->registry.rememberNamedText("op", "second"), "first");
  EXPECT_TRUE(runtime->notices.markNoticeSeen("Full access"));
  EXPECT_FALSE(runtime->notices.markNoticeSeen("Full access"));
  EXPECT_TRUE(runtime->notices.markNoticeSeen("Full access."));
}

TEST_F(AgentRuntimeTest, FindsTheModelOfASubagent) {
  const auto binding = [](std::string model) { return SessionBinding{.model = {{}, std::move(model)}}; };
  const SessionBinding parents = binding("parents");
  ChildBindingMap map;
  const auto read = [&](std::string_view id) {
    const auto found = subagents::reopenSubagentSession(map, *store, id, parents);
    return found ? found->model.model : std::string(errorName(found.error()));
  };
  map.putEntry("new-child", binding("one"));
  map.putEntry("new-child", binding("two"), true);
  EXPECT_EQ(read("new-child"), "one");
  map.putEntry("new-child", binding("two"));
  EXPECT_EQ(read("new-child"), "two");
  EXPECT_EQ(read("unknown"), "parents");

  const auto child = *sessions::Session::create(
      store, {.workspace = "/srv/work", .id = "child", .parent = session->id()}, {.binding = binding("own")});
  EXPECT_TRUE(child->saveStep({.user = {.text = "Go"}}));
  EXPECT_TRUE(child->setBinding(binding("newest")));
  EXPECT_EQ(read("child"), "newest");
  EXPECT_EQ(read(session->id()), "InvalidSessionFormat");
}

}  // namespace
}  // namespace tarv
