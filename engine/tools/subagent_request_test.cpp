#include "engine/tools/subagent_request.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(SubagentRequest, IsCheckedByItsAction) {
  using enum SubagentAction;
  struct Case {
    SubagentRequest request;
    Error error;
  };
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
    const auto result = agents::buildRequest(c.request);
    EXPECT_EQ(result ? Error::None : result.error(), c.error) << static_cast<int>(c.request.action);
  }
  EXPECT_EQ(agents::buildRequest({.action = close, .agents = {"a", "b", "a"}})->agents,
            (std::vector<std::string>{"a", "b"}));
}

}  // namespace
}  // namespace tarv
