/*
 * Checks how saved sessions are listed: the wording of ages, the text table and the JSON page. The
 * current time is passed in as a fixed number, so the results don't depend on the clock.
 */
#include "engine/commands/sessions.h"

#include <gtest/gtest.h>

namespace tarv::commands {
namespace {

TEST(Sessions, TellsTheirAge) {
  // The cases sit at the edges of the units, where rounding down shows: one millisecond short of
  // an hour is still 59m. A negative age, from a time ahead of now, reads as just now.
  constexpr std::int64_t now = 1'800'000'000'000, minute = 60'000, day = 86'400'000;
  const std::pair<std::int64_t, const char*> cases[] = {
      {-5 * minute, "just now"},    {minute - 1, "just now"}, {minute, "1m ago"},
      {60 * minute - 1, "59m ago"}, {day, "1d ago"},          {7 * day - 1, "6d ago"},
  };
  for (const auto& [age, text] : cases) EXPECT_EQ(relativeAge(now - age, now), text);
  // Only the length is checked here, 10 characters as in a year-month-day date.
  EXPECT_EQ(relativeAge(now - 30 * day, now).size(), 10u) << "a date";
}

TEST(Sessions, AreATableOrJson) {
  SessionListing listing{.all = true, .userHome = "/home/ada", .nowMs = 200'000};
  EXPECT_EQ(sessionsText(listing), "No saved sessions in all workspaces.\n");
  EXPECT_EQ(sessionsJson(listing.page), "{\"kind\":\"sessions\",\"count\":0,\"sessions\":[]}\n");

  // At 200000 the first session is 90000 ms old, hence 1m, and the second 10000 ms. `/home/adam`
  // merely begins with the same letters as the home folder, so it must not be shortened to `~`.
  listing.page.sessions = {{.id = "s1",
                            .workspace = "/home/ada/lamp",
                            .title = "The lamp",
                            .createdMs = 1,
                            .updatedMs = 110'000,
                            .turns = 12},
                           {.id = "s2", .workspace = "/home/adam", .updatedMs = 190'000, .turns = 1}};
  // The cursor repeats the last row's update time and id. Its presence brings in the More line and
  // has_more.
  listing.page.next = sessions::ListCursor{190'000, "s2"};
  EXPECT_EQ(sessionsText(listing),
            "Newest 2 saved sessions in all workspaces\n\n"
            "TITLE             TURNS  UPDATED   SESSION ID  WORKSPACE\n"
            "The lamp             12  1m ago    s1          ~/lamp\n"
            "Untitled session      1  just now  s2          /home/adam\n\n"
            "More              tarv sessions --all --cursor v1:190000:s2\n"
            "Continue one      tarv ask --resume <session id> \"...\"\n");
  EXPECT_TRUE(
      sessionsJson(listing.page)
          .contains("\"count\":2,\"has_more\":true,\"next_cursor\":\"v1:190000:s2\",\"sessions\":[{\"id\":"
                    "\"s1\",\"title\":\"The lamp\",\"preview\":null,\"workspace_root\":\"/home/ada/lamp\","));
}

}  // namespace
}  // namespace tarv::commands
