// A turn against a scripted model, for tests.
#pragma once

#include <gtest/gtest.h>

#include "engine/agent/turn/test_host.h"
#include "engine/agent/turn/turn_start.h"
#include "engine/providers/configured_backend.h"
#include "engine/providers/gateway_backend.h"
#include "tests/support/scripted_model.h"

namespace tarv::turn {

// A run with one tool, "note", that answers with what it was given.
struct TestRun {
  // Connects a backend to the scripted model and fills the host's answers with functions that
  // write to this object's fields. They hold `this`, so a TestRun must stay where it was made and
  // not be copied or moved.
  explicit TestRun(const test::ScriptedModel& model, Protocol protocol = Protocol::openaiResponses) {
    ConfiguredProvider connection;
    connection.name = "local";
    connection.baseUrl = model.url();
    connection.protocol = protocol;
    provider = providers::configuredBackend(connection, nullptr);
    options.provider = provider.get();
    options.model = {provider->provider(), "scripted"};
    options.credential = Credential{.kind = CredentialKind::configured};
    options.instructions = {"Be brief."};
    options.retryBudgetMs = 5000;

    host.on.tools = tools;
    host.on.assistantOutput = [this](const AssistantOutput& output) {
      // Rendered output is left out, so `shown` holds just the text of the other kinds.
      if (output.kind != AssistantOutput::Kind::rendered) shown += output.text;
    };
    host.on.showRecovery = [this](const ModelRecovery& recovery) {
      if (!recovery.message.empty()) notices.push_back(recovery.message);
    };
    host.on.execute = [this](const ToolCall& call, const ToolPermit&) -> Result<ToolRunResult> {
      // A failure of duringTool becomes the failure of the tool call. A test can also use it to
      // act while the tool runs, for example to cancel.
      if (duringTool) TRY(duringTool());
      return ToolRunResult{.output = ToolOutput::success("noted " + call.arguments)};
    };
    host.all.takeSteering = [this](SteeringBoundary boundary) -> Result<TakenSteering> {
      // Extracting removes the entry, so each text is said once; a later visit to the same
      // boundary finds nothing.
      const auto said = steering.extract(boundary);
      if (!said) return TakenSteering{};
      return TakenSteering{SteeringDecision::continueTurn, {{.text = said.mapped()}}, {}};
    };
    host.on.commitTurn = [this](const ConversationFrame& frame) -> Result<> {
      history.push_back(frame);
      return {};
    };
    host.on.turnFinished = [this](std::optional<StopReason>) { ++finished; };
  }

  // Goes through the maker's gateway instead.
  void useGateway(const test::ScriptedModel& model) {
    // Changes the environment of the whole test process, and stays set after this run.
    setenv("TARV_TEST_GATEWAY_CHAT_URL", (model.url() + "/v4/ai/language-model").c_str(), 1);
    // The assignment destroys the former backend, so options.provider must be pointed at the new
    // one right after.
    provider = gateway::makeBackend();
    options.provider = provider.get();
    options.model = {provider->provider(), "maker/scripted"};
    options.credential = Credential{.kind = CredentialKind::tarvLogin, .secret = SecretString("old")};
  }

  TurnResult ask(std::string prompt) {
    shown.clear();
    // commitTurn appends to `history` while the turn runs, so the turn gets a copy that stays
    // still.
    const std::vector<ConversationFrame> before = history;
    TurnResult result = turn::startTurn(host, options,
                                        {.prompt = {.text = std::move(prompt)},
                                         .history = before,
                                         .cancel = cancel ? cancel->token() : CancelToken()});
    // Both counts run on over several calls: after a second ask, each should be 2.
    EXPECT_EQ(finished, static_cast<int>(history.size())) << "each turn is finished once";
    return result;
  }

  // Static, so that `tools` can hold its address in a constant and the host's view of the tools
  // stays valid.
  static constexpr ToolText noteText{.name = "note", .description = "Notes"};
  static constexpr std::array tools{ToolDef{.text = &noteText}};

  // Declared before `options`, which holds a bare pointer to it and is therefore destroyed first.
  std::unique_ptr<ProviderBackend> provider;
  TurnOptions options;
  TestHost host;
  // Set it before ask() to be able to cancel; when it is empty, the turn gets a default token.
  std::optional<CancelSource> cancel;
  std::function<Result<>()> duringTool;
  std::map<SteeringBoundary, std::string> steering;  // what the user says at the next one

  // Text of the latest ask only, while `notices` and `history` grow from one to the next.
  std::string shown;
  std::vector<std::string> notices;
  std::vector<ConversationFrame> history;
  int finished = 0;
};

}  // namespace tarv::turn
