/*
 * Checks the replay against a real session store and a client that records the lines it is sent.
 * One test compares the whole history with its pages, the other follows prompts that no turn took
 * in across a reopened session. Reading client.lines() also empties it, so a count covers what was
 * sent since the last read.
 */
#include "engine/acp/updates/replay.h"

#include <fmt/format.h>

#include "engine/acp/updates/testing.h"
#include "engine/sessions/testing.h"

namespace tarv::acp {
namespace {

struct SessionReplay : sessions::StoreTest {
  void SetUp() override {
    server.session = std::make_unique<AcpSession>();
    server.session->store = *sessions::Session::create(store_, {.workspace = "/work"}, {});
  }
  void addTurn(std::string text) {
    ASSERT_TRUE(server.session->store->commitTurn(
        AnsweredTurn{.user = {.text = std::move(text)}, .assistant = "ok"}));
  }
  // Stands for a restart: the id is copied and the old store let go before the same session is
  // opened again.
  void reopen() {
    const std::string id = server.session->id();
    server.session->store.reset();
    server.session->store = *sessions::Session::open(store_, id, {});
  }

  // Declared before the server, which is built with it.
  test::ClientLines client;
  AcpServer server{client, {}};
  const json::Value paged = *json::parse(R"({"historyPages":true})");
};

std::string metaOf(const ReplayedHistory& history) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject();
  history.write(out);
  out.endObject();
  return text;
}

TEST_F(SessionReplay, SendsAllOrTheNewestPage) {
  EXPECT_EQ(metaOf(*replayHistory(server, paged)), R"({"_meta":{"tarv":{}}})");
  EXPECT_TRUE(client.lines().contains(R"("_meta":{"tarv":{"historyNewestEnd":true}}}})"));
  for (int turn = 0; turn < 200; ++turn) addTurn(fmt::format("turn {}", turn));

  EXPECT_EQ(metaOf(*replayHistory(server, {})), "{}");
  // Two updates for each of the 200 turns.
  EXPECT_EQ(std::ranges::count(client.lines(), '\n'), 400);

  const ReplayedHistory newest = *replayHistory(server, paged);
  // 256 updates of the newest page and the line that marks the newest end.
  EXPECT_EQ(std::ranges::count(client.lines(), '\n'), 257);
  ASSERT_TRUE(newest.cursor);
  std::string cursor;
  json::JsonWriter out(cursor);
  newest.cursor->write(out);
  const auto ask = [&](std::string_view id) {
    return answerHistoryPage(server,
                             *json::parse(fmt::format(R"({{"sessionId":"{}","cursor":{}}})", id, cursor)));
  };
  const auto answer = ask(server.session->id());
  ASSERT_TRUE(answer);
  const auto page = *json::parse(*answer);
  // The rest of the 400: 400 - 256 = 144. Nothing is older, so the cursor is null.
  EXPECT_EQ(page.find("updates")->array()->size(), 144u);
  EXPECT_TRUE(page.find("cursor")->isNull());
  EXPECT_EQ(ask("another").error().message, "Session is not loaded");
  EXPECT_EQ(answerHistoryPage(server, {}).error().message, "Invalid history request");
}

TEST_F(SessionReplay, TellsWhatWasNeverDelivered) {
  sessions::Session& session = *server.session->store;
  addTurn("one");
  const std::uint64_t taken = *session.acceptInput("taken in");
  ASSERT_TRUE(session.acceptInput("a"));
  ASSERT_TRUE(session.acceptInput("b"));
  // Withdrawn before the restart, so it must not be among the two that are told.
  ASSERT_TRUE(session.withdrawInput(taken));
  reopen();
  // The failed send must leave both inputs open, or the next call would have nothing to tell.
  client.broken = true;
  tellUndelivered(server);  // nobody has read it
  client.broken = false;
  tellUndelivered(server);
  EXPECT_TRUE(
      client.lines().contains(R"(2 prompts you sent before tarv stopped were not delivered:\n\na\n\nb)"));
  tellUndelivered(server);
  EXPECT_EQ(client.lines(), "");
}

}  // namespace
}  // namespace tarv::acp
