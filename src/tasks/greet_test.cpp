/*
 * Checks the way from a message to a title, then the choice between message and reply, then the
 * word helpers on their own. The first two tests run tables of cases through title_from_message
 * and task_title. The last calls the helpers directly, so a failure there points to a single step.
 * The expected titles are the English ones.
 */
#include "src/tasks/greet.h"

#include <gtest/gtest.h>

#include "src/tasks/title_words.h"

namespace tarv::greet {
namespace {

TEST(Greet, MakesATitleOfTheFirstMessage) {
  // "> ---" is no rule for TextLines because of its ">", but loses all its marks later. A line
  // without words gives "New task", no line at all "Quick chat".
  const std::pair<const char*, const char*> cases[] = {
      {"", "Quick chat"},
      {"Thanks!", "Quick chat"},
      {"```\ncode\n```", "Code review"},
      {"> ---", "New task"},
      {"hi there, can you fix the login page?", "Fix the login page"},
      {"Hello there, please look at the greeting", "Look at the greeting"},
      {"hello tarv! so, can you add tests for the parser", "Add tests for the parser"},
      {"https://www.h.example/docs?x=1", "Inspect h.example"},
      {"hi\nhttp://h.example/x/y", "Inspect h.example"},
      {"> https://h.example/a", "Inspect h.example"},
      {"please review @src/app/main.rs", "Review main.rs"},
      {"/plan", "Project plan"},
      {"/site portfolio for my bakery", "Site: portfolio for my bakery"},
      {"/fix the login bug", "The login bug"},
      {"/home/user/notes.txt", "Notes.txt"},
      {"$deploy-app", "Deploy app"},
      {"# Title\nsecond line", "Title"},
      {"<system-reminder>x</system-reminder> What is 2+2?", "What is 2+2"},
  };
  for (const auto& [message, title] : cases) EXPECT_EQ(title_from_message(message), title) << message;
}

TEST(Greet, TakesTheReplyWhereTheMessageSaysNothing) {
  // "Plan", "Done" and "Hello" fall short of six characters, so the next line is taken or the
  // message's title stays.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"hey", "Sure! I will add a dark mode toggle. It lives in settings.", "Add a dark mode toggle"},
      {"help", "Got it, let me look at the failing tests in the parser module.",
       "Look at the failing tests in the parser module"},
      {"fix this", "## Plan\n1. Update the config loader. Then test.", "Update the config loader"},
      {"fix this", "Done.\nI have updated the config loader to read env vars",
       "Updated the config loader to read env vars"},
      {"hi", "Hello!", "Quick chat"},
      {"Fix the login page", "Of course", "Fix the login page"},
  };
  for (const auto& [message, reply, title] : cases) EXPECT_EQ(task_title(message, reply), title) << reply;
  EXPECT_TRUE(is_generic_title("Look At This"));
  EXPECT_FALSE(is_generic_title("New goal"));
}

TEST(Greet, WordsOfATitle) {
  // The "[" ends the search for markers, so the number behind the box stays.
  EXPECT_EQ(strip_list_marker("  - [ ] 12) Update the docs"), "[ ] 12) Update the docs");
  EXPECT_EQ(strip_list_marker("> 1. first"), "first");
  // Four digits are too many for a list number.
  EXPECT_EQ(strip_list_marker("1234. no"), "1234. no");
  EXPECT_EQ(strip_lead_in("Hey, so, could you please check the build"), "check the build");
  EXPECT_EQ(strip_lead_in("alright, lets go"), "go");
  // Five rounds take off five of the six.
  EXPECT_EQ(strip_lead_in("ok ok ok ok ok ok fix"), "ok fix");
  EXPECT_EQ(title_words("see [the docs](x) and $x-y @./README.md **bold** _x_"),
            (std::vector<std::string>{"see", "the", "docs", "and", "README.md", "bold", "x"}));
  // Without plain words around them skills are spelled out; "$x-y" above was dropped.
  EXPECT_EQ(title_words("$deploy-app $$run_all"), (std::vector<std::string>{"deploy app", "run all"}));
  EXPECT_EQ(compose_title({std::string(60, 'x')}), "X" + std::string(47, 'x'));
  EXPECT_EQ(compose_title({"this", "is", "the", "end", "of", "the"}), "This is the end");
  // "to" is a stop word too, but trimming ends at two words.
  EXPECT_EQ(compose_title({"go", "to", "the"}), "Go to");
  EXPECT_EQ(compose_title({"fix", "it!!!"}), "Fix it");
}

}  // namespace
}  // namespace tarv::greet
