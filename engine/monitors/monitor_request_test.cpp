#include "engine/monitors/monitor_request.h"

#include <gmock/gmock.h>

namespace tarv {
namespace {

// The mistake, or what would be watched.
std::string read(std::string_view text) {
  tools::Arguments arguments("monitor", text);
  const MonitorRequest request = monitors::readRequest(arguments);
  const auto answer = arguments.answer(nullptr);
  return answer
             ? request.command + request.prompt + "|" + request.label + "|" + std::to_string(request.everyMs)
             : answer.error().text;
}

TEST(MonitorRequest, SaysWhatIsWrong) {
  struct Case {
    std::string_view arguments;
    std::string_view answer;
  };
  const Case cases[] = {
      // Models fill in what they don't mean.
      {R"({"action":"start","command":"make","every":"","until":"null","prompt":null})", "make|make|0"},
      {R"({"action":"start","command":"make","every":" 5m ","label":"a\nb"})", "make|a b|300000"},
      {R"({"action":"start","every":"1d","prompt":"look"})", "look|look|86400000"},
      {R"({"action":"list","id":"x"})", "||0"},
      {R"({"action":"Start"})", R"(monitor field "action" must be start, list, or stop)"},
      {R"({"action":"stop"})", "monitor stop requires the id that start returned"},
      {R"({"action":"start","command":" "})", "monitor start requires command, or every with prompt."},
      {R"({"action":"start","command":"a","prompt":"b","every":"5m"})",
       "monitor start takes either command or prompt, not both."},
      {R"({"action":"start","prompt":"b","until":"c"})", R"(monitor field "prompt" requires "every".)"},
      {R"({"action":"start","command":"a","every":"29s"})",
       R"(monitor field "every" must be a whole number and s, m, h, or d between 30s and 30d, such as 5m or 1d.)"},
  };
  for (const Case& test : cases) EXPECT_EQ(read(test.arguments), test.answer) << test.arguments;
  for (const char* until : {"error|Error", "^done$", "\\\\d+ tests? passed"})
    EXPECT_EQ(read(R"({"action":"start","command":"a","until":")" + std::string(until) + "\"}"), "a|a|0");
  const std::pair<std::string_view, std::string_view> patterns[] = {
      {"(?i)error", R"-("(?i)" at byte 0 is not supported. Matching is case-sensitive)-"},
      {"[0-9]{2}", R"("{2}" at byte 5 is not supported. Repeat the atom)"},
      {"a)", R"-(")" at byte 1 has no matching "(". Escape it as \))-"},
      {"(ab", R"-(the "(" at byte 0 is never closed.)-"},
      {"*a", R"("*" at byte 0 has nothing to repeat.)"},
      {"x{", R"("{" at byte 1 is not valid. Escape a literal)"},
  };
  for (const auto& [until, mistake] : patterns) {
    EXPECT_THAT(
        read(R"({"action":"start","command":"a","until":")" + std::string(until) + "\"}"),
        testing::StartsWith(R"(monitor field "until" is not a valid regex: )" + std::string(mistake)));
  }
}

TEST(MonitorRequest, IntervalsAreWholeNumbersWithAUnit) {
  EXPECT_EQ(monitors::parseEvery("30s"), 30'000u);
  EXPECT_EQ(monitors::parseEvery("30d"), 2'592'000'000u);
  EXPECT_EQ(monitors::parseEvery("007h"), 25'200'000u);
  for (const char* text : {"", "m", "5", "5M", "+5m", "5 m", "1.5h"})
    EXPECT_EQ(monitors::parseEvery(text), fail(Error::InvalidFormat)) << text;
  for (const char* text : {"29s", "31d", "99999999999999999999d"})
    EXPECT_EQ(monitors::parseEvery(text), fail(Error::OutOfRange)) << text;
}

}  // namespace
}  // namespace tarv
