/*
 * Feeds one array of good and damaged entries to the relay reader and checks what remains.
 */
#include "src/crew/relay_leg.h"

#include <gtest/gtest.h>

namespace tarv::crew {
namespace {

TEST(RelayLegs, AreReadWhereTheyAreSound) {
  const auto legs = json::parse(R"([
    {"mate": 1, "state": "no-verdict", "pass": "recheck", "ms": -5, "files": ["a", 5],
     "tools": [["read"], ["edit", "x.c", true], "odd"], "tokens_in": 12},
    {"mate": 2, "state": "passed"}, {"mate": 1.0, "state": "passed"}, {"mate": 0, "state": "Passed"}, 7])");
  const auto read = read_relay_legs(*legs, 2);
  // Only the first entry stays: 2 is out of range for two teammates, 1.0 doesn't count as an
  // integer, "Passed" differs in case and 7 is no object.
  ASSERT_EQ(read.size(), 1u);
  EXPECT_EQ(read[0].state, LegOutcome::no_verdict);
  EXPECT_EQ(read[0].pass, PassKind::recheck);
  EXPECT_EQ(read[0].ms, 0u);
  EXPECT_EQ(read[0].files, std::vector<std::string>{"a"});
  ASSERT_EQ(read[0].tools.size(), 3u);
  EXPECT_TRUE(read[0].tools[1].completed);
  EXPECT_EQ(read[0].tools[2].name, "");
}

}  // namespace
}  // namespace tarv::crew
