/*
 * Checks how addresses lead to subagents: by name, through several levels, and with the right
 * message when a name is missing or a log is damaged. The one test builds a small tree with spawn
 * and compares what find returns, which is an id on success and the message otherwise.
 */
#include "engine/commands/session/address.h"

#include <gmock/gmock.h>

#include "engine/sessions/testing.h"

namespace tarv::session_cli {
namespace {

using namespace sessions;

class AddressTest : public StoreTest {
 protected:
  // A session of its own for a subagent of `parent`.
  void spawn(Session& parent, const std::string& id, const std::string& name) {
    // The child gets a session with its parent's id; the events below make the parent know it by
    // name. The name goes into the JSON unescaped, so it must not need escaping. The child is
    // recorded as finished, which does not stop an address from finding it.
    auto agent = Session::create(store_, {.workspace = "/srv", .id = id, .parent = parent.id()}, {});
    ASSERT_TRUE((*agent)->commitTurn(AnsweredTurn{.user = {.text = "for " + id}}));
    ASSERT_TRUE(parent.recordChildren({ChildSpawned{id, "w", R"({"agent":")" + name + R"(","purpose":"x"})"},
                                       ChildFinished{id, "w", ChildOutcome::ok, std::nullopt}}));
  }
  std::string find(const std::string& address) {
    const auto found = findSession(*store_, address);
    return found ? found->id : found.error().message;
  }
};

TEST_F(AddressTest, FindsSubagentsByTheirNames) {
  auto session = Session::create(store_, {.workspace = "/srv", .id = "s"}, {});
  ASSERT_TRUE((*session)->saveStep({.user = {.text = "go"}}));
  spawn(**session, "first", "tester");
  spawn(**session, "second", "tester");
  spawn(**session, "third", "writer");
  // "third" is the writer's session. It is opened again so that a subagent can be recorded in it,
  // one level further down.
  auto writer = Session::open(store_, "third", {.parent = "s"});
  ASSERT_TRUE(writer && (*writer)->saveStep({.user = {.text = "more"}}));
  spawn(**writer, "deep", "reader");

  EXPECT_EQ(find("s"), "s");
  EXPECT_EQ(find("s/tester"), "second") << "the later one of that name";
  EXPECT_EQ(find("s/writer/reader"), "deep");
  EXPECT_EQ(find("first"), "record not found") << "is found below its parent only";
  EXPECT_EQ(find("s/writer/other"), "session s/writer has no agent named other; its agents: reader");
  EXPECT_EQ(find("s/nobody"), "session s has no agent named nobody; its agents: tester, writer");
  // Comes last, because it spoils the log that the lookup of "deep" above needs. The advice names
  // the top session "s", not the damaged subagent.
  write("deep/log.jsonl", "?\n");
  EXPECT_EQ(find("s/writer/reader"), "session s/writer/reader is corrupt; run `tarv session recover s`");
}

}  // namespace
}  // namespace tarv::session_cli
