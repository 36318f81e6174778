/*
 * Records output on tapes and reads it back, first piece by piece and then as the labelled text
 * that window and query answer with. Good tapes come from a recorder, while the damaged ones are
 * spelled out byte by byte. The window test writes out the whole text by hand and compares each
 * answer with a slice of it.
 */
#include "engine/shell/replay.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "engine/shell/replay_text.h"

namespace tarv::shell {
namespace {

constexpr auto output = OutputStream::standardOutput;
constexpr auto errors = OutputStream::standardError;

// Puts 1: or 2: for the stream before the bytes of each piece. An error's name is added at the
// end, so a tape that can't be opened gives the name alone.
std::string readAll(const TestFolder& folder, const std::string& handle) {
  auto reader = ReplayReader::open(folder.path(), handle);
  if (!reader) return std::string(errorName(reader.error()));
  std::string text;
  for (;;) {
    auto piece = reader->next();
    if (!piece) return text + std::string(errorName(piece.error()));
    if (!*piece) return text;
    text += (*piece)->stream == output ? "1:" : "2:";
    text += (*piece)->bytes;
  }
}

TEST(ReplayTape, IsReadBackByItsHandle) {
  TestFolder folder;
  ReplayTape recorder(folder.path());
  recorder.record(errors, "abc");
  auto handle = recorder.keep();
  ASSERT_TRUE(handle);
  // 8 bytes of header, 1 for the stream, 8 for the length with its lowest byte first, and 3 of
  // output.
  EXPECT_EQ(handle->framedBytes, 20);
  using namespace std::string_literals;
  std::string tape = folder.read("logs/commands/" + handle->handle);
  EXPECT_EQ(tape, "FXRPLY01\1\3\0\0\0\0\0\0\0abc"s);
  EXPECT_TRUE(handle->handle.ends_with("-" + digest::sha256Hex(tape).substr(0, 16) + ".bin"));
  // keep has ended the recording, so this adds nothing and the second keep answers with the same
  // handle.
  recorder.record(output, "too late");
  EXPECT_EQ(recorder.keep(), handle);
  EXPECT_EQ(readAll(folder, handle->handle), "2:abc");
}

TEST(ReplayTape, LongOutputGoesToTheDiskAndOnlyWhatWasKeptStays) {
  TestFolder folder;
  std::string line(10'000, 'x');
  auto files = [&] { return fs::list(fs::openDir(folder.folder(), "logs/commands").value())->size(); };
  {
    ReplayTape dropped(folder.path());
    ReplayTape kept(folder.path());
    for (int i = 0; i < 300; ++i) {
      dropped.record(output, line);
      kept.record(output, line);
    }
    ReplayTape whole(folder.path());
    whole.record(output, std::string(3'000'000, 'x'));  // one write, but no piece above the readers' limit
    std::string text = readAll(folder, kept.keep()->handle);
    // Each part of the output comes with a 1: of its own; without these marks the 300 times 10,000
    // bytes remain.
    std::erase_if(text, [](char c) { return c != 'x'; });
    EXPECT_EQ(text.size(), 3'000'000);
    EXPECT_EQ(readAll(folder, whole.keep()->handle).substr(0, 3), "1:x");
  }
  // Counted after the block, when the destructor of the tape that was not kept has removed its
  // file.
  EXPECT_EQ(files(), 2);
}

TEST(ReplayTape, DamagedTapesAreRefused) {
  TestFolder folder;
  (void)fs::makePathRecursive(folder.path("logs/commands"));
  using namespace std::string_literals;
  const std::string start = "FXRPLY01";
  // The s suffix keeps the zero bytes in the literals. In the last case the length is 0x100001,
  // one above 1 MiB, and it is refused for that although the bytes are missing too.
  const std::pair<std::string, std::string> cases[] = {
      {"FXRPLY0", "InvalidReplayHeader"},
      {"FXRPLY02", "InvalidReplayHeader"},
      {start, ""},
      {start + "\0\3\0\0"s, "TruncatedReplayFrame"},
      {start + "\0\3\0\0\0\0\0\0\0ab"s, "TruncatedReplayFrame"},
      {start + "\2\1\0\0\0\0\0\0\0a"s, "InvalidReplayStream"},
      {start + "\0\0\0\0\0\0\0\0\0"s, "EmptyReplayFrame"},
      {start + "\0\1\0\x10\0\0\0\0\0a"s, "ReplayFrameTooLarge"},
  };
  const std::string name = "tarv-command-replay-00-0123456789abcdef.bin";
  for (auto& [content, error] : cases) {
    folder.write("logs/commands/" + name, content);
    EXPECT_EQ(readAll(folder, name), error) << content;
  }
  for (const char* other : {"../"
                            "x-0123456789abcdef.bin",
                            "x-0123456789ABCDEF.bin", "x.bin", "a-0123456789abcdef.txt"})
    EXPECT_EQ(readAll(folder, other), "ResultHandleNotFound") << other;
}

TEST(ReplayTape, IsReadAsLinesOfItsStreams) {
  TestFolder folder;
  ReplayTape tape(folder.path());
  // Gives four runs: the line break ends the first, the change of stream the second and third, and
  // the end of the tape the last.
  tape.record(output, "a\nb");
  tape.record(errors, "€");
  tape.record(output, "c");
  const std::string handle = tape.keep()->handle;
  const std::string text =
      "[stdout]\na\\x0a\n[/stdout]\n[stdout]\nb\n[/stdout]\n[stderr]\n€\n[/stderr]\n[stdout]\nc\n[/stdout]\n";
  auto window = [&](std::uint64_t start, std::uint64_t count) {
    std::string answer = commandReplay::window(folder.path(), handle, start, count).value();
    return answer.substr(answer.find("start_byte"));
  };
  auto expected = [&](std::size_t start, std::size_t length) {
    return fmt::format("start_byte=\"{}\" end_byte=\"{}\" total_bytes=\"{}\">\n{}</command_output>", start,
                       start - 1 + length, text.size(),
                       text.substr(std::min(start - 1, text.size()), length));
  };
  EXPECT_EQ(window(1, 10'000), expected(1, text.size()));
  EXPECT_EQ(window(0, 30), expected(1, 30));
  EXPECT_EQ(window(20, 30), expected(20, 30));
  const std::size_t euro = text.find("€") + 1;
  // euro counts from 1, so two bytes come before the character here and the other two would split
  // its three; the answer is shorter than asked.
  EXPECT_EQ(window(euro - 2, 4), expected(euro - 2, 2));  // no half characters
  EXPECT_EQ(window(euro + 1, 2), expected(euro + 3, 2));
  EXPECT_EQ(window(500, 5), expected(text.size() + 1, 0));

  auto query = [&](std::string_view wanted) {
    std::string answer = commandReplay::query(folder.path(), handle, wanted).value();
    return answer.substr(answer.find('\n') + 1);
  };
  EXPECT_EQ(query(" c\n"), "query: \"c\"\n[stdout]\nc\n[/stdout]\n</command_output_query>");
  // The labels are not searched, only what the command wrote.
  EXPECT_TRUE(query("stdout").contains("(no matches)"));
  EXPECT_EQ(query("zebra"), "query: \"zebra\"\n(no matches)\n</command_output_query>");
  EXPECT_EQ(commandReplay::query(folder.path(), handle, " \n").error(), Error::InvalidQuery);
}

}  // namespace
}  // namespace tarv::shell
