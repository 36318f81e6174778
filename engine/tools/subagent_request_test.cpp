/*
 * Runs two tables of cases: one through buildRequest, to see which error each request gets, and
 * one through summarizeCall, to see the title for a subagent call and its outcome. Each row stands
 * alone, and a failing one prints its action or arguments so that it can be found.
 */
#include "engine/tools/subagent_request.h"

#include <gtest/gtest.h>

#include "engine/tools/subagent_titles.h"

namespace tarv {
namespace {

TEST(SubagentRequest, IsCheckedByItsAction) {
  using enum SubagentAction;
  struct Case {
    SubagentRequest request;
    // Error::None stands for a request that is accepted.
    Error error;
  };
  // Some rows lie one past a limit: 257 names where 256 are allowed, though all are the same, and
  // 65,537 bytes of message where 65,536 are. A model makes a message to the parent invalid, while
  // the same message without it passes.
  const Case cases[] = {
      {{.action = status}, Error::None},
      {{.action = stop}, Error::InvalidAgent},
      {{.action = stop, .agent = "a-1_b"}, Error::None},
      {{.action = stop, .agent = "parent"}, Error::InvalidParentTarget},
      {{.action = approve, .agent = "-a"}, Error::InvalidAgent},
      {{.action = deny, .agent = "a", .note = ""}, Error::InvalidMessage},
      {{.action = close}, Error::EmptyAgentList},
      {{.action = close, .agent = "a", .agents = {"b"}}, Error::InvalidAgent},
      {{.action = close, .agents = std::vector<std::string>(257, "a")}, Error::TooManyAgents},
      {{.action = message, .agent = "parent", .message = "hi", .model = "m"}, Error::InvalidParentMessage},
      {{.action = message, .agent = "parent", .message = "hi"}, Error::None},
      {{.action = message, .agent = "a", .message = std::string(65'537, 'x')}, Error::InvalidMessage},
      {{.action = message, .agent = "a", .message = "x", .report = "Final"}, Error::InvalidReport},
      {{.action = message, .agent = "a", .message = "x", .effort = "very much"}, Error::InvalidEffort},
      {{.action = message, .agent = std::string(65, 'a'), .message = "x"}, Error::InvalidAgent},
  };
  for (const Case& c : cases) {
    const auto result = tools::buildRequest(c.request);
    EXPECT_EQ(result ? Error::None : result.error(), c.error) << static_cast<int>(c.request.action);
  }
  // The list of a close comes back without its repeated name and in the order given.
  EXPECT_EQ(tools::buildRequest({.action = close, .agents = {"a", "b", "a"}})->agents,
            (std::vector<std::string>{"a", "b"}));
}

TEST(SubagentTitles, SayWhatBecameOfTheCall) {
  using State = agentsTool::CallOutcome::State;
  struct Case {
    std::string_view arguments;
    agentsTool::CallOutcome outcome;
    std::string_view summary;
  };
  // The title depends on action and outcome together: a message that ended as "Busy" was not sent,
  // and a stop that failed reads "couldn't stop". A wait doesn't name its agent. Arguments wrapped
  // in "request" are read like plain ones. The last two rows expect no title: a stop without an
  // agent, and an approve.
  const Case cases[] = {
      {R"({"action":"message","agent":"ann","message":"look  here"})",
       {State::stillRunning},
       "ann still running"},
      {R"({"action":"message","agent":"ann","message":"x"})",
       {State::ended, "Busy"},
       "ann busy; message not sent"},
      {R"({"action":"wait","agent":"ann"})", {State::working}, "waiting for subagents"},
      {R"({"action":"close","agents":["ann","bob"]})", {State::done}, "closed ann, bob"},
      {R"({"request":{"action":"stop","agent":"ann"}})", {State::ended, "Failed"}, "couldn't stop ann"},
      {R"({"action":"status"})", {State::done}, "checked subagents"},
      {R"({"action":"stop"})", {State::done}, ""},
      {R"({"action":"approve","agent":"ann"})", {State::done}, ""},
  };
  for (const Case& c : cases) {
    const auto summary =
        agentsTool::summarizeCall({.name = "subagent", .arguments = std::string(c.arguments)}, c.outcome);
    // A missing summary is compared as an empty text, so the rows with "" accept either.
    EXPECT_EQ(summary ? summary->text : "", c.summary) << c.arguments;
  }
}

}  // namespace
}  // namespace tarv
