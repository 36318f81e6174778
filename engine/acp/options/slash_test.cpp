/*
 * Pins down what counts as a slash command, how its arguments are split, how a picker is printed,
 * and how session titles are cleaned and drawn from a conversation. The command cases build a
 * server over a sink that drops its output and give findCommand raw prompt parameters. The other
 * cases call the text functions directly, so their expected strings fix the exact spacing and line
 * breaks.
 */
#include "engine/acp/options/slash.h"

#include <gtest/gtest.h>

#include "engine/acp/options/rename.h"
#include "engine/acp/options/slash_output.h"

namespace tarv {
namespace {

TEST(SlashCommands, AreFoundWhereThePromptIsNothingElse) {
  struct NoOutput final : output::Sink {
    Result<> write(std::string_view) override { return {}; }
  } out;
  const AcpServer server(out, {});
  // An absent command becomes an empty string, so expecting "" below means that the prompt is no
  // command.
  const auto find = [&](std::string_view params) {
    return acp::findCommand(server, *json::parse(params)).value_or("");
  };
  // The text blocks are joined before the blanks around them go: " " and " /status \n" together
  // still give "/status".
  EXPECT_EQ(find(R"({"prompt":[{"type":"text","text":" "},{"type":"text","text":" /status \n"}]})"),
            "/status");
  EXPECT_EQ(find(R"({"prompt":[{"type":"text","text":"/rename The lamp"}]})"), "/rename The lamp");
  EXPECT_EQ(find(R"({"prompt":[{"type":"text","text":"/compact"}]})"), "/compact");
  // None of these is a command: names match whole and in their exact case, /compact takes no
  // arguments, and further text, an image or a rerun list makes it an ordinary prompt.
  for (const char* prompt :
       {R"({"prompt":[{"type":"text","text":"/renamed"}]})",
        R"({"prompt":[{"type":"text","text":"/ status"}]})",
        R"({"prompt":[{"type":"text","text":"/Status"}]})",
        R"({"prompt":[{"type":"text","text":"/compact now"}]})",
        R"({"prompt":[{"type":"text","text":"/status"},{"type":"text","text":"and more"}]})",
        R"({"prompt":[{"type":"text","text":"/status"},{"type":"image"}]})",
        R"({"prompt":[{"type":"text","text":"/status"}],"_meta":{"tarv":{"rerun":["t1"]}}})"}) {
    EXPECT_EQ(find(prompt), "") << prompt;
  }
}

TEST(SlashCommands, TakeWordsInQuotes) {
  using Words = std::vector<std::string>;
  // Quotes don't end a word: 'a b', c and "" touch, so they make the one word "a bc". An empty
  // pair standing alone is a word of its own, and an unclosed quote fails the whole split.
  EXPECT_EQ(acp::splitWords(R"( set  model 'a b'c"" )"), (Words{"set", "model", "a bc"}));
  EXPECT_EQ(acp::splitWords(R"(show "")"), (Words{"show", ""}));
  EXPECT_EQ(acp::splitWords(R"(show "x)"), std::nullopt);
}

TEST(SlashCommands, ShowAPicker) {
  const json::Value options = *json::parse(
      R"([{"id":"fast","name":"Fast Mode","currentValue":"false","options":[)"
      R"({"value":"false","name":"off"},{"value":"true","name":"on"}]},)"
      R"({"id":"model","name":"Model","currentValue":"x/a","options":[)"
      R"({"group":"x","name":"X","options":[{"value":"x/a","name":"a"},{"value":"x/b","name":"x/b"}]}]}])");
  EXPECT_EQ(acp::describeOption(options, "fast", false),
            "Fast Mode: off\n\nChoices\n* false  off\n  true  on\n");
  // The last argument adds the sentence about the picker. A choice whose name equals its value,
  // here x/b, is printed once.
  EXPECT_EQ(acp::describeOption(options, "model", true),
            "Model: a\nChange it from the picker under the message box.\n\nChoices\nX\n* x/a  a\n  x/b\n");
  EXPECT_EQ(acp::describeOption(options, "effort", false),
            "effort is not available for the current model.\n");
}

TEST(Titles, AreOnePrintableLine) {
  // One matching pair of double quotes goes, after the blanks around it; a lone quote stays.
  // Emptiness is judged after that, so a bare pair fails. The limit is inclusive: 240 characters
  // pass and 241 don't.
  const std::pair<std::string, Result<std::string>> cases[] = {
      {" \"The lamp\" ", "The lamp"},
      {"\"The' lamp'", "\"The' lamp'"},
      {"\"\"", fail(Error::EmptyTitle)},
      {std::string(240, 'a'), std::string(240, 'a')},
      {std::string(241, 'a'), fail(Error::TitleTooLong)},
      {"a\tb", fail(Error::InvalidTitle)},
      {"a\nb", fail(Error::MultilineTitle)},
  };
  for (const auto& [text, title] : cases) EXPECT_EQ(acp::cleanTitle(text), title) << text;
}

TEST(Titles, AreMadeOfTheLastMessages) {
  // A slash command is left out as the user's words, but its answer is kept.
  const AnsweredTurn first{.user = {.text = "Mend the lamp."}, .assistant = " Done.\n"};
  const AnsweredTurn command{.user = {.text = "/status"}, .assistant = "Fine."};
  EXPECT_EQ(acp::titleExcerpt(std::vector<ConversationFrame>{first, command}),
            "User: Mend the lamp.\n\nAssistant: Done.\n\nAssistant: Fine.");
  const CompactedSummary summary{.summary = "We mended lamps."};
  // A summary takes the place of what came before it, and without later messages it gives no
  // excerpt at all.
  EXPECT_EQ(acp::titleExcerpt(std::vector<ConversationFrame>{first, summary}), "");
  EXPECT_EQ(acp::titleExcerpt(std::vector<ConversationFrame>{first, summary, command}),
            "Summary of earlier messages: We mended lamps.\n\nAssistant: Fine.");
  // Twenty turns hold forty messages with one colon each, so twelve colons mean that twelve
  // messages were kept.
  const std::vector<ConversationFrame> many(20, first);
  EXPECT_EQ(std::ranges::count(acp::titleExcerpt(many), ':'), 12);
}

}  // namespace
}  // namespace tarv
