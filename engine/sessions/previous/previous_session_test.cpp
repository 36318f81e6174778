#include "engine/sessions/previous/previous_session.h"

#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "engine/sessions/previous/testing.h"

namespace tarv::sessions {
namespace {

class PreviousSessionTest : public testing::Test {
 protected:
  Result<PreviousSession> open(UnreadablePermissions permissions = UnreadablePermissions::refuse) {
    reason_.clear();
    const fs::Folder previous = fs::openDir(fs::here, home_.path(".tarv/sessions")).value();
    return openPreviousSession(previous, "s1", reason_, permissions);
  }

  TestFolder home_;
  PreviousFolder old_{home_.path(), "s1"};
  std::string reason_;
};

TEST_F(PreviousSessionTest, BecomesTheRecordsOfToday) {
  old_.set("title", "Taxes").user("Why does it fail?").assistant("I run it.").call("c1", "make test");
  old_.result("c1", "1 test failed").assistant("The tax is missing.").endTurn().save();
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  EXPECT_EQ(session->title, "Taxes");
  EXPECT_EQ(session->workspace, "/srv/work");
  EXPECT_EQ(session->binding.model.provider.kind, ProviderKind::grok);
  EXPECT_EQ(session->binding.effort.name, "high");
  EXPECT_TRUE(session->unavailable.empty());
  ASSERT_EQ(session->entries.size(), 1u);
  const auto& turn = std::get<AnsweredTurn>(session->entries[0].frame);
  EXPECT_EQ(turn.user.text, "Why does it fail?");
  EXPECT_EQ(turn.assistant, "The tax is missing.");
  ASSERT_EQ(turn.turn.steps.size(), 1u);
  EXPECT_EQ(turn.turn.steps[0].assistant, "I run it.");
  EXPECT_EQ(turn.turn.steps[0].results[0].output, "1 test failed");
}

}  // namespace
}  // namespace tarv::sessions
