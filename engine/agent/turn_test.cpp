// Whole turns against a scripted model.
#include <gtest/gtest.h>

#include "engine/agent/turn.h"
#include "engine/agent/turn_host.h"
#include "engine/providers/configured_backend.h"
#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

using test::ScriptedModel;

// A run with one tool, "note", that answers with what it was given.
struct TestRun {
  explicit TestRun(ScriptedModel& model) {
    ConfiguredProvider connection;
    connection.name = "local";
    connection.baseUrl = model.url();
    connection.protocol = Protocol::openaiResponses;
    provider = providers::configuredBackend(connection, nullptr);
    options.provider = provider.get();
    options.model = {provider->provider(), "scripted"};
    options.credential = Credential{.kind = CredentialKind::configured};
    options.instructions = {"Be brief."};

    host.tools = tools;
    host.assistantOutput = [this](const AssistantOutput& output) {
      if (output.kind == AssistantOutput::Kind::source) shown += output.text;
    };
    host.executeTool = [](const ToolCall& call, const std::vector<SessionGrant>&) -> Result<ToolRunResult> {
      return ToolRunResult{.output = ToolOutput::success("noted " + call.arguments)};
    };
    host.commitTurn = [this](const ConversationFrame& frame) -> Result<> {
      history.push_back(frame);
      return {};
    };
    host.turnFinished = [this](std::uint64_t, TurnEnd, std::optional<StopReason>) -> Result<> {
      ++finished;
      return {};
    };
  }

  TurnResult ask(std::string prompt) {
    const std::vector<ConversationFrame> before = history;
    return agent::startTurn(host, options,
                            {.prompt = {.text = std::move(prompt)}, .history = before, .cancel = cancel});
  }

  static constexpr ToolText noteText{.name = "note", .description = "Notes"};
  static constexpr std::array tools{ToolDef{.text = &noteText}};

  std::unique_ptr<ProviderBackend> provider;
  TurnOptions options;
  TurnHost host;
  CancelToken cancel;
  std::string shown;
  std::vector<ConversationFrame> history;
  int finished = 0;
};

TEST(Turn, RunsToolsUntilTheModelAnswers) {
  ScriptedModel model({test::say("Let me see. ").call("note", R"({"a":1})").call("note", R"({"b":2})"),
                       test::say("All done."), test::say("You're welcome.")});
  TestRun run(model);
  const TurnResult result = run.ask("Do it.");
  EXPECT_EQ(result.answer, "All done.");
  EXPECT_EQ(result.steps, 2u);
  EXPECT_EQ(run.finished, 1);
  EXPECT_EQ(run.shown, "Let me see. All done.");
  EXPECT_EQ(model.request(1).toolResults(),
            (std::vector<std::string>{R"(noted {"a":1})", R"(noted {"b":2})"}));

  EXPECT_EQ(run.ask("Thanks.").answer, "You're welcome.");  // and the model reads the whole first turn again
  EXPECT_EQ(model.request(2).toolResults().size(), 2u);
  EXPECT_TRUE(model.request(2).body.contains("All done."));
}

}  // namespace
}  // namespace tarv
