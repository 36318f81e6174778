/*
 * Pins down the exact text and JSON of the session lists, with fixed times and a made-up home
 * folder in place of the clock and the environment. No store is opened: the tests fill the structs
 * and call the formatting functions, so a change in spacing, wording or member order shows up
 * here.
 */
#include "engine/commands/session/sessions.h"

#include "engine/commands/session/live_sessions.h"

#include <gtest/gtest.h>

namespace tarv::commands {
namespace {

TEST(Sessions, TellsTheirAge) {
  constexpr std::int64_t now = 1'800'000'000'000, minute = 60'000, day = 86'400'000;
  // Most cases sit on either side of a limit: one millisecond short of a minute is still "just
  // now", a full minute is "1m ago". The negative age stands for a time in the future.
  const std::pair<std::int64_t, const char*> cases[] = {
      {-5 * minute, "just now"},    {minute - 1, "just now"}, {minute, "1m ago"},
      {60 * minute - 1, "59m ago"}, {day, "1d ago"},          {7 * day - 1, "6d ago"},
  };
  for (const auto& [age, text] : cases) EXPECT_EQ(relativeAge(now - age, now), text);
  // The date depends on the local time zone, so only its length is checked, as in "2027-01-15".
  EXPECT_EQ(relativeAge(now - 30 * day, now).size(), 10u) << "a date";
}

TEST(Sessions, AreATableOrJson) {
  SessionListing listing{.all = true, .userHome = "/home/ada", .nowMs = 200'000};
  EXPECT_EQ(sessionsText(listing), "No saved sessions in all workspaces.\n");
  EXPECT_EQ(sessionsJson(listing.page), "{\"kind\":\"sessions\",\"count\":0,\"sessions\":[]}\n");

  // At 200'000 ms, s1 is 90 seconds old and reads "1m ago"; s2 is 10 seconds old. s2 also has no
  // title, and its folder merely starts with the letters of the home folder, so it must not be
  // shortened.
  listing.page.sessions = {{.id = "s1",
                            .workspace = "/home/ada/lamp",
                            .title = "The lamp",
                            .createdMs = 1,
                            .updatedMs = 110'000,
                            .turns = 12},
                           {.id = "s2", .workspace = "/home/adam", .updatedMs = 190'000, .turns = 1}};
  // A next page makes the heading say "Newest" and adds the "More" line with this cursor.
  listing.page.next = sessions::ListCursor{190'000, "s2"};
  EXPECT_EQ(sessionsText(listing),
            "Newest 2 saved sessions in all workspaces\n\n"
            "TITLE             TURNS  UPDATED   SESSION ID  WORKSPACE\n"
            "The lamp             12  1m ago    s1          ~/lamp\n"
            "Untitled session      1  just now  s2          /home/adam\n\n"
            "More              tarv sessions --all --cursor v1:190000:s2\n"
            "Read a session    tarv session <session id> --tail 5\n"
            "Continue one      tarv ask --resume <session id> \"...\"\n"
            "Running now       tarv sessions --live\n");
  EXPECT_TRUE(
      sessionsJson(listing.page)
          .contains("\"count\":2,\"has_more\":true,\"next_cursor\":\"v1:190000:s2\",\"sessions\":[{\"id\":"
                    "\"s1\",\"title\":\"The lamp\",\"preview\":null,\"workspace_root\":\"/home/ada/lamp\","));
}

TEST(LiveSessions, ThoseThatWorkComeFirst) {
  using enum LiveSession::State;
  // The working session stands second on purpose: it has to move to the front, while s1 and s3
  // keep their order. Two of three use model m, so the heading names it and only s3 fills the
  // MODEL column.
  const std::vector<LiveSession> found{{.session = {.id = "s1", .title = "A"}, .model = "m", .state = idle},
                                       {.session = {.id = "s2"}, .model = "m", .pid = 7, .state = working},
                                       {.session = {.id = "s3"}, .model = "n", .state = idle}};
  EXPECT_EQ(liveText(found, {}),
            "3 live sessions  ·  1 working  ·  2 idle\n"
            "Model m, unless the MODEL column names another\n\n"
            "TITLE             STATUS   UPDATED   SESSION ID  MODEL\n"
            "Untitled session  working  just now  s2\n\n"
            "A                 idle     just now  s1\n"
            "Untitled session  idle     just now  s3          n\n\n"
            "Read a session    tarv session <session id> --tail 5\n"
            "Read a subagent   tarv session <session id>/<name> --tail 5\n"
            "Every field       tarv sessions --live --json\n");
  EXPECT_EQ(liveText({}, {}), "No live sessions in this workspace.\n");
  // The JSON names the saved model for each session, even where the table leaves the column blank.
  EXPECT_TRUE(liveJson(found).contains("\"saved_model\":\"m\",\"state\":\"working\",\"pid\":7,"));
}

}  // namespace
}  // namespace tarv::commands
