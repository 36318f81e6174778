/*
 * Feeds growing arguments to one CallActivity and compares the events that reach the host, written
 * as id and title.
 */
#include "engine/agent/calls/call_activity.h"

#include <gtest/gtest.h>

#include "engine/agent/turn/test_host.h"
#include "engine/shell/rows.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

TEST(CallActivity, TellsOfACallAsSoonAsItHasATitle) {
  const std::array tools{toolRows::readFile, shell::toolRow()};
  std::vector<std::string> told;
  turn::TestHost host;
  host.on.tools = tools;
  host.on.describeCall = [](const ToolCall& call) { return call.name + call.arguments; };
  host.on.toolEvent = [&](const ToolEvent& event) { told.push_back(event.callId + ":" + event.title); };
  CallActivity activity(host, 1);
  activity.tell("1", "read_file", "");
  activity.tell("1", "read_file", R"({"path":{"a")");
  // Complete JSON, but without the subject that the title needs, so nothing new is told.
  activity.tell("1", "read_file", R"({"file":"a"})");
  activity.tell("1", "read_file", R"({"path":"a"})");
  activity.tell("1", "read_file", R"({"path":"a"} )");
  activity.tell("2", "exa_search", "{}");
  // A shell call is told when it begins, yet without a title, although its arguments are complete.
  // The empty id after it is ignored.
  activity.tell("3", "shell", "{}");
  activity.tell("", "read_file", "{}");
  EXPECT_EQ(told, (std::vector<std::string>{"1:", R"(1:read_file{"path":"a"})", "2:exa_search{}", "3:"}));
}

}  // namespace
}  // namespace tarv
