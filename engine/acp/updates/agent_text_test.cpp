/*
 * Tests the link conversion and TextFlow directly, and AgentTextSink through RecordedUpdates,
 * which lists each update on a line with numbered messages and line feeds spelled out.
 */
#include "engine/acp/updates/agent_text.h"

#include <gtest/gtest.h>

#include "engine/acp/updates/testing.h"

namespace tarv::acp {
namespace {

TEST(AgentText, TerminalLinksBecomeMarkdown) {
  // Among the cases: both ways to end a sequence, a link never closed, an end without a start, and
  // a lone ESC at the end of the text.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"plain", "plain"},
      {"see \x1b]8;;http://a.b\x1b\\docs\x1b]8;;\x1b\\ now", "see [docs](http://a.b) now"},
      {"\x1b]8;id=1;http://a.b\adocs", "[docs](http://a.b)"},
      {"\x1b[31mred\x1b[0m", "red"},
      {"\x1b]8;;\x1b\\x", "x"},
      {"end\x1b", "end"},
  };
  for (const auto& [text, markdown] : cases) EXPECT_EQ(linksToMarkdown(text), markdown) << text;
}

TEST(AgentText, LeadsStandInParagraphsOfTheirOwn) {
  TextFlow flow;
  std::string shown;
  const auto add = [&](std::string_view piece, bool lead) {
    const std::string text = flow.next(piece, lead);
    // The same order as in AgentTextSink::sendChunk(): the flow isn't told of a piece that gives
    // nothing to send.
    if (!text.empty()) flow.sent(text, piece, lead);
    shown += text;
  };
  add("One", false);
  add(" more", false);
  add("\nlead\n\n\n\n", true);
  add("answer\n", false);
  add("lead", true);
  add("\nanswer", false);
  // One line feed after "answer" makes a line, so the lead that follows adds just one more.
  add("\r\n", false);
  add("lead", true);
  // Of these three line feeds two are shown. The paragraph is then complete, and "answer" adds no
  // break.
  add("\n\n\n", true);
  add("answer", false);
  EXPECT_EQ(shown, "One more\n\nlead\n\nanswer\n\nlead\n\nanswer\r\n\nlead\n\nanswer");
}

TEST(AgentText, ModelAndEngineSpeakInMessagesOfTheirOwn) {
  test::RecordedUpdates client;
  AgentTextSink text(client, false);
  text.newAnswer();
  text.answer("Let me ");
  text.answer("look.");
  // The model stopped within a line, so the engine's break comes first and already opens message
  // #2. "Failed." gets a break too but stays in that message.
  text.say("HTTP 500");
  text.say("Failed.");
  text.newAnswer();
  text.answer("Done.");
  EXPECT_EQ(client.lines(),
            "agent #1: Let me \nagent #1: look.\nagent #2: \\n\nagent #2: HTTP 500\nagent #2: \\n\n"
            "agent #2: Failed.\nagent #3: Done.\n");
}

TEST(AgentText, NoticesGoWhereTheClientTakesThem) {
  for (const bool takesNotices : {true, false}) {
    test::RecordedUpdates client;
    AgentTextSink text(client, takesNotices);
    text.tell(NoticeLevel::info, "[context] Rules were cut.\n");
    text.tell(NoticeLevel::warning, "[context]  ");
    // Blank text is no notice, hence no line for it in the first expectation. In the conversation
    // it is still sent, as a paragraph.
    text.tell(NoticeLevel::info, " \n");
    // Unlike tell(), notice() keeps the label and the spaces for a client that takes notices.
    text.notice(NoticeLevel::warning, "[context] as it is ");
    EXPECT_EQ(client.lines(), takesNotices ? "info: Rules were cut.\nwarning: [context]\n"
                                             "warning: [context] as it is \n"
                                           : "agent #1: [context] Rules were cut.\\n\n"
                                             "agent #1: \\n[context]  \n"
                                             "agent #1: \\n\\n \\n\n"
                                             "agent #1: \\n[context] as it is \n");
  }
}

}  // namespace
}  // namespace tarv::acp
