/*
 * Checks the trace log through a real file in a temporary folder, and the output sinks beside it.
 * The log's state is shared by the whole process, so the fixture resets it and removes the folder
 * before and after each of its tests; a configure() without that reset would be ignored. Expected
 * texts leave out the times, which differ from run to run.
 */
#include "engine/base/system/trace.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>

#include "engine/base/files/files.h"
#include "engine/base/files/io.h"
#include "engine/base/system/output.h"

namespace tarv {
namespace {

class TraceLog : public testing::Test {
 protected:
  void SetUp() override {
    log::reset();
    std::filesystem::remove_all(folder_);
  }
  void TearDown() override { SetUp(); }

  // The lines without their times.
  std::string logged() {
    // The time at the start of a line is 13 digits of milliseconds; `$1` puts back the line break
    // matched before it.
    auto text = fs::readFile(fs::here, path_);
    return text ? std::regex_replace(*text, std::regex("(^|\n)\\d{13} "), "$1")
                : errorName(text.error()).data();
  }

  std::string folder_ = testing::TempDir() + "tarv-trace-test";
  std::string path_ = folder_ + "/logs/trace.log";
};

TEST_F(TraceLog, WritesOnePrintableLineForEachCall) {
  log::trace("session", "before it is configured");
  log::configure(path_, " session, mcp ,,", false);
  log::configure("/nowhere", {}, true);  // the first one counts
  // The two UTF-8 bytes of é and the line break are escaped one by one, and 255 is printed in hex
  // as ff.
  log::trace("session", "{} opened\n{:x}", "é", 255);
  log::trace("Session", "of another scope");
  log::event({.turn = 7, .subagent = 3}, "mcp", "tool_started");
  log::event({.step = 1}, "mcp", "tool_ended", "after {} ms", 5);
  EXPECT_EQ(logged(),
            "[session] \\xc3\\xa9 opened\\x0aff\n"
            "[mcp] event=tool_started turn_id=7 subagent_id=3\n"
            "[mcp] event=tool_ended step_id=1 after 5 ms\n");
}

TEST_F(TraceLog, StaysSmall) {
  log::configure(path_, "  ", false);
  log::trace("any", "{}", std::string(100'000, 'x'));
  EXPECT_LE(logged().size(), 65'537u);
  EXPECT_TRUE(logged().ends_with("x...\n"));
  // The limit itself and one byte more: the first file stays as it is, the second is moved aside
  // and a new, empty one opened.
  for (std::size_t size : {2'097'152u, 2'097'153u}) {
    log::reset();
    std::ofstream(path_) << std::string(size, 'x');
    log::configure(path_, {}, false);
    EXPECT_EQ(std::filesystem::file_size(path_), size > 2'097'152 ? 0 : size);
    EXPECT_EQ(std::filesystem::exists(path_ + ".1"), size > 2'097'152);  // what was there may be wanted
  }
}

TEST_F(TraceLog, NeedsARegularFile) {
  std::filesystem::create_directories(path_);
  testing::internal::CaptureStderr();
  // With standard error on, the log is active although a directory stands in the file's place, and
  // the failure is reported there.
  log::configure(path_, {}, true);
  EXPECT_TRUE(log::enabled());
  EXPECT_NE(testing::internal::GetCapturedStderr().find("[trace] "), std::string::npos);
}

TEST(Output, WaitsForASlowReader) {
  struct : Io {
    // Two writes are refused before one passes, so the text arrives only if the sink tries again
    // after WouldBlock.
    int refusals = 2;
    Result<std::size_t> write(const native::Handle& file, std::string_view bytes) override {
      if (refusals-- > 0) return fail(Error::WouldBlock);
      return Io::write(file, bytes);
    }
  } io;
  const runtime::UseIo use(io);
  testing::internal::CaptureStdout();
  EXPECT_TRUE(output::standardOutput().write("all of it"));
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "all of it");
}

TEST(Output, PrintsAnErrorAsOneJsonLine) {
  std::string text;
  output::TextSink sink(text);
  ASSERT_TRUE(output::printErrorLine(sink, "usage", Error::NoSpaceLeft, "no \"room\"\nhere"));
  EXPECT_EQ(text, R"({"kind":"usage","error":"no \"room\"\nhere","code":"NoSpaceLeft"})"
                  "\n");
}

}  // namespace
}  // namespace tarv
