/*
 * Checks that the reader gives the same events however the bytes are cut into pieces, and that its
 * limits hold to the byte. readAll() turns a whole stream into a list of texts, with an error as
 * the last one, so events and failure are compared together. The tests run it over known streams,
 * damaged ones and small limits.
 */
#include "engine/net/sse.h"

#include <gtest/gtest.h>

#include "tests/support/fuzz.h"

namespace tarv::net {
namespace {

using Texts = std::vector<std::string>;

// One text for each event, with what else it carries: "data|type|id|retry".
Texts readAll(std::string_view stream, std::size_t pieceSize, SseOptions options = {}) {
  TextSource source(stream, pieceSize);
  SseReader reader(source, options);
  Texts texts;
  for (;;) {
    const auto event = reader.next();
    // An error ends the list but keeps the events before it, so a failure that comes too early or
    // too late shows up as well.
    if (!event) return texts.push_back("! " + std::string(errorName(event.error()))), texts;
    if (!*event) return texts;
    std::string text((*event)->data);
    if (!(*event)->type.empty()) text += "|" + std::string((*event)->type);
    if ((*event)->id) text += "|id " + std::string(*(*event)->id);
    if ((*event)->retryMs) text += "|retry " + std::to_string(*(*event)->retryMs);
    texts.push_back(text);
  }
}

TEST(SseReaderTest, ReadsEventsHoweverTheirBytesArrive) {
  // The two lists differ where an id or a retry time stands alone, where data is empty, and where
  // the last whole line has no empty line after it.
  const struct {
    std::string_view stream;
    Texts events, resumable;
  } cases[] = {
      {"data: a\ndata: b\n\n", {"a\nb"}, {"a\nb"}},
      {"data:a\n\ndata:  b\n\n", {"a", " b"}, {"a", " b"}},
      {"data: a\r\n\r\ndata: b\r\rdata: c\n\n", {"a", "b", "c"}, {"a", "b", "c"}},
      {": ping\n\nevent: x\ndata: a\n\ndata: b\n\n", {"a|x", "b"}, {"a|x", "b"}},
      {"event: lost\n\ndata: a\n\n", {"a"}, {"a"}},
      {"\xEF\xBB\xBF"
       "data: a\n\n\xEF\xBB\xBF"
       "data: b\n\n",
       {"a"},
       {"a"}},
      {"data\n\ndata\ndata\n\n", {"", "\n"}, {"\n"}},
      {"Data: a\ndatax: a\ndata : a\n\n", {}, {}},
      {"data: a\n\ndata: whole line\n", {"a"}, {"a", "whole line"}},
      {"data: a\n\ndata: half a li", {"a"}, {"a"}},
      {"id: 7\n\ndata: a\n\nid\ndata: b\n\n", {"a", "b|id "}, {"|id 7", "a", "b|id "}},
      {std::string_view("id: 1\0002\ndata: a\n\n", 17), {"a"}, {"a"}},
      {"retry: 99999999999\n\nretry: 12a\ndata: a\n\n", {"a"}, {"|retry 4294967295", "a"}},
      {"data: \xC3\xA4\xF0\x9F\x90\x9F\n\n", {"\xC3\xA4\xF0\x9F\x90\x9F"}, {"\xC3\xA4\xF0\x9F\x90\x9F"}},
  };
  for (const auto& one : cases) {
    // Pieces of one byte split each "\r\n", byte order mark and UTF-8 character; the last size
    // gives the stream in one piece.
    for (std::size_t size = 1; size <= one.stream.size(); ++size) {
      EXPECT_EQ(readAll(one.stream, size), one.events) << one.stream << " in pieces of " << size;
      EXPECT_EQ(readAll(one.stream, size, {.resumable = true}), one.resumable)
          << one.stream << " in pieces of " << size;
    }
  }
}

TEST(SseReaderTest, ReadsDamagedStreamsAlikeInAnyPieces) {
  const std::vector<std::string> seeds = {"event: a\ndata: {\"x\":1}\n\n: ping\n\ndata: b\ndata: c\r\n\r\n",
                                          "\xEF\xBB\xBFid: 5\rretry: 10\rdata: \xC3\xA4\r\r",
                                          "data\n\ndata: [DONE]\n\n"};
  test::fuzz(seeds, [](std::string_view stream) {
    // Low limits make errors part of the comparison: they must come after the same events for each
    // piece size.
    for (const SseOptions& options : {SseOptions{.maxEventBytes = 30}, SseOptions{.maxStreamBytes = 60},
                                      SseOptions{.maxEventBytes = 30, .resumable = true}}) {
      // One more than the length gives a single piece, and a size above zero even when the stream
      // is empty.
      const auto whole = readAll(stream, stream.size() + 1, options);
      for (const std::size_t size : {1, 2, 7}) ASSERT_EQ(readAll(stream, size, options), whole) << stream;
    }
  });
}

TEST(SseReaderTest, HoldsItsLimitsToTheByte) {
  const std::string line = "data: 4567\n\n";  // a line of 10 bytes, with its ends 12
  for (std::size_t size = 1; size <= line.size(); ++size) {
    EXPECT_EQ(readAll(line, size, {.maxEventBytes = 10}), Texts{"4567"});
    // The event limit leaves out the line end, so 10 bytes are needed, not 11.
    EXPECT_EQ(readAll(line, size, {.maxEventBytes = 9}), Texts{"! EventTooLarge"});
    EXPECT_EQ(readAll(line, size, {.maxStreamBytes = 12}), Texts{"4567"});
    // The stream limit counts both line feeds: 10 + 1 + 1.
    EXPECT_EQ(readAll(line, size, {.maxStreamBytes = 11}), Texts{"! StreamTooLarge"});
  }
  // Each line fits; what they give together does not.
  EXPECT_EQ(readAll("data:12345\ndata:1234\n\n", 5, {.maxEventBytes = 10}), Texts{"12345\n1234"});
  // Joined with a line feed this is 5 + 1 + 5 = 11 bytes, one too many; the case above makes
  // exactly 10.
  EXPECT_EQ(readAll("data:12345\ndata:12345\n\n", 5, {.maxEventBytes = 10}), Texts{"! EventTooLarge"});
}

TEST(SseReaderTest, StopsWhenCancelled) {
  CancelSource cancel;
  TextSource source("data: a\n\ndata: b\n\n");
  SseReader reader(source, {}, cancel.token());
  ASSERT_TRUE(reader.next());
  cancel.cancel();
  // next() asks the token before it looks at bytes it already holds, so a second event at hand is
  // not returned any more.
  EXPECT_EQ(reader.next().error(), Error::Cancelled);
}

}  // namespace
}  // namespace tarv::net
